import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { MAX_AGENT_CHATS } from '#main/programs/chats'
import { platform } from '#shared/platform'
import { INTERRUPTED } from '#shared/programs/chats'
import { rpc, startTools } from './testing.ts'

function startTeam(workspaces?: Parameters<typeof startTools>[0]) {
  const tools = startTools(workspaces)
  const send = (from: string, to: string, text: unknown = 'привет') => tools.requests['agent:message'](from, to, text)
  const turns = () => tools.engines.flatMap((engine) => engine.turns.map(({ text }) => text))
  return { ...tools, send, turns }
}

test('a message opens a chat of its recipient that names the sender', async () => {
  const { send, turns, manager } = startTeam()
  await send('ann', 'bob', `  ${'я'.repeat(31_998)}`)
  expect(manager.list()).toMatchObject([{ agentId: 'bob', title: 'От Аня' }])
  expect(turns()).toEqual([`Сообщение от агента «Аня» (ann):\n\n${'я'.repeat(31_998)}`])
  await expect(send('ann', 'bob', `${'я'.repeat(32_000)} `)).rejects.toThrow('от 1 до 32000 символов')
  await expect(send('ann', 'bob', ' ')).rejects.toThrow('от 1 до 32000 символов')
  await expect(send('ann', 'ann')).rejects.toThrow('Выберите другого агента')
  await expect(send('ann', 'eve')).rejects.toThrow('Агент не найден')
  await expect(send('mute', 'ann')).rejects.toThrow('Отправителю запрещены сообщения агентам')
  expect(manager.list()).toHaveLength(1)
})

test('two agents that answer each other for ever are stopped, and may write again later', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { send, turns, engines } = startTeam()
  const refusals: string[] = []
  for (let i = 0; i < 20; i++) {
    const [from, to] = i % 2 ? (['ann', 'bob'] as const) : (['bob', 'ann'] as const)
    await send(from, to).catch(({ message }) => refusals.push(message))
    for (const engine of engines) if (engine.busy) engine.end()
  }
  expect(turns()).toHaveLength(6)
  expect(new Set(refusals)).toEqual(new Set([expect.stringContaining('Агенты уже долго переписываются')]))
  vi.setSystemTime(Date.now() + 10 * 60_000)
  await send('ann', 'bob')
})

test('messages that are sent at once count against each other', async () => {
  const { send, turns } = startTeam()
  const sent = await Promise.allSettled(Array.from({ length: 10 }, () => send('ann', 'bob')))
  expect(sent.filter(({ status }) => status === 'fulfilled')).toHaveLength(4)
  expect(sent.at(-1)).toMatchObject({ reason: new Error('Слишком много сообщений этому агенту — подождите минуту') })
  expect(turns()).toHaveLength(4)
})

test('what colleagues have written to each other leaves room for more, and nothing of the user goes for it', async () => {
  const { send, manager, engines } = startTeam()
  await send('ann', 'bob')
  await send('ann', 'bob')
  const [answered, alone] = manager.list().map(({ id }) => id) as [string, string]
  for (const engine of engines) engine.end()
  await manager.send({ chatId: answered, text: 'и ещё' })
  for (const { id } of manager.list()) await manager.endProgram(id, 'idle')
  while (manager.list().length < MAX_AGENT_CHATS) await manager.create({ kind: 'agent', agentId: 'bob' })
  await send('ann', 'bob')
  const left = manager.list().map(({ id }) => id)
  expect([left.length, left.includes(answered), left.includes(alone)]).toEqual([MAX_AGENT_CHATS, true, false])
})

test('a message that is refused leaves no empty chat behind', async () => {
  const { send, manager, startRun } = startTeam()
  const { call } = await startRun()
  for (let busy = 0; busy < 8; busy++) {
    const { id: chatId } = await manager.create({ kind: 'agent', agentId: 'mute' })
    await manager.send({ chatId, text: 'работай' })
  }
  await expect(send('ann', 'bob')).rejects.toThrow('уже 8 чатов')
  expect(await call('agent_chat_send', { agentId: 'bob', text: 'привет' })).toContain('уже 8 чатов')
  expect(await call('thread_send', { text: 'привет' })).toContain('уже 8 чатов')
  expect(manager.list()).toHaveLength(8)
})

