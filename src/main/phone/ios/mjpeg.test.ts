import { expect, test } from 'vitest'
import { MjpegParser } from './mjpeg.ts'

const jpeg = (text: string) => Buffer.concat([Buffer.from([0xff, 0xd8]), Buffer.from(text), Buffer.from([0xff, 0xd9])])
const ANSWER = Buffer.from('HTTP/1.0 200 OK\r\nContent-Type: multipart/x-mixed-replace; boundary=--B\r\n\r\n')
const part = (body: Buffer, length: number | undefined = body.length) =>
  Buffer.concat([
    Buffer.from(`--B\r\nContent-type: image/jpeg\r\n${length < 0 ? '' : `Content-Length: ${length}\r\n`}\r\n`),
    body,
    Buffer.from('\r\n\r\n'),
  ])

const one = jpeg('one\r\n\r\n')
const two = jpeg('two')
const noise = Buffer.alloc(9 * 1024 * 1024, 'x')

test.each([
  ['parts with a length', [ANSWER, part(one), part(two)], [one, two]],
  ['parts without', [ANSWER, part(one, -1), part(two, -1)], [one, two]],
  ['a part that is no picture', [ANSWER, part(Buffer.from('text')), part(two)], [two]],
  ['a part that would fill the memory', [ANSWER, part(Buffer.alloc(0), 1e12), part(two)], [two]],
  ['noise without a header', [ANSWER, noise, part(two)], [two]],
  ['noise that calls itself a picture', [ANSWER, part(noise, -1), part(two)], [two]],
])('%s', (_, pieces, pictures) => {
  const stream = Buffer.concat(pieces)
  for (const step of [65_536, ...(stream.length < 1000 ? [1, 7] : [])]) {
    const found: Buffer[] = []
    const parser = new MjpegParser((picture) => found.push(picture))
    for (let at = 0; at < stream.length; at += step) parser.push(stream.subarray(at, at + step))
    expect(found).toEqual(pictures)
  }
})
