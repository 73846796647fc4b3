import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { decodeMessage, encodeMessage, HEAD_BYTES } from './cbor.ts'
import { connectDevTools } from './devtools.ts'

test.each([
  ['texts', { ascii: 'a\u001b[0m"\\\r\n\u0000', wide: 'жук 😀', empty: '' }],
  ['scripts, also cut within a character,', { expression: 'жук \ud83d', next: 1 }],
  ['numbers', { numbers: [0, 23, 24, 65_536, -1, -70_000, 2 ** 31, 1.5, -0.25] }],
  ['the rest', { yes: true, no: false, nothing: null, list: [[], {}], missing: undefined }],
])('%s come back as they were', (_what, message) => {
  expect(decodeMessage(encodeMessage(message))).toEqual(message)
})

test('texts in the form of the engine and bytes are read too', () => {
  const wide = Buffer.from('жук', 'utf16le')
  const head = [0xd8, 0x18, 0x5a, 0, 0, 0, 0, 0x9f, 0x40 | wide.length]
  expect(decodeMessage(Buffer.from([...head, ...wide, 0xd6, 0x42, 1, 2, 0xff]))).toEqual(['жук', 'AQI='])
  expect(decodeMessage(encodeMessage({ body: Buffer.from([1, 2]) }))).toEqual({ body: 'AQI=' })
})

test('messages are found whatever the pieces in which they come', async () => {
  const fromBrowser = new PassThrough()
  const { on } = connectDevTools(new PassThrough(), fromBrowser)
  const heard: number[] = []
  const stop = on('Page.loadEventFired', ({ timestamp }) => heard.push(timestamp))
  const bytes = Buffer.concat(
    [1, 2, 3, 4].map((n) => encodeMessage({ method: 'Page.loadEventFired', params: { timestamp: n } })),
  )
  for (const size of [1, 5, 41, bytes.length]) {
    heard.length = 0
    for (let at = 0; at < bytes.length; at += size) fromBrowser.write(bytes.subarray(at, at + size))
    await new Promise(setImmediate)
    expect(heard).toEqual([1, 2, 3, 4])
  }
  stop()
  fromBrowser.write(bytes)
  await new Promise(setImmediate)
  expect(heard).toHaveLength(4)
})

test('what a page owes is refused when it goes, and everything when the browser does', async () => {
  const fromBrowser = new PassThrough()
  const devtools = connectDevTools(new PassThrough(), fromBrowser)
  const ofPage = devtools.session('page').send('Page.enable')
  const own = devtools.send('Browser.close')
  devtools.drop('page')
  await expect(ofPage).rejects.toThrow('the page is gone')
  fromBrowser.destroy()
  await expect(own).rejects.toThrow()
  await expect(devtools.send('Browser.close')).rejects.toThrow('the browser is gone')
})

test('a message that would fill the memory is only counted, with the page that sent it', async () => {
  const fromBrowser = new PassThrough()
  const sent: [string, number][] = []
  const { session } = connectDevTools(new PassThrough(), fromBrowser, (...message) => sent.push(message))
  const page = 'A1'.repeat(16)
  const heard: number[] = []
  session(page).on('Page.loadEventFired', ({ timestamp }) => heard.push(timestamp))
  const message = encodeMessage({ method: 'Page.loadEventFired', params: { timestamp: 1 }, sessionId: page })
  const [head, rest] = [Buffer.from(message.subarray(0, HEAD_BYTES)), message.subarray(HEAD_BYTES)]
  const filling = Buffer.alloc(1024 * 1024)
  const pieces = 129
  // The length stands at the end of the head.
  head.writeUInt32BE(rest.length + pieces * filling.length, HEAD_BYTES - 4)
  for (const piece of [message, head, ...Array(pieces).fill(filling), Buffer.concat([rest, message])]) {
    fromBrowser.write(piece)
    await new Promise(setImmediate)
  }
  expect(heard).toEqual([1, 1])
  const { length } = message
  expect(sent).toEqual([length, length + pieces * filling.length, length].map((bytes) => [page, bytes]))
})