test("a teammate's chat reaches two tools, in its own name, until it ends", async () => {
  const { agentSession, turns } = startTeam()
  expect(await agentSession('mute', 'c')).toBeUndefined()
  const { url, release } = (await agentSession('ann', 'c'))!
  const call = async (name: string, args = {}) => (await rpc(url, 'tools/call', { name, arguments: args })).value.result

  const { tools } = (await rpc(url, 'tools/list')).value.result
  expect(tools.map(({ name }: { name: string }) => name)).toEqual(['agent_message', 'agent_list'])
  const [listed] = JSON.parse((await call('agent_list')).content[0].text)
  expect(listed).toMatchObject({ id: 'ann', name: 'Аня', brief: 'б'.repeat(300), chats: 0 })
  expect(await call('agent_message', { toAgentId: 'bob', text: 'помоги' })).toMatchObject({ isError: false })
  expect(turns()).toEqual(['Сообщение от агента «Аня» (ann):\n\nпомоги'])
  expect(await call('agent_message', { toAgentId: 'bob' })).toMatchObject({ isError: true })
  expect(await call('routine_run', { routineId: 'x' })).toEqual({
    content: [{ type: 'text', text: 'Инструмент недоступен этому агенту' }],
    isError: true,
  })
  release()
  expect((await rpc(url, 'tools/list')).status).toBe(401)
})

test('a colleague answers into the chat in which he was asked, once that is free', async () => {
  const { agentSession, manager, engines, turns } = startTeam()
  const { id: chatId } = await manager.create({ kind: 'agent', agentId: 'ann' })
  await manager.send({ chatId, text: 'узнай у Бори' })
  const { url } = (await agentSession('ann', chatId))!
  for (const text of ['как сборка?', 'а тесты?', 'и релиз?']) {
    await rpc(url, 'tools/call', { name: 'agent_message', arguments: { toAgentId: 'bob', text } })
  }
  const [ann, build, tests, release] = engines
  build!.end({ text: 'Собрано' })
  tests!.end({ status: 'stopped', error: 'Остановлено' })
  ann!.end({ text: 'Спросила' })
  await vi.waitFor(() => expect(ann!.turns).toHaveLength(2))
  // The user has had enough: nobody else lets her go on.
  ann!.end({ status: 'stopped' })
  release!.end({ text: 'Завтра' })
  await manager.send({ chatId: build!.chatId, text: 'покажи' })
  build!.end({ text: 'Вот' })
  await new Promise((done) => setTimeout(done, 50))
  expect(ann!.turns).toHaveLength(2)
  await manager.send({ chatId, text: 'продолжай' })
  ann!.end({ text: 'Сборка готова' })
  await vi.waitFor(() => expect(ann!.turns).toHaveLength(4))
  ann!.end()
  await vi.waitFor(() => expect(ann!.turns).toHaveLength(5))
  ann!.end()
  expect(
    turns()
      .filter((text) => /Боря/.test(text))
      .sort(),
  ).toEqual([
    'Агент «Боря» (bob) остановлен человеком и не закончил.',
    expect.stringContaining('Завтра'),
    'Ответ агента «Боря» (bob) на твоё сообщение:\n\nСобрано',
  ])
})

test.each([
  ['at work', undefined, 'Агент «Боря» (bob) остановлен человеком и не закончил.'],
  ['answered', 'Собрано', 'Ответ агента «Боря» (bob) на твоё сообщение:\n\nСобрано'],
])('who has asked a colleague hears of him also when the user has deleted his chat: %s', async (_, answer, heard) => {
  const { agentSession, manager, engines } = startTeam()
  const { id: chatId } = await manager.create({ kind: 'agent', agentId: 'ann' })
  await manager.send({ chatId, text: 'узнай у Бори' })
  const { url } = (await agentSession('ann', chatId))!
  await rpc(url, 'tools/call', { name: 'agent_message', arguments: { toAgentId: 'bob', text: 'как сборка?' } })
  const [ann, bob] = engines
  if (answer) bob!.end({ text: answer })
  // She is busy, so the answer has to wait.
  await new Promise(setImmediate)
  await manager.remove(bob!.chatId)
  ann!.end({ text: 'Спросила' })
  await vi.waitFor(() => expect(ann!.turns).toHaveLength(2))
  expect(ann!.turns[1]!.text).toBe(heard)
  ann!.end()
  await new Promise((done) => setTimeout(done, 50))
  expect(ann!.turns).toHaveLength(2)
})

/** In a chat of her own, Ann has asked Bob, and waits for his answer. */
async function askBob({ agentSession, manager, engines }: ReturnType<typeof startTeam>) {
  const { id: chatId } = await manager.create({ kind: 'agent', agentId: 'ann' })
  await manager.send({ chatId, text: 'узнай у Бори' })
  const ann = engines.at(-1)!
  const { url } = (await agentSession('ann', chatId))!
  await rpc(url, 'tools/call', { name: 'agent_message', arguments: { toAgentId: 'bob', text: 'как сборка?' } })
  ann.end()
  return [ann, engines.at(-1)!] as const
}

