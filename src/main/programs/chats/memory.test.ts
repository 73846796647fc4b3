import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { claudeProjectKey } from '#main/programs/sessions'
import { blocksText, type CanonSession } from '#shared/programs/canon'
import { type ChatEvent, INTERRUPTED, memoryMark, reduceChatEvents } from '#shared/programs/chats'
import { openTurnId } from './event-rules.ts'
import { HOOK_REFUSED } from './failures.ts'
import { createDataFolder, createTestManager, FakeEngine } from './testing.ts'

let data: string
beforeEach(() => {
  data = createDataFolder()
  vi.useFakeTimers()
})
afterEach(() => void vi.useRealTimers())

/** A chat with one answered question, after a restart of the application. */
async function afterRestart() {
  const before = createTestManager()
  const id = await before.thread()
  const engine = await before.say(id, 'Пароль: слон')
  const { turnId } = engine
  engine.emit({ type: 'tool.start', turnId, toolId: 'x', name: 'Bash', verb: '', arg: 'ls', input: { command: 'ls' } })
  engine.emit({ type: 'tool.finish', turnId, toolId: 'x', ok: true, text: 'a.txt' })
  engine.emit({ type: 'text.final', turnId, msgId: 'm', text: 'Запомнил' })
  engine.end()
  await before.manager.dispose()
  const next = createTestManager()
  await next.manager.init()
  return { id, ...next }
}

const told = ({ messages }: CanonSession) => messages.map(({ role, blocks }) => [role, blocksText(blocks)])
const CONVERSATION = [
  ['user', 'Пароль: слон'],
  ['assistant', 'Bash: {"command":"ls"}'],
  ['tool', 'a.txt'],
  ['assistant', 'Запомнил'],
]

test('a program that has lost the session gets another with the whole conversation', async () => {
  const { id, deps, say, events, manager } = await afterRestart()
  deps.handoff.mockResolvedValue({
    ok: true,
    sessionId: 'new',
    conversationId: 'c_1',
    messages: 4,
    warnings: ['Беседа продолжена по записям чата.'],
  })
  const { config } = await say(id, 'Какой пароль?')
  expect(await config.restoreSession?.()).toBe('new')
  const request = deps.handoff.mock.lastCall?.[0]
  expect(request).toMatchObject({ from: { provider: 'claude', sessionId: `s-${id}` }, to: 'claude' })
  expect(told((await request?.history?.())!)).toEqual(CONVERSATION)
  expect(manager.get(id)?.conversationId).toBe('c_1')
  expect(events.at(-1)).toMatchObject({ type: 'status', detail: 'Беседа продолжена по записям чата.' })
})

test('a session that is locked for the present account is left for another one without its records', async () => {
  const { id, deps, say } = await afterRestart()
  const refused = await say(id, 'Какой пароль?')
  expect(refused.config.sessionId).toBe(`s-${id}`)
  refused.end({ status: 'error', failure: { kind: 'account' } })
  deps.handoff.mockResolvedValue({ ok: true, sessionId: 'new', conversationId: 'c_1', messages: 4, warnings: [] })
  const { config } = await say(id, 'Какой пароль?')
  expect([config.sessionId, await config.restoreSession?.()]).toEqual([undefined, 'new'])
  expect(deps.handoff.mock.lastCall?.[0]).toMatchObject({ from: { sessionId: `s-${id}` }, crossAccount: true })
})

test.each([
  ['holds all answers', ['Первый "ответ"', 'Второй\nответ'], undefined, true],
  ['lacks the last one', ['Первый "ответ"'], undefined, false],
  ['lacks one before the last', ['Второй\nответ'], undefined, false],
  ['lacks the last one, after long work', ['Первый "ответ"'], 'work', false],
  ['lacks what was made shorter', ['Второй\nответ'], 'compaction', true],
  ['has another form of what was said in the one before', ['Второй\nответ'], 'moved', true],
] as const)('a session that %s is gone on with, or replaced', async (_, stored, mark, goesOn) => {
  vi.useRealTimers()
  const home = join(data, 'claude')
  const netPlan = async () => ({ env: { CLAUDE_CONFIG_DIR: home } })
  const { manager, say, thread } = createTestManager({ netPlan })
  const id = await thread()
  for (const text of ['Первый "ответ"', ' Второй\nответ\n']) {
    const engine = await say(id)
    const { turnId } = engine
    const work = Array.from({ length: mark === 'work' ? 400 : 0 }, () => ({ type: 'error', message: 'ждёт' }) as const)
    for (const event of work) engine.emit(event)
    engine.emit({ type: 'text.final', turnId, msgId: text, text })
    if (text.startsWith('Первый')) {
      if (mark === 'compaction') for (const event of memoryMark(turnId, mark)) engine.emit(event)
      if (mark === 'moved') engine.emit({ type: 'session.init', engine: 'codex', sessionId: 'before' })
    }
    engine.end()
  }
  const folder = join(home, 'projects', claudeProjectKey(manager.get(id)?.cwd ?? ''))
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, `s-${id}.jsonl`), stored.map((text) => `${JSON.stringify({ text })}\n`).join(''))
  await manager.dispose()
  const next = createTestManager({ netPlan })
  await next.manager.init()
  expect((await next.say(id)).config.sessionId).toBe(goesOn ? `s-${id}` : undefined)
})

