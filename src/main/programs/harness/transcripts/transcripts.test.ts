import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { systemClock } from '#main/base/timing'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import {
  type CompletedTurn,
  closedClaudeAnswer,
  completedClaudeTurn,
  extractLastUserText,
  lastExchangeFromTranscript,
  pendingClaudeQuestion,
  readCompletedClaudeTurn,
  readQueuedClaudePrompts,
} from './claude-transcript.ts'
import { CompletionGate } from './completion-gate.ts'
import { fullText, plainTail } from './plain-text.ts'

afterEach(() => void vi.useRealTimers())

type Json = Record<string, unknown>
const jsonl = (...records: (Json | string)[]) =>
  records.map((record) => `${typeof record === 'string' ? record : JSON.stringify(record)}\n`).join('')

const text = (words: string) => ({ type: 'text', text: words })
const user = (content: unknown, more = {}) => ({ type: 'user', message: { content }, ...more })
const says = (content: unknown[], message: Json = {}, more = {}) => ({
  type: 'assistant',
  uuid: 'a1',
  message: { id: 'm1', content, stop_reason: 'end_turn', ...message },
  ...more,
})
const closed = (more = {}) => ({
  type: 'system',
  subtype: 'turn_duration',
  timestamp: '2026-03-05T09:00:00.000Z',
  ...more,
})

const answer = says([text('Готово  '), text('42')])
const turn = { id: 'a1', text: 'Готово\n42', committedAt: Date.parse('2026-03-05T09:00:00Z') }

it.each<[string, string, CompletedTurn | undefined]>([
  ['closed', jsonl('{"cut', user('?'), answer, closed(), { type: 'summary' }), turn],
  ['without a readable time', jsonl(answer, closed({ timestamp: '?' })), { id: 'a1', text: turn.text }],
  ['closed beside a team', jsonl(answer, closed({ subtype: 'stop_hook_summary' })), turn],
  [
    'sent back to work by a hook of the user',
    jsonl(answer, closed({ subtype: 'stop_hook_summary', hookAdditionalContext: ['Проверь тесты'] })),
    undefined,
  ],
  ['not closed yet', jsonl(answer), undefined],
  [
    'going on in the background',
    jsonl(answer, closed({ subtype: 'stop_hook_summary' }), closed({ pendingBackgroundAgentCount: 1 })),
    undefined,
  ],
  ['followed by a prompt', jsonl(answer, closed(), user('ещё')), undefined],
  ['with a line that is being written', `${jsonl(answer, closed())}{"type":"us`, undefined],
  ['that calls a tool', jsonl(says([text('x'), { type: 'tool_use', id: 't' }]), closed()), undefined],
  ['cut off', jsonl(says([text('x')], { stop_reason: 'max_tokens' }), closed()), undefined],
  ['of a side chain', jsonl(says([text('x')], {}, { isSidechain: true }), closed()), undefined],
])('the answer of a turn %s', (_state, tail, expected) => {
  expect(completedClaudeTurn(tail)).toEqual(expected)
})

it('finds the answer of a closed turn above the prompt that followed it, and none that was sent back', () => {
  const at = (second: number) => ({ timestamp: `2026-03-05T09:00:0${second}.000Z` })
  const said = (uuid: string, words: string, second: number) => says([text(words)], {}, { uuid, ...at(second) })
  const tail = jsonl(
    said('a0', 'Готово', 0),
    closed(at(1)),
    user('раз', at(1)),
    said('a1', 'Сделано', 2),
    user('Stop hook feedback', { isMeta: true, ...at(3) }),
    said('a2', 'Готово', 4),
    { type: 'attachment', attachment: { type: 'prompt_snapshot' }, ...at(4) },
    closed(at(5)),
    user('ещё', at(6)),
    said('a3', 'Дальше', 7),
  )
  const find = (words: string, second: number) =>
    closedClaudeAnswer(tail, words, Date.parse(at(second).timestamp) + 100)?.id
  expect([find('Готово', 4), find('Сделано', 2), find('Дальше', 7), find('Готово', 5)]).toEqual([
    'a2',
    undefined,
    undefined,
    undefined,
  ])
})

const command = (name: string, args: string) =>
  `<command-message>${name}</command-message>\n<command-name>/${name}</command-name>\n<command-args>${args}</command-args>`
const takenUp = (prompt: string) => ({ type: 'attachment', attachment: { type: 'queued_command', prompt } })

it.each<[string, Json, string]>([
  ['a paste', user('\n\n<pasted_content id="9957">\nраз\nдва\n</pasted_content id="9957">\n'), 'раз\nдва'],
  ['about a tag', user('<Header> съезжает'), '<Header> съезжает'],
  ['a command that stands for a prompt', user(command('review', '12')), '/review 12'],
  ['taken up during the turn', takenUp('и вход тоже'), 'и вход тоже'],
  ['behind a note', user([text('<system-reminder>x</system-reminder>'), text('почини')]), 'почини'],
])('finds the last request: %s', (_kind, request, expected) => {
  const notes = [
    user('<command-name>/model</command-name>'),
    user([text('[Request interrupted by user]')]),
    user('This session is being continued', { isCompactSummary: true }),
    user('Продолжай'),
  ]
  expect(extractLastUserText(jsonl(user('прежний'), request, ...notes))).toBe(expected)
})

