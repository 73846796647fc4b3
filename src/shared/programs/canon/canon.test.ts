import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { cutLongBlocks, dropMiddle } from './carry-limits.ts'
import { conversationIdFor, messageFingerprint, messageId } from './ids.ts'
import { mergeCanonical } from './merge.ts'
import { blocksText } from './messages.ts'
import { sealOpenToolCalls } from './seal.ts'
import { callOf, messageOf, resultOf, sessionOf } from './testing.ts'
import type { CanonBlock, CanonMessage, TruncationRecord } from './types.ts'

const idsOf = (messages: CanonMessage[]) => messages.map(({ id }) => id).join('')
const listOf = (ids: string) => [...ids].map((id) => messageOf(id, 'user', id))

test('ids and fingerprints stay what stored conversations hold', () => {
  const origin = { provider: 'claude', sessionId: '11111111-2222-4333-8444-555555555555' } as const
  expect(messageId({ ...origin, nativeId: 'aaaaaaaa-bbbb-4ccc-8ddd-eeeeeeeeeeee' }, 7, 'any')).toBe(
    'm_0ef4f3f1af44d19cb9c7',
  )
  expect(messageId(origin, 0, 'f')).not.toBe(messageId(origin, 1, 'f'))
  expect(conversationIdFor('claude', 'a1b2c3d4-0000-4000-8000-000000000001')).toBe('c_d7dbb1c73ba4ced3da02f1879f843321')

  const blocks: CanonBlock[] = [
    { type: 'raw', providerType: 'x', payload: 1 },
    callOf('1', { command: 'ls' }),
    { type: 'tool_call', callId: '2', name: 'Read', input: { a: 1 }, inputText: '' },
    { type: 'attachment', kind: 'file', name: 'a.png', placeholder: '' },
    resultOf('1', 'я'.repeat(600)),
  ]
  const text = `Bash: {"command":"ls"}\nRead\na.png\n${'я'.repeat(600)}`
  expect(blocksText(blocks)).toBe(text)
  const hash = createHash('sha1').update(`tool\0${text.slice(0, 512)}`)
  expect(messageFingerprint('tool', blocks)).toBe(hash.digest('hex').slice(0, 12))
})

test.each([
  ['abc', 'axby', 'axbcy', 2, { atIndex: 2, baseTail: 1, incomingTail: 2 }],
  ['abcd', 'abc', 'abcd', 0, { atIndex: 3, baseTail: 1, incomingTail: 0 }],
  ['ab', 'abc', 'abc', 1, null],
  ['ab', 'xy', 'abxy', 2, null],
  ['ab', 'ba', 'ba', 0, null],
  ['ab', '', 'ab', 0, null],
  ['', 'aab', 'ab', 2, null],
])('%j merged with %j', (stored, read, merged, added, diverged) => {
  const base = listOf(stored)
  const result = mergeCanonical(base, listOf(read))
  expect({ ...result, messages: idsOf(result.messages) }).toEqual({ messages: merged, added, diverged })
  for (const message of base) expect(result.messages).toContain(message)
})

test('calls without a later result get one answer right after their message', () => {
  const answered = sessionOf([messageOf('a', 'assistant', callOf('1'), resultOf('1'))])
  expect(sealOpenToolCalls(answered)).toBe(answered)

  const { messages, report } = sealOpenToolCalls(
    sessionOf([
      messageOf('a', 'tool', resultOf('1')),
      messageOf('b', 'assistant', callOf('1'), callOf('2')),
      messageOf('c', 'assistant', callOf('2')),
    ]),
  )
  expect(messages.map(({ seq, role }) => `${seq} ${role}`)).toEqual(['0 tool', '1 assistant', '2 tool', '3 assistant'])
  expect(messages[2]).toMatchObject({
    synthetic: true,
    origin: { nativeId: 'yelto-seal:1,2' },
    blocks: [{ callId: '1', isError: true }, { callId: '2' }],
  })
  expect(report.warnings).toEqual(['незакрытых вызовов закрыто заглушкой: 2'])
})

test.each([
  ['abcdef', { maxMessages: 5 }, 'acdef'],
  ['abcdefgh', { maxChars: 5 }, 'aefgh'],
  ['abc', { maxChars: 0 }, 'c'],
  ['abc', { maxMessages: 0 }, ''],
])('%s within %j', (ids, limits, kept) => {
  const { messages, report } = dropMiddle(sessionOf(listOf(ids)), limits)
  expect([idsOf(messages), report.dropped]).toEqual([kept, [`messages:${ids.length - kept.length}`]])
})

test.each([4000, 4001])('long blocks are cut to the limit %i, never through a character', (maxToolResultChars) => {
  const message = messageOf('a', 'tool', callOf('1', 'x'.repeat(3000)), resultOf('1', '😀'.repeat(2500)))
  const tally: TruncationRecord[] = []
  const cut = cutLongBlocks(message, { maxToolResultChars }, tally)
  const text = blocksText(cut.blocks.slice(1))
  expect([text.length, text.isWellFormed()]).toEqual([maxToolResultChars, true])
  expect(text).toMatch(/\n\[…усечено при переносе, всего 5000 симв\.\]$/)
  const [call, result] = cutLongBlocks(cut, { maxToolResultChars: 100 }, tally).blocks
  expect(call).not.toHaveProperty('input')
  expect(result).toMatchObject({ truncated: true, originalLength: 5000 })
  expect(tally).toEqual([
    { kind: 'tool_call', count: 1, savedChars: 1002 },
    { kind: 'tool_result', count: 2, savedChars: 4900 },
  ])
})

test('a result becomes text when its call was dropped', () => {
  const session = sessionOf([messageOf('a', 'assistant', callOf('1')), messageOf('b', 'tool', resultOf('1'))])
  expect(dropMiddle(session, { maxMessages: 1 }).messages[0]?.blocks).toEqual([
    { type: 'text', text: '[перенос: результат инструмента 1 без вызова]\nok' },
  ])
})