test('what a program does by itself holds up the answers to its own chat alone', async () => {
  const team = startTeam()
  const [first, other] = [await askBob(team), await askBob(team)]
  first[0].isOnItsOwn = true
  for (const [, bob] of [first, other]) bob.end({ text: 'Собрано' })
  await vi.waitFor(() => expect(other[0].turns).toHaveLength(2))
  expect(first[0].turns).toHaveLength(1)
  first[0].isOnItsOwn = false
  await vi.waitFor(() => expect(first[0].turns).toHaveLength(2), 20_000)
})

test('an answer that the program of the one who waits could not take is brought again a while later', async () => {
  const [ann, bob] = await askBob(startTeam())
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const send = vi.spyOn(ann, 'send').mockRejectedValueOnce(new Error('Нужен VPN'))
  bob.end({ text: 'Собрано' })
  await vi.waitFor(() => expect(send).toHaveBeenCalledOnce())
  await vi.advanceTimersByTimeAsync(30_000)
  expect(send).toHaveBeenCalledOnce()
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(10_000)
    expect(ann.turns[1]?.text).toMatch(/Собрано/)
  }, 20_000)
})

test('an answer waits for a training that would end for it, however long that takes', async () => {
  const team = startTeam()
  const { manager, turns } = team
  const [ann, bob] = await askBob(team)
  Object.assign(ann, { backgroundWork: async () => ['vite'] })
  const system = platform as Required<typeof platform>
  const training = { pid: 7, ppid: 1, group: 7, terminal: '', foreground: -1, stopped: false, name: 'python3' }
  const computingIn = vi.spyOn(system, 'computingIn').mockResolvedValue([{ ...training, computedMs: 1 }])
  vi.spyOn(system, 'hasEnvironment').mockResolvedValue(true)
  const send = vi.spyOn(manager, 'send')
  manager.outdatePrograms()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  onTestFinished(() => {
    vi.useRealTimers()
    vi.restoreAllMocks()
  })
  const afterHours = (check: () => void) =>
    vi.waitFor(async () => {
      vi.setSystemTime(Date.now() + 3_600_000)
      await vi.advanceTimersByTimeAsync(2000)
      check()
    }, 20_000)
  bob.end({ text: 'Собрано' })
  await afterHours(() => expect(send.mock.calls.length).toBeGreaterThan(12))
  expect(ann.alive).toBe(true)
  computingIn.mockResolvedValue([])
  await afterHours(() => expect(turns().at(-1)).toMatch(/Собрано/))
})

test('a colleague answers when the helpers have reported that he has sent out', async () => {
  const [ann, bob] = await askBob(startTeam())
  bob.awaitsHelpers = true
  bob.end({ text: 'Отправил помощника' })
  await new Promise((done) => setTimeout(done, 50))
  expect(ann.turns).toHaveLength(1)
  // They have reported, and his model has not said anything yet.
  Object.assign(bob, { awaitsHelpers: false, isOnItsOwn: true })
  ann.end()
  await new Promise((done) => setTimeout(done, 50))
  expect(ann.turns).toHaveLength(1)
  bob.emit({ type: 'turn.start', turnId: 'own', text: '', source: 'self' })
  bob.isOnItsOwn = false
  bob.emit({ type: 'turn.end', turnId: 'own', status: 'ok', text: 'Собрано' })
  await vi.waitFor(() => expect(ann.turns[1]?.text).toMatch(/Отправил помощника\n\nСобрано/))
})

test('a colleague whose helper asks the human answers when it is done, also without another turn', async () => {
  const [ann, bob] = await askBob(startTeam())
  bob.awaitsHelpers = true
  bob.end({ text: 'Собрано' })
  const requestId = 'r'
  bob.emit({ type: 'permission.request', turnId: bob.turnId, requestId, kind: 'command', toolName: 'x', title: 'x' })
  await new Promise((done) => setTimeout(done, 50))
  bob.emit({ type: 'permission.resolved', requestId, decision: { behavior: 'allow' }, by: 'human' })
  bob.awaitsHelpers = false
  await vi.waitFor(() => expect(ann.turns[1]?.text).toMatch(/Собрано/), 20_000)
})

test('who has asked a colleague hears at once that the user has stopped him, helpers or not', async () => {
  const [ann, bob] = await askBob(startTeam())
  bob.awaitsHelpers = true
  bob.end({ status: 'stopped' })
  await vi.waitFor(() => expect(ann.turns[1]?.text).toMatch(/остановлен человеком/))
})