test('no agent ever hears of a message that a hook has refused', async () => {
  const { id, deps, say, manager } = await afterRestart()
  const refused = await say(id, 'Ключ: qwerty')
  refused.end({ status: 'error', error: HOOK_REFUSED, text: 'похоже на ключ' })
  expect(await manager.readText(id)).toMatch(/Человек: \[Хук не пропустил сообщение\]\n.*похоже на ключ$/)
  deps.handoff.mockResolvedValue({ ok: true, sessionId: 'new', conversationId: 'c_1', messages: 4, warnings: [] })
  const { config, turns } = await say(id, 'Дальше')
  expect(turns.at(-1)?.recall).toBeUndefined()
  await config.restoreSession?.()
  expect(told((await deps.handoff.mock.lastCall?.[0].history?.())!)).toEqual(CONVERSATION)
})

test('a chat is not named by a message that a hook has refused, but by the next one', async () => {
  const { thread, say, manager } = createTestManager()
  const id = await thread()
  ;(await say(id, 'Ключ: qwerty')).end({ status: 'error', error: HOOK_REFUSED })
  expect(manager.get(id)?.title).toBe('Новый тред')
  ;(await say(id, 'Почини вход')).end()
  ;(await say(id, 'Ключ: qwerty')).end({ status: 'error', error: HOOK_REFUSED })
  expect(manager.get(id)?.title).toBe('Почини вход')
})

test('of a conversation that no agent could hold it gets the end, and what was asked before', async () => {
  const { id, deps, say } = await afterRestart()
  const long = 'я'.repeat(200_000)
  let engine = await say(id, 'Расскажи')
  for (const question of ['Ещё', 'Какой пароль?']) {
    engine.end({ text: long })
    engine = await say(id, question)
  }
  deps.handoff.mockResolvedValue({ ok: true, sessionId: 'new', conversationId: 'c_1', messages: 4, warnings: [] })
  await engine.config.restoreSession?.()
  const session = (await deps.handoff.mock.lastCall?.[0].history?.())!
  expect(told(session).map(([role, text]) => [role, text?.slice(0, 100)])).toEqual([
    ['user', 'Раньше в этой беседе я просил, от нового к старому:\n- Расскажи\n- Пароль: слон'],
    ['assistant', 'Понял.'],
    ['user', 'Ещё'],
    ['assistant', 'я'.repeat(100)],
  ])
  expect(session.report.warnings).toHaveLength(1)
})

test('where no session can be written, the agent hears of the conversation with the next message', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { id, deps, say, events, engines } = await afterRestart()
  deps.handoff.mockRejectedValue(new Error('нет места'))
  deps.createEngine.mockImplementationOnce((engine, config) => {
    const made = new FakeEngine(engine, config)
    const send = made.send.bind(made)
    made.send = async (turn) => {
      expect(await config.restoreSession?.()).toBeUndefined()
      return send(turn)
    }
    engines.push(made)
    return made
  })
  const { turns } = await say(id, 'Какой пароль?')
  expect(turns[0]?.recall).toContain('Пароль: слон')
  expect(events).toContainEqual(expect.objectContaining({ detail: expect.stringContaining('в кратком пересказе') }))
})

