import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { decodeMessage, encodeMessage } from './cbor.ts'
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