test('a colleague who asks another one himself answers once, with all that he has said', async () => {
  const { agentSession, manager, engines } = startTeam()
  const ask = async (from: string, chatId: string, to: string) => {
    const { url } = (await agentSession(from, chatId))!
    await rpc(url, 'tools/call', { name: 'agent_message', arguments: { toAgentId: to, text: 'что с релизом?' } })
    return engines.at(-1)!
  }
  const { id: chatId } = await manager.create({ kind: 'agent', agentId: 'ann' })
  await manager.send({ chatId, text: 'узнай' })
  const bob = await ask('ann', chatId, 'bob')
  const mute = await ask('bob', bob.chatId, 'mute')
  engines[0]!.end()
  bob.end({ text: 'Сборка готова, остальное спрошу' })
  await new Promise((done) => setTimeout(done, 50))
  expect(engines[0]!.turns).toHaveLength(1)
  // The application quits, and the user lets him go on after the next start.
  mute.end({ status: 'stopped', error: INTERRUPTED })
  await manager.send({ chatId: mute.chatId, text: 'продолжай' })
  mute.end({ text: 'Завтра' })
  await vi.waitFor(() => expect(bob.turns).toHaveLength(2))
  bob.end({ text: 'Релиз завтра' })
  await vi.waitFor(() => expect(engines[0]!.turns).toHaveLength(2))
  expect(engines[0]!.turns[1]!.text).toMatch(/«Боря».*Сборка готова.*Релиз завтра/s)
})

test("the application's own agent gives tasks to teammates and threads, and runs routines", async () => {
  const root = mkdtempSync(join(tmpdir(), 'shop-'))
  const { startRun, manager, engines, commands } = startTeam([{ id: 'w1', name: 'shop', root, panes: [] }])
  const { call } = await startRun()
  const { chatId, turnId } = await call('agent_chat_send', { agentId: 'ann', title: 'Сборка', text: 'Собери' })
  expect([turnId, manager.get(chatId)]).toMatchObject([engines[0]?.turnId, { title: 'Сборка', agentId: 'ann' }])
  expect(await call('agent_chat_wait', { chatId, seconds: 0.1 })).toMatchObject({ status: 'working' })
  // His helpers are still at work then.
  engines[0]!.awaitsHelpers = true
  engines[0]?.end({ text: 'Отправил помощников' })
  expect(await call('agent_chat_wait', { chatId, seconds: 0.1 })).toMatchObject({ status: 'working' })
  const waiting = call('agent_chat_wait', { chatId })
  engines[0]!.awaitsHelpers = false
  engines[0]?.end({ text: 'Собрано' })
  expect(await waiting).toEqual({ status: 'idle', note: 'ход закончен', lastText: 'Собрано' })
  Object.assign(engines[0]!, { backgroundWork: async () => ['vite'] })
  expect(await call('agent_chat_wait', { chatId })).toMatchObject({ note: expect.stringContaining('работает в фоне') })
  expect(await call('agent_chat_read', { chatId, turns: 0 })).toMatch(/^YeltoAgent: Собери\n/)
  expect(await call('agent_chat_list', { agentId: 'ann' })).toMatchObject([{ id: chatId, status: 'idle' }])
  await call('agent_chat_send', { agentId: 'ann', chatId, text: 'Выпусти' })
  await engines[0]?.stop()
  const stopped = { status: 'stopped', note: expect.stringContaining('не закончена'), lastText: '' }
  expect(await call('agent_chat_wait', { chatId })).toMatchObject(stopped)

  const thread = await call('thread_send', { workspaceId: 'w1', text: 'Посмотри' })
  expect(await call('thread_list', { workspaceId: 'w1' })).toMatchObject([{ id: thread.chatId, workspaceId: 'w1' }])
  expect(manager.get(thread.chatId)?.cwd).toBe(root)
  expect(await call('thread_send', { workspaceId: 'gone', text: 'x' })).toBe('воркспейс не найден: gone')
  const { id: threadId } = await manager.create({ cwd: root, gitBranch: 'yelto/task-1' })
  expect(await call('thread_send', { threadId, text: 'x' })).toEqual({
    chatId: threadId,
    turnId: '',
    note: 'ждёт места',
  })
  expect(manager.get(threadId)?.status).toBe('idle')
  expect(await call('thread_open', { chatId: thread.chatId })).toBe('Открыто')
  expect(commands).toContainEqual({ command: 'openChat', payload: expect.objectContaining({ id: thread.chatId }) })
  expect(await call('routine_list')).toMatchObject([{ id: 'rt-1', name: 'Утро' }])
  expect(await call('routine_run', { routineId: 'rt-1' })).toEqual({ chatId: 'c' })

  const count = manager.list().length
  expect(await call('agent_chat_send', { agentId: 'ann', chatId: 'нет', text: 'x' })).toBe('чат не найден: нет')
  expect(await call('agent_chat_send', { agentId: 'ann' })).toBe('не указан text')
  expect(await call('agent_message', { toAgentId: 'ann', text: 'x' })).toBe('Нужен токен агента-отправителя')
  expect(await call('pane_explode')).toBe('неизвестный инструмент: pane_explode')
  expect(manager.list()).toHaveLength(count)
})
