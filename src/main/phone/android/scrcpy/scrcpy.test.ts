import { expect, test } from 'vitest'
import type { Size } from '../answers.ts'
import * as messages from './messages.ts'
import { type ScrcpyPacket, VideoReader } from './video-reader.ts'

const { KEY, MOTION } = messages

test.each([
  [
    'touch',
    messages.touchMsg(MOTION.down, 288, 640, 576, 1280, 1),
    `0200${'00'.repeat(8)}000001200000028002400500ffff${'00'.repeat(8)}`,
  ],
  [
    'half a pixel',
    messages.touchMsg(MOTION.up, 10.5, 0, 576, 1280, 0),
    `0201${'00'.repeat(8)}0000000b000000000240050000000000000000000000`,
  ],
  ['three steps down', messages.scrollMsg(288, 640, 576, 1280, 0, -3), '030000012000000280024005000000e80000000000'],
  ['more steps than fit', messages.scrollMsg(0, 0, 576, 1280, 20, -20), '030000000000000000024005007fff800000000000'],
  ['key', messages.keycodeMsg(MOTION.up, KEY.HOME), '0001000000030000000000000000'],
  ['text', messages.textMsg('ok'), '01000000026f6b'],
  ['Russian text', messages.clipboardMsg('привет'), '090000000000000000010000000cd0bfd180d0b8d0b2d0b5d182'],
  ['app', messages.startAppMsg('?Чат'), '10073fd0a7d0b0d182'],
])('%s as bytes', (_name, message, hex) => {
  expect(message.toString('hex')).toBe(hex)
})

test('the name of an app has a limit', () => {
  const message = messages.startAppMsg('a'.repeat(300))
  expect([message.length, message[1]]).toEqual([257, 255])
})

const PORTRAIT = '000000016742c01fd900900a1b0110000003001000000303c0f1832480'
const TURNED = '0000000167640028acd9404403c797c044000003000400000300f03c60c658'

function packet(flags: bigint, data: string): Buffer {
  const header = Buffer.alloc(12)
  header.writeBigUInt64BE(flags)
  header.writeUInt32BE(data.length / 2, 8)
  return Buffer.concat([header, Buffer.from(data, 'hex')])
}

function opening(w: number, h: number): Buffer {
  const head = Buffer.alloc(76)
  head.writeUInt32BE(w, 68)
  head.writeUInt32BE(h, 72)
  return head
}

const CONFIG = 1n << 63n
const KEY_FRAME = 1n << 62n
const LATE = (1n << 40n) + 5n
const FILM = Buffer.concat([
  opening(576, 1280),
  packet(CONFIG | KEY_FRAME, PORTRAIT),
  packet(KEY_FRAME | LATE, 'aa'),
  packet(CONFIG, TURNED),
  packet(7n, 'bbcc'),
])

test.each([1, 7, 80, FILM.length])('a film in pieces of %i bytes', (length) => {
  const packets: ScrcpyPacket[] = []
  const sizes: Size[] = []
  const reader = new VideoReader(
    (next) => packets.push(next),
    (size) => sizes.push(size),
  )
  for (let at = 0; at < FILM.length; at += length) reader.push(FILM.subarray(at, at + length))
  expect(packets.map(({ config, key, pts, data }) => [config, key, pts, Buffer.from(data).toString('hex')])).toEqual([
    [true, true, 0, PORTRAIT],
    [false, true, Number(LATE), 'aa'],
    [true, false, 0, TURNED],
    [false, false, 7, 'bbcc'],
  ])
  expect(sizes).toEqual([
    { w: 576, h: 1280 },
    { w: 1080, h: 1920 },
  ])
})

test.each([
  ['no size', opening(0, 0)],
  ['a size that no touch can name', opening(70_000, 1280)],
  ['a packet of two gigabytes', Buffer.concat([opening(576, 1280), Buffer.alloc(12, 0x7f)])],
])('%s is no video', (_name, bytes) => {
  const reader = new VideoReader(
    () => {},
    () => {},
  )
  expect(() => reader.push(bytes)).toThrow('телефон прислал повреждённое видео')
  // What has arrived before anybody could close the connection; the reader once searched it for ever.
  reader.push(bytes)
})
