import { expect, test } from 'vitest'
import type { ChatEvent, ChatEventBody } from './events.ts'
import { THINKING_CAP, TOOL_OUTPUT_CAP } from './items.ts'
import { applyChatEvent, reduceChatEvents } from './reducer.ts'
import { addUsage, type ChatUsage, EMPTY_USAGE } from './usage.ts'

/** The events happen at 10, 20, 30… */
const fold = (...bodies: ChatEventBody[]) =>
  reduceChatEvents(
    'c',
    bodies.map((body, index) => ({ ...body, chatId: 'c', ts: (index + 1) * 10 })),
  )

const turnId = 't1'
const start = (id = turnId): ChatEventBody => ({ type: 'turn.start', turnId: id, text: 'вопрос' })
const end = (fields?: Partial<ChatEventBody<'turn.end'>>): ChatEventBody => ({
  type: 'turn.end',
  turnId,
  status: 'ok',
  ...fields,
})
const delta = (text: string): ChatEventBody => ({ type: 'text.delta', turnId, msgId: 'm', text })
const final = (text: string): ChatEventBody => ({ type: 'text.final', turnId, msgId: 'm', text })
const think = (text: string, done = false): ChatEventBody => ({ type: 'thinking', turnId, msgId: 'm', text, done })
const tool: ChatEventBody = { type: 'tool.start', turnId, toolId: 'x', name: 'Bash', verb: 'Выполняю', arg: 'ls' }
const output = (text: string): ChatEventBody => ({ type: 'tool.output', turnId, toolId: 'x', text })
const finish = (text: string): ChatEventBody => ({
  type: 'tool.finish',
  turnId,
  toolId: 'x',
  ok: true,
  text,
  durationMs: 5,
})
const ask = (requestId: string, id = turnId): ChatEventBody => ({
  type: 'permission.request',
  turnId: id,
  requestId,
  kind: 'command',
  toolName: 'Bash',
  title: 'Выполнить команду',
})
const answer = (requestId: string): ChatEventBody => ({
  type: 'permission.resolved',
  requestId,
  decision: { behavior: 'allow' },
  by: 'human',
})
const error = (fatal?: boolean): ChatEventBody => ({ type: 'error', message: 'беда', fatal })

test.each<[string, ChatEventBody[], object[]]>([
  ['the final text replaces the pieces', [delta('а'), delta('б'), final('всё')], [{ text: 'всё', final: true }]],
  ['a piece after the final text', [final('всё'), delta('!')], [{ text: 'всё!', final: true }]],
  ['text and reasoning with one id', [think('хм'), delta('а')], [{ kind: 'thinking' }, { text: 'а', final: false }]],
  [
    'long reasoning',
    [think('а'.repeat(1000)), think('б'.repeat(THINKING_CAP)), think('', true)],
    [{ text: 'б'.repeat(THINKING_CAP), done: true, durationMs: 20 }],
  ],
  ['long output', [tool, output('а'), output('б'.repeat(TOOL_OUTPUT_CAP))], [{ output: 'б'.repeat(TOOL_OUTPUT_CAP) }]],
  ['a fuller result', [tool, output('два'), finish('раз два')], [{ output: 'раз два', done: true, startedAt: 20 }]],
  ['another result', [tool, output('два'), finish('код выхода 0')], [{ output: 'два', ok: true }]],
  ['a result without a start', [output('а'), finish('б')], [{ name: '', output: 'б', startedAt: 25, endedAt: 30 }]],
  ['repeats', [tool, ask('r'), start(), tool, ask('r')], [{ startedAt: 20 }, { permKind: 'command' }]],
  ['a tool that outlasts its turn', [tool, end({ status: 'stopped' })], [{ done: true, ok: false, endedAt: 30 }]],
  ['errors during and after the turn', [error(), end(), error()], [{ kind: 'error', id: 'err-20' }]],
])('the items of a turn: %s', (_, events, items) => {
  expect(fold(start(), ...events).turns).toMatchObject([{ items }])
})

test.each<[string, ChatEventBody[], string, string[]]>([
  ['one of two requests answered', [start(), ask('a'), ask('b'), answer('a')], 'needs_you', ['b']],
  ['the last request answered', [start(), ask('a'), answer('a')], 'working', []],
  ['a turn that ends over its request', [start(), ask('a'), end()], 'idle', []],
  ['a request of an older turn', [start('t0'), ask('a', 't0'), start(), end()], 'needs_you', ['a']],
  ['an answer to nothing', [{ type: 'status', status: 'needs_you' }, answer('a')], 'idle', []],
  ['too many steps', [start(), end({ status: 'max_turns' })], 'error', []],
  ['a stop', [start(), end({ status: 'stopped' })], 'stopped', []],
  ['an error', [start(), error()], 'working', []],
  ['a fatal error', [error(true)], 'error', []],
])('the status after %s', (_, events, status, pending) => {
  expect(fold(...events)).toMatchObject({ status, pending })
})

test('a request id that comes again is answered in the newest turn', () => {
  const { turns } = fold(start('t0'), ask('0', 't0'), end({ turnId: 't0' }), start(), ask('0'), answer('0'))
  expect(turns.map(({ items }) => items.map((item) => 'resolved' in item))).toEqual([[false], [true]])
})

test('the last word is kept only when the turn has not said it already', () => {
  const lastWords = [' всё\n', 'иное'].map((text) => fold(start(), final('всё'), end({ text })).turns[0]?.finalText)
  expect(lastWords).toEqual([undefined, 'иное'])
})

test('events that begin in mid-turn get a turn, and a new turn clears the last error', () => {
  const failed = [final('хвост'), end({ status: 'error', error: 'сбой', usage: { outputTokens: 3 } })]
  expect(fold(...failed)).toMatchObject({
    turns: [{ id: turnId, user: { text: '' }, status: 'error', items: [{ text: 'хвост' }] }],
    lastError: 'сбой',
    usage: { outputTokens: 3, costUsd: 0 },
  })
  expect(fold(...failed, start('t2')).lastError).toBeUndefined()
})

test('a view is never changed, and the next one shares all that the event left alone', () => {
  const before = fold(start('t0'), start(), tool, delta('а'))
  const copy = structuredClone(before)
  const after = applyChatEvent(before, { ...delta('б'), chatId: 'c', ts: 1 })
  expect(before).toEqual(copy)
  expect(after.turns[0]).toBe(before.turns[0])
  expect(after.turns[1]?.items[0]).toBe(before.turns[1]?.items[0])
  expect(after.updatedAt).toBe(40)

  const unknown = applyChatEvent(before, { type: 'constructor', chatId: 'c', ts: 99 } as unknown as ChatEvent)
  expect(unknown).toEqual({ ...before, updatedAt: 99 })
})

test.each<[Partial<ChatUsage>, Partial<ChatUsage>, string | undefined]>([
  [{}, { turns: 1, costSource: 'unavailable' }, 'unavailable'],
  [{ turns: 1, costSource: 'estimate' }, { turns: 1, costSource: 'estimate' }, 'estimate'],
  [{ turns: 1, costSource: 'estimate' }, { turns: 1 }, 'mixed'],
  [{ turns: 1, costSource: 'estimate' }, { costSource: 'unavailable' }, 'estimate'],
  [{ turns: 1 }, { turns: 1 }, undefined],
])('the cost of %j and %j comes from %s', (a, b, source) => {
  expect(addUsage({ ...EMPTY_USAGE, ...a }, b).costSource).toBe(source)
})
