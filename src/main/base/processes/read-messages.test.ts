import { Readable } from 'node:stream'
import { finished } from 'node:stream/promises'
import { expect, test } from 'vitest'
import { readMessages } from './read-messages.ts'

test('messages keep their order behind a long line, whole although the pipe cuts their letters in two', async () => {
  const messages = [{ text: 'я'.repeat(400_000) }, { text: 'потом' }]
  const bytes = Buffer.from(messages.map((message) => `data: ${JSON.stringify(message)}\r\nid: {"a":1}\n\n`).join(''))
  const chunks = Array.from({ length: Math.ceil(bytes.length / 1001) }, (_, at) =>
    bytes.subarray(at * 1001, (at + 1) * 1001),
  )
  const stream = Readable.from(chunks)
  const taken: unknown[] = []
  const allRead = readMessages(stream, (message) => taken.push(message), 'data:')
  await finished(stream)
  await allRead()
  expect(taken).toEqual(messages)
})
