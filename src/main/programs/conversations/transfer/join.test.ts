import { expect, test } from 'vitest'
import { blocksText, type CanonMessage } from '#shared/programs/canon'
import { callOf, messageOf, resultOf, sessionOf } from '#shared/programs/canon/testing'
import type { LinkEntry } from '#shared/programs/conversations'
import { LIMIT_CONTINUATION_PROMPT } from '#shared/programs/harness'
import { HistoryChanged, joinRead } from './join.ts'
import { deliveredPrefix, recognise } from './recognise.ts'
import { workingContext } from './working-context.ts'

const SUMMARY = 'This session is being continued from a previous conversation'
/** "S" is a summary; a capital letter is the small one as another program stored it. */
const listOf = (ids: string) => [...ids].map((id) => messageOf(id, 'user', id === 'S' ? SUMMARY : id))
const idsOf = (messages?: readonly CanonMessage[]) => messages?.map(({ id }) => id).join('')

const UNSEEN: LinkEntry = { provider: 'codex', sessionId: 'x', cwd: '', state: 'ok' }
const WRITTEN = { ...UNSEEN, writtenThrough: { msgId: 'b', count: 2, at: 0 } }
const PROJECTED = { ...WRITTEN, nativeProjection: { count: 2, hash: '' } }

test.each([
  ['never read before', '', 'ab', UNSEEN, undefined, ['ab', 2, undefined, '']],
  ['rewound', 'abc', 'ax', UNSEEN, undefined, ['abcx', 4, 'ax', '']],
  ['gone on', 'ab', 'ABx', PROJECTED, 2, ['abx', 3, undefined, '']],
  ['behind', 'abc', 'AB', PROJECTED, 2, ['abc', 2, undefined, '']],
  ['gone on while behind', 'abc', 'ABx', PROJECTED, 2, ['abcx', 4, 'abx', '']],
  ['compacted', 'ab', 'Sx', PROJECTED, undefined, ['abSx', 4, undefined, 'источник сжал контекст после']],
  [
    'compacted, known by fingerprints',
    'ab',
    'Sx',
    WRITTEN,
    undefined,
    ['abSx', 4, undefined, 'источник сжал контекст:'],
  ],
  ['not recognised', 'ab', 'ABx', WRITTEN, undefined, ['ABx', 3, undefined, 'сайдкар не совпал']],
] as const)('a session that is %s', (_, base, incoming, entry, known, [merged, headCount, branch, warning]) => {
  const joined = joinRead({ base: listOf(base), incoming: listOf(incoming), entry, known })
  expect([idsOf(joined.messages), joined.headCount, idsOf(joined.branch?.messages)]).toEqual([
    merged,
    headCount,
    branch,
  ])
  expect(joined.warnings).toEqual(warning ? [expect.stringContaining(warning)] : [])
})

test('a session that was made empty tells when its user has gone back to its start', () => {
  const entry = { ...UNSEEN, nativeProjection: { count: 0, hash: '' } }
  const base = listOf('ab').map((message) => ({ ...message, origin: UNSEEN }))
  expect(() => joinRead({ base, incoming: listOf('x'), entry, known: 0 })).toThrow(HistoryChanged)
})

test.each([
  [['A', '', 'B'], 3],
  [['A', 'B', ''], 5],
  [['B', 'A'], undefined],
  [['', ''], undefined],
])('%j was delivered as so many messages', (expected, count) => {
  expect(deliveredPrefix(['A', 'X', 'B', '', ''], expected)).toBe(count)
})

test('what an answer has got since it was read comes behind all that was known', async () => {
  const answer = (...texts: string[]) => {
    const blocks = texts.map((text) => ({ type: 'text' as const, text }))
    return { ...messageOf('a', 'assistant', ''), blocks }
  }
  const [question, result, next] = listOf('qrn') as [CanonMessage, CanonMessage, CanonMessage]
  const { projection: nativeProjection } = await recognise([question, answer('1'), result], UNSEEN)
  const again = (...messages: CanonMessage[]) => recognise(messages, { ...UNSEEN, nativeProjection })
  const { known, messages } = await again(question, answer('1', '2'), result, next)
  expect([known, messages?.map(({ blocks }) => blocksText(blocks)).join('')]).toEqual([3, 'q1r2n'])
  expect(new Set(messages?.map(({ id }) => id)).size).toBe(5)
  expect((await again(question, answer('3', '2'), result, next)).known).toBeUndefined()
})

const contextOf = (messages: CanonMessage[]) =>
  workingContext(sessionOf(messages), 'claude', (_provider, line) => line === 'лимит')

test('the working context begins at the last summary and leaves the limit out', async () => {
  const { session, ...counts } = await contextOf([
    ...listOf('aSb'),
    messageOf('c', 'assistant', callOf('1')),
    ...listOf('S'),
    messageOf('d', 'tool', resultOf('1')),
    messageOf('e', 'user', 'Почини'),
    messageOf('f', 'user', '<environment_context>'),
    messageOf('g', 'assistant', 'лимит'),
    messageOf('h', 'user', '<command-name>/rate-limit-options'),
  ])
  expect(idsOf(session.messages)).toBe('Sdef')
  expect(session.messages[1]?.blocks[0]?.type).toBe('text')
  expect(counts).toEqual({ compacted: true, total: 10, omitted: 6, lastRequest: 'Почини' })
})

test.each([
  ['<Button> не нажимается, почини', true],
  ['<app-header class="x">\nне виден', true],
  ['<bash-input>ls</bash-input>', false],
  ['<local-command-stdout>ok', false],
  ['[Request interrupted by user]', false],
  ['<user_shell_command>\nls', false],
  ['<skill>\n<name>deploy</name>', false],
  [LIMIT_CONTINUATION_PROMPT, false],
  ['продолжай', false],
])('%j as the last request of the user: %s', async (text, isRequest) => {
  const { lastRequest } = await contextOf([messageOf('a', 'user', 'Раньше'), messageOf('b', 'user', text)])
  expect(lastRequest).toBe(isRequest ? text : 'Раньше')
})

test('the last request of the user is found beside what a program says in his name', async () => {
  const blocks = ['<ide_opened_file>a.ts</ide_opened_file>', 'Почини', '<system-reminder>x</system-reminder>']
  const request = { ...messageOf('b', 'user', ''), blocks: blocks.map((text) => ({ type: 'text' as const, text })) }
  expect((await contextOf([messageOf('a', 'user', 'Раньше'), request])).lastRequest).toBe('Почини')
})

test('the encrypted summary of Codex is replaced by the latest requests', async () => {
  const texts = [...Array.from({ length: 30 }, (_, at) => `${at}`.padEnd(900, '.')), '# AGENTS.md instructions']
  const replacement_history = texts.map((text) => ({ type: 'message', role: 'user', content: [{ text }] }))
  const compaction = messageOf('k', 'system', { type: 'system_note', channel: 'compaction', text: '' })
  compaction.origin.raw = [{ payload: { replacement_history } }]
  const { session, omitted } = await contextOf([...listOf('a'), compaction, ...listOf('b')])
  const lines = blocksText(session.messages[0]?.blocks).split('\n')
  expect(lines.slice(2, 4)).toEqual([
    '- …ещё 13 более ранних запросов — в полном транскрипте',
    `- ${'13'.padEnd(700, '.')}`,
  ])
  expect([lines.length, omitted]).toEqual([20, 2])
})