const option = { label: 'Да', description: 'сейчас', preview: ' ' }
const ask = {
  type: 'tool_use',
  id: 'q1',
  name: 'AskUserQuestion',
  input: { questions: [{ question: 'Продолжить?', options: [option] }] },
}
const result = (id: string) => user([{ type: 'tool_result', tool_use_id: id }])

it('finds the question that waits for the human', () => {
  const asked = [says([text('старое')], { id: 'm0' }), says([text('Итак.')]), says([text('Вопрос:')]), says([ask])]
  expect(pendingClaudeQuestion(jsonl('{"cut', ...asked))).toEqual({
    id: 'q1',
    text: 'Итак.\nВопрос:\nПродолжить?\nДа\nсейчас',
  })
  expect(pendingClaudeQuestion(jsonl(...asked, result('other')))?.id).toBe('q1')
  expect(pendingClaudeQuestion(jsonl(...asked, result('q1')))).toBeUndefined()
  expect(pendingClaudeQuestion(jsonl(...asked, user('нет')))).toBeUndefined()
  expect(pendingClaudeQuestion(jsonl(answer))).toBeUndefined()
})

it('reads only what a session itself wrote, and no more than its end', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'transcripts-'))
  try {
    const file = join(dir, 's.jsonl')
    const side = join(dir, 'Subagents', 's.jsonl')
    mkdirSync(join(dir, 'Subagents'))
    const exchange = [user('Сколько?'), user('<command-name>'), user('служебное', { isMeta: true }), answer, closed()]
    const content = jsonl(user('x'.repeat(2_000_000)), ...exchange)
    for (const path of [file, side]) writeFileSync(path, content)
    expect(await readCompletedClaudeTurn(file)).toEqual(turn)
    expect(await readCompletedClaudeTurn(side)).toBeUndefined()
    expect(await readCompletedClaudeTurn(join(dir, 'none.jsonl'))).toBeUndefined()
    expect(await lastExchangeFromTranscript(file)).toEqual({ ask: 'Сколько?', answer: 'Готово   42' })
    expect(await lastExchangeFromTranscript(join(dir, 'none'))).toEqual({ ask: '', answer: '' })
  } finally {
    removeFolder(dir)
  }
})

it('brings texts into one form', () => {
  expect(fullText('a \r\n\r\n\r\n\n\n b\t\rc\n')).toBe('a\n\n b\nc')
  expect(fullText(`a${' '.repeat(300_000)}b`)).toHaveLength(2) // takes minutes when each blank is tried
  expect(fullText('x'.repeat(5000))).toBe(`${'x'.repeat(3999)}…`)
  expect(plainTail('\x1b]0;t\x07a\r\n\x1b[1;31m│ b │\x1b[0m\r\n╰──╯\r\nc\x07', 2)).toBe('b c')
  expect(plainTail('\x1b]'.repeat(130_000))).toHaveLength(130_000) // the same for commands that nobody has ended
  expect(plainTail('old\r\n\x1b[2J\x1b[Hnew\r\n')).toBe('new')
  expect(plainTail('two\x1b[1Cwords\x1b[12;1Hnext\x1b[Crow')).toBe('two words next row')
})

it('lets an answer through once, by the newest reader', async () => {
  vi.useFakeTimers()
  const emitted: string[] = []
  const gate = new CompletionGate((paneId, { id }) => emitted.push(`${paneId} ${id}`), systemClock)
  const reads = (id?: string, after = 0) => {
    let left = after
    return vi.fn(async () => (left-- > 0 || !id ? undefined : { id, text: 'x' }))
  }

  const first = reads('a1')
  gate.confirm('p', first)
  gate.confirm('p', reads('a2', 3))
  await vi.advanceTimersByTimeAsync(1999)
  expect(emitted).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(emitted).toEqual(['p a2'])
  expect(first).not.toHaveBeenCalled()

  gate.confirm('p', reads('a2'))
  gate.confirm('q', reads('b'))
  gate.cancel('q')
  await vi.advanceTimersByTimeAsync(5000)
  expect(emitted).toEqual(['p a2'])

  gate.confirm('p', reads('a3'))
  await gate.lookOnceMore('p')
  gate.confirm('p', reads('a4', 1))
  await gate.lookOnceMore('p')
  await vi.advanceTimersByTimeAsync(5000)
  expect(emitted).toEqual(['p a2', 'p a3'])

  const fails = vi.fn(() => Promise.reject(new Error('busy')))
  gate.confirm('p', fails)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(fails).toHaveBeenCalledTimes(40)
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(fails).toHaveBeenCalledTimes(156)
})

it('finds what waits for the end of a turn that is long, and was compacted', async () => {
  const dir = mkdtempSync(join(tmpdir(), 'queue-'))
  onTestFinished(() => removeFolder(dir))
  const path = join(dir, 's.jsonl')
  const queue = (operation: string, content?: string) => ({ type: 'queue-operation', operation, content })
  const result = user([{ type: 'tool_result', tool_use_id: 't', content: 'x'.repeat(1_200_000) }])
  const begun = [user('почини'), queue('enqueue', 'раз'), queue('enqueue', 'два')]
  const summary = user('This session is being continued', { isCompactSummary: true })
  expect(await readQueuedClaudePrompts(path)).toEqual([])
  const later = ['<Button> не нажимается', '<task-notification>\n<task-id>1'].map((text) => queue('enqueue', text))
  writeFileSync(path, jsonl(...begun, summary, result, ...later, queue('dequeue')))
  expect(await readQueuedClaudePrompts(path)).toEqual(['два', '<Button> не нажимается'])
})
