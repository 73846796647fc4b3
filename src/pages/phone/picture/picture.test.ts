import { beforeEach, expect, test, vi } from 'vitest'
import type { PhoneFrame } from '#shared/phone'
import { codecString, createH264Decoder } from './h264.ts'
import { createJpegDecoder } from './jpeg.ts'

const bytes = (...values: number[]) => new Uint8Array(values)
/** The settings of a stream, as a phone sends them. */
const config = (level: number) => bytes(0, 0, 0, 1, 0x67, 0x42, 0xc0, level, 0x8c, 0, 0, 0, 1, 0x68, 0xce)
const frame = (pts: number, key = false, settings?: Uint8Array): PhoneFrame => ({
  kind: 'h264',
  data: bytes(pts),
  key,
  pts,
  ...(settings && { config: settings }),
})

/** The browser's decoder, as far as ours uses it. */
class FakeDecoder {
  static all: FakeDecoder[] = []
  static supported = true
  static isConfigSupported = async () => ({ supported: FakeDecoder.supported })
  state = 'unconfigured'
  codec = ''
  taken: string[] = []
  decodeQueueSize = 0
  constructor(readonly handlers: { error(error: Error): void }) {
    FakeDecoder.all.push(this)
  }
  configure({ codec }: { codec: string }) {
    this.codec = codec
    this.state = 'configured'
  }
  decode({ type, timestamp, data }: { type: string; timestamp: number; data: Uint8Array }) {
    this.taken.push(`${type} ${timestamp} ${data.length}`)
  }
  close() {
    this.state = 'closed'
  }
}

beforeEach(() => {
  FakeDecoder.all = []
  FakeDecoder.supported = true
  vi.stubGlobal('VideoDecoder', FakeDecoder)
  vi.stubGlobal(
    'EncodedVideoChunk',
    class {
      constructor(init: object) {
        Object.assign(this, init)
      }
    },
  )
  return () => vi.unstubAllGlobals()
})

const onUnsupported = vi.fn()

test('a stream is decoded from its first key frame on, and a new one with the same codec goes on with it', () => {
  const onLost = vi.fn()
  const decoder = createH264Decoder({ draw() {}, onLost, onUnsupported })
  decoder.take(frame(1))
  decoder.take(frame(2, true))
  decoder.take(frame(3, false, config(0x1e)))
  decoder.take(frame(4, true))
  decoder.take(frame(5))
  decoder.take(frame(6, true, config(0x1e)))
  expect(FakeDecoder.all.map(({ codec, taken }) => [codec, taken])).toEqual([
    ['avc1.42c01e', ['key 4 1', 'delta 5 1', 'key 6 16']],
  ])
  decoder.take(frame(7, true, config(0x28)))
  decoder.take(frame(8, true, bytes(0, 0, 1, 0x68)))
  expect(FakeDecoder.all.map(({ codec, state }) => [codec, state])).toEqual([
    ['avc1.42c01e', 'closed'],
    ['avc1.42c028', 'closed'],
    ['avc1.42E01F', 'configured'],
  ])
})

test('after a damaged frame the stream is asked for anew', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const onLost = vi.fn()
  const decoder = createH264Decoder({ draw() {}, onLost, onUnsupported })
  decoder.take(frame(1, true, config(0x1e)))
  FakeDecoder.all[0]!.handlers.error(new Error('damaged'))
  decoder.take(frame(2))
  await vi.waitFor(() => expect(onLost).toHaveBeenCalledTimes(1))
  decoder.take(frame(3, true, config(0x1e)))
  expect(FakeDecoder.all[1]!.taken).toEqual(['key 3 16'])
})

test('a stream that the browser has no decoder for is not asked for again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const onLost = vi.fn()
  createH264Decoder({ draw() {}, onLost, onUnsupported }).take(frame(1, true, config(0x1e)))
  FakeDecoder.supported = false
  FakeDecoder.all[0]!.handlers.error(new Error('Unsupported configuration'))
  await vi.waitFor(() => expect(onUnsupported).toHaveBeenCalledOnce())
  expect(onLost).not.toHaveBeenCalled()
})

test('a page that falls behind begins anew with what the phone shows now', () => {
  const onLost = vi.fn()
  const decoder = createH264Decoder({ draw() {}, onLost, onUnsupported })
  decoder.take(frame(1, true, config(0x1e)))
  FakeDecoder.all[0]!.decodeQueueSize = 30
  for (const pts of [2, 3]) decoder.take(frame(pts))
  expect(onLost).toHaveBeenCalledTimes(1)
  expect(FakeDecoder.all[0]).toMatchObject({ state: 'closed', taken: ['key 1 16'] })
  decoder.take(frame(4, true, config(0x1e)))
  expect(FakeDecoder.all[1]!.taken).toEqual(['key 4 16'])
})

test('names the codec by the settings', () => expect(codecString(bytes(0x67, 0x64, 0, 0x0a))).toBe('avc1.64000a'))

test('of pictures that come while one is decoded only the newest is drawn', async () => {
  const waiting: (() => void)[] = []
  vi.stubGlobal('createImageBitmap', async (blob: Blob) => {
    await new Promise<void>((resolve) => waiting.push(resolve))
    if (blob.size === 4) throw new Error('damaged')
    return { size: blob.size, close() {} }
  })
  const drawn: number[] = []
  const decoder = createJpegDecoder((picture) => drawn.push((picture as unknown as { size: number }).size))
  const take = (size: number) => decoder.take({ kind: 'jpeg', data: new Uint8Array(size) })
  const finish = async () => {
    waiting.shift()?.()
    await new Promise((resolve) => setTimeout(resolve))
  }
  for (const size of [1, 2, 3]) take(size)
  await finish()
  expect(waiting).toHaveLength(1)
  take(4)
  await finish()
  take(5)
  await finish()
  await finish()
  expect(drawn).toEqual([1, 3, 5])
})