test('what an agent was writing when the application went is kept, and it hears of that once', async () => {
  const { id, manager, say } = await afterRestart()
  const engine = await say(id, 'Расскажи')
  const write = (text: string) => engine.emit({ type: 'text.delta', turnId: engine.turnId, msgId: 'm2', text })
  write('Жил-был ')
  write('слон, ')
  await vi.advanceTimersByTimeAsync(3000)
  await vi.waitFor(() => expect(readFileSync(join(data, 'threads', id, 'events.jsonl'), 'utf8')).toContain('слон, "'))
  write('и не знал')
  // A crash: nothing more is written. The last piece is lost.
  const crashed = createTestManager()
  await crashed.manager.init()
  vi.setSystemTime(Date.now() + 86_400_000)
  const { events } = await crashed.manager.load(id)
  const cutOff = reduceChatEvents(id, events).turns.at(-1)!
  expect(cutOff).toMatchObject({ status: 'stopped', error: INTERRUPTED, items: [{ text: 'Жил-был слон, ' }] })
  expect(cutOff.endedAt! - cutOff.startedAt).toBeLessThan(10_000)
  // A command with words behind it would be none.
  const compacting = await crashed.say(id, '/compact главное')
  expect(compacting.turns[0]?.recall).toBeUndefined()
  compacting.end({ status: 'error' })
  const next = await crashed.say(id, 'Дальше')
  expect(next.turns[1]?.recall).toMatch(/Человек просил: Расскажи\nТы успел ответить: Жил-был слон,/)
  expect(next.turns[1]?.recall).not.toContain('/compact')
  next.end()
  expect((await crashed.say(id, 'Ещё')).turns[2]?.recall).toBeUndefined()
  await manager.dispose()
})

test('a stop keeps what stands on the screen, and a quit says that it was none', async () => {
  const { id, manager, say } = await afterRestart()
  const engine = await say(id, 'Расскажи')
  engine.emit({ type: 'text.delta', turnId: engine.turnId, msgId: 'm2', text: 'Жил-был' })
  await manager.stop(id)
  const again = await say(id, 'Расскажи')
  expect(again.turns[1]?.recall).toContain('Жил-был')
  await manager.dispose()
  const { manager: next } = createTestManager()
  await next.init()
  const { turns } = reduceChatEvents(id, (await next.load(id)).events)
  expect(turns.slice(1)).toMatchObject([
    { status: 'stopped', error: undefined, items: [{ text: 'Жил-был' }] },
    { status: 'stopped', error: INTERRUPTED },
  ])
})

test('after /clear the screen stays, and the agent knows nothing', async () => {
  const { id, manager, say, deps } = await afterRestart()
  const first = await say(id)
  first.end()
  expect(await manager.send({ chatId: id, text: '/clear' })).toMatchObject({ ok: true })
  expect(first.alive).toBe(false)
  const { config } = await say(id, 'Какой пароль?')
  expect([config.sessionId, await config.restoreSession?.(), deps.handoff.mock.calls]).toEqual([
    undefined,
    undefined,
    [],
  ])
  expect((await manager.load(id)).events.filter(({ type }) => type === 'turn.start')).toHaveLength(4)
})

test('words behind /clear are no part of it, and are not lost', async () => {
  const { id, manager, engines } = await afterRestart()
  expect(await manager.send({ chatId: id, text: '/clear Теперь тесты' })).toMatchObject({ ok: false })
  expect(engines).toEqual([])
})

test('after an approved plan the chat has the rights that it had before', async () => {
  const { manager, thread, say } = createTestManager()
  const id = await thread({ permissionMode: 'acceptEdits' })
  await manager.update(id, { permissionMode: 'plan' })
  const { config, setOptions } = await say(id)
  config.onModeChange?.('default')
  expect(manager.get(id)).toMatchObject({ permissionMode: 'acceptEdits' })
  expect(setOptions.mock.calls).toEqual([[{ permissionMode: 'acceptEdits' }]])
})

test.each([
  ['start 1, end 1, start 2, text 2', '2'],
  ['start 1, end 1, text 2', '2'],
  ['text 1', '1'],
  ['start 1, end 1, text 1', undefined],
])('after "%s" turn %s is open', (history, open) => {
  const events = history.split(', ').map((entry) => {
    const [what, turnId] = entry.split(' ')
    return { type: what === 'text' ? 'text.final' : `turn.${what}`, turnId } as ChatEvent
  })
  expect(openTurnId(events)).toBe(open)
})

test('no two events of a chat have the same time', async () => {
  const { thread, say, events } = createTestManager()
  const engine = await say(await thread())
  engine.end()
  const times = events.map(({ ts }) => ts)
  expect(times).toEqual([...new Set(times)].sort((a, b) => a - b))
})
