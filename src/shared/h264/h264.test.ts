import { expect, test } from 'vitest'
import { findSps, nalUnits, spsSize } from './index.ts'

const bytes = (hex: string) => Uint8Array.from(Buffer.from(hex, 'hex'))
const hex = (unit: Uint8Array | null) => unit && Buffer.from(unit).toString('hex')

test('units lie between start codes of either length', () => {
  expect(nalUnits(bytes('ffff0000016742000000016800000001')).map(hex)).toEqual(['6742', '68'])
  expect(nalUnits(bytes('674200'))).toEqual([])
  // A unit of the right type may be too short to tell anything.
  expect(hex(findSps(bytes('00000167420000000167424242420000000168ce')))).toBe('6742424242')
  expect(findSps(bytes('0000000168ce3c80aa'))).toBeNull()
})

// Written by x264 for pictures of these sizes.
test.each([
  ['baseline', '6742c01fd900900a1b0110000003001000000303c0f1832480', 576, 1280],
  ['high, with a crop', '67640028acd9404403c797c044000003000400000300f03c60c658', 1080, 1920],
  ['full colours and an odd size', '67f4002a919b28088079f11087fe2d062a3a20000003002000000781e30632c0', 1081, 1921],
  ['half the colours', '677a001ebcd940a43fe223f0110000030001000003003c0f162d96', 642, 482],
  ['grey', '6764001ef3650290ff84210ffc1e101e0db2000003000200000300781e2c5b2c', 641, 481],
  ['interlaced', '6764001facd940b424fd6022000003000200000300783e2c5b2c', 720, 572],
])('the size of a picture: %s', (_name, sps, w, h) => {
  expect(spsSize(bytes(sps))).toEqual({ w, h })
})

test('a damaged unit has no size, and is not read for minutes', () => {
  expect(spsSize(bytes('6742c01fd300000000ff'))).toBeNull()
})
