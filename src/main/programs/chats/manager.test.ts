import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { reduceChatEvents } from '#shared/programs/chats'
import { normalizeChatMeta } from './meta.ts'
import { profileChatStorage } from './storage.ts'
import type { AgentContext } from './teammate.ts'
import { createDataFolder, createTestManager, type FakeEngine, gate } from './testing.ts'

let data: string
beforeEach(() => {
  data = createDataFolder()
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

const stored = (id: string) => JSON.parse(readFileSync(join(data, 'threads', id, 'meta.json'), 'utf8'))

async function agentContext(id: string): Promise<AgentContext | undefined> {
  if (id !== 'ann') return undefined
  const card = { name: 'Аня', brief: '', home: join(data, 'home'), places: [], writeSkills: false }
  const own = { engine: 'codex', model: 'gpt', effort: 'high' }
  return { agent: { ...card, ...own, access: 'edits', canMessageAgents: false }, memory: [], skills: [] }
}

test.each<[object, object]>([
  [
    { title: ' ', model: 'a b', effort: 'ultra', permissionMode: 'manual' },
    { title: 'Новый тред', engine: 'claude' },
  ],
  [
    { readOnly: true, permissionMode: 'bypassPermissions' },
    { readOnly: true, permissionMode: 'plan' },
  ],
  [
    { kind: 'agent', agentId: 'ann', cwd: '/elsewhere' },
    { engine: 'codex', model: 'gpt', effort: 'high', permissionMode: 'acceptEdits', title: 'Новый чат' },
  ],
  [{ kind: 'agent', agentId: 'ann', engine: 'claude' }, { permissionMode: 'acceptEdits' }],
  [{ model: `a/global.${'b'.repeat(60)}-v1:0` }, { model: `a/global.${'b'.repeat(60)}-v1:0` }],
])('a new chat from %j', async (input, made) => {
  const meta = await createTestManager({ agentContext }).manager.create(input)
  expect(meta).toMatchObject(made)
  expect(['model', 'effort', 'permissionMode'].filter((name) => name in meta !== name in made)).toEqual([])
  expect(meta.cwd).toBe(meta.agentId ? join(data, 'home') : join(data, 'threads', meta.id, 'files'))
  expect(await profileChatStorage.scan()).toEqual([meta])
})

test('a chat for a project that was moved away is refused, and makes no empty folder in its place', async () => {
  const project = join(data, 'shop')
  await expect(createTestManager().manager.create({ cwd: project })).rejects.toThrow(`папки не существует: ${project}`)
  expect(existsSync(project)).toBe(false)
})

test('there is a limit to threads, and to each kind of chats of an agent', async () => {
  const many = (count: number, fields: object) =>
    Array.from({ length: count }, (_, index) => normalizeChatMeta({ id: `${count}-${index}`, cwd: '/', ...fields })!)
  const ann = { kind: 'agent', agentId: 'ann' } as const
  const storage = { ...profileChatStorage, scan: async () => [...many(5000, {}), ...many(200, ann)] }
  const { manager } = createTestManager({ storage, agentContext })
  await expect(manager.create({})).rejects.toThrow('тредов уже 5000 — удалите старые')
  const task = await manager.create({ gitBranch: 'yelto/task-1' })
  await expect(manager.create(ann)).rejects.toThrow('у агента уже 200 чатов — удалите старые')
  await expect(manager.create({ ...ann, agentId: 'bob' })).rejects.toThrow('агент не найден')
  await manager.create({ ...ann, routineRunId: 'run' })
  expect(await manager.removeAgentChats('ann')).toBe(201)
  expect(manager.list()).toHaveLength(5001)
  await manager.remove(manager.list().find(({ id }) => id !== task.id)!.id)
  await manager.create({})
})

test('many changes are one list for the pages and one write; pinned chats lead, and reading moves none', async () => {
  const write = vi.fn(profileChatStorage.write)
  const { manager, thread, lists } = createTestManager({ storage: { ...profileChatStorage, write } })
  const ids: string[] = []
  for (const title of ['закреплён', 'прочитан', 'новее']) {
    ids.push(await thread({ title }))
    if (ids.length === 1) await manager.update(ids[0]!, { pinned: true })
    await vi.advanceTimersByTimeAsync(1000)
  }
  write.mockClear()
  lists.length = 0
  for (let count = 0; count < 20; count++)
    await manager.update(ids[1]!, { unread: count % 2 === 0, model: `m${count}` })
  await vi.advanceTimersByTimeAsync(400)
  expect(lists.map((list) => list.map(({ title }) => title))).toEqual([['закреплён', 'новее', 'прочитан']])
  await manager.dispose()
  expect(write.mock.calls.filter(([{ id }]) => id === ids[1])).toHaveLength(1)
  expect(stored(ids[1]!).model).toBe('m19')
})

test('a switch of engine that a full disk refuses is written when there is room', async () => {
  const write = vi.fn(profileChatStorage.write)
  const { manager, thread } = createTestManager({ storage: { ...profileChatStorage, write } })
  const id = await thread({ engine: 'claude' })
  write.mockRejectedValueOnce(new Error('ENOSPC'))
  await expect(manager.update(id, { engine: 'codex' })).rejects.toThrow('ENOSPC')
  expect(stored(id).engine).toBe('claude')
  await vi.advanceTimersByTimeAsync(3000)
  await manager.dispose()
  expect(stored(id).engine).toBe('codex')
})

test.each([{ permissionMode: 'default' }, { permissionMode: '' }, { engine: 'codex' as const }, { cwd: '/' }])(
  'a read-only chat refuses %j',
  async (patch) => {
    const { manager, thread } = createTestManager()
    const id = await thread({ readOnly: true })
    await expect(manager.update(id, patch)).rejects.toThrow('Задача только для чтения')
    expect(await manager.update(id, { permissionMode: 'plan', title: 'иначе' })).toMatchObject({ title: 'иначе' })
  },
)

test('the record and the queue of attention follow the turns', async () => {
  const onTurnEnd = vi.fn()
  const { manager, deps, thread, say } = createTestManager({ onTurnEnd })
  const id = await thread({ workspaceId: 'w' })
  const raised = () => deps.attention.mock.lastCall?.[0]
  const engine = await say(id, ' Привет\r\nмир ')
  expect(engine.turns[0]?.text).toBe('Привет\nмир')

  engine.ask('a')
  engine.ask('b')
  expect(raised()).toMatchObject({ refId: id, workspaceId: 'w', reason: 'permission', text: 'Выполнить команду: ls' })
  deps.attentionDrop.mockClear()
  const after = []
  for (const request of ['a', 'a', 'b']) {
    const taken = await manager.permission(id, request, { behavior: 'allow' })
    after.push([taken, manager.get(id)?.status, deps.attentionDrop.mock.calls.length])
  }
  expect(after).toEqual([
    [true, 'needs_you', 0],
    [false, 'needs_you', 0],
    [true, 'working', 1],
  ])

  engine.emit({ type: 'tool.start', turnId: engine.turnId, toolId: 'x', name: 'Bash', verb: 'Выполняю', arg: 'ls' })
  engine.emit({ type: 'tool.finish', turnId: engine.turnId, toolId: 'x', ok: false })
  engine.end({ text: '**Готово**', usage: { outputTokens: 2 } })
  expect(raised()).toMatchObject({ reason: 'done', title: 'Привет', text: 'Готово' })
  expect(onTurnEnd.mock.lastCall?.[0]).toMatchObject({ status: 'working', lastText: '**Готово**' })

  await say(id, 'Ещё', 'yelt')
  engine.end({ status: 'error', error: 'сбой', usage: { outputTokens: 3 } })
  expect(raised()).toMatchObject({ reason: 'error', text: 'сбой' })
  expect(await manager.readText(id)).toBe(
    'Человек: Привет\nмир\nАгент (ok): [Выполняю ls — ошибка]\n**Готово**\n\nYeltoAgent: Ещё\nАгент (error): …',
  )
  await manager.dispose()
  expect(stored(id)).toMatchObject({ title: 'Привет', status: 'error', unread: true, lastUsage: { outputTokens: 5 } })
})

test('an answer is never told as that to the next message, to which the agent has said nothing', async () => {
  const { manager, deps, thread, say } = createTestManager()
  const chatId = await thread()
  const engine = await say(chatId)
  const told = () => [deps.attention.mock.lastCall?.[0].text, manager.answerOf(chatId)]
  engine.end({ text: 'Тесты прошли' })
  // What it does by itself belongs to the same message.
  engine.emit({ type: 'turn.start', turnId: engine.turnId, text: '', source: 'self' })
  engine.end()
  expect(told()).toEqual(['Тесты прошли', 'Тесты прошли'])
  await say(chatId, 'Выпускай')
  engine.end({ text: '' })
  expect(told()).toEqual(['', undefined])
  // In the lists the chat is known by it all the same, also after a stop or "/clear".
  expect(manager.get(chatId)?.lastText).toBe('Тесты прошли')
  await say(chatId, 'И что?')
  engine.emit({ type: 'text.final', turnId: engine.turnId, msgId: 'm', text: 'Смотрю' })
  engine.end({ text: '' })
  expect(told()).toEqual(['Смотрю', 'Смотрю'])
})

test('a timer that fails again and again calls the user once, until something else comes of it', async () => {
  const { deps, thread, say } = createTestManager()
  const engine = await say(await thread())
  engine.end()
  const calls = () => deps.attention.mock.calls.length
  const counts = [calls()]
  const tick = (end: Parameters<FakeEngine['end']>[0]) => {
    engine.emit({ type: 'turn.start', turnId: engine.turnId, text: '', source: 'self' })
    engine.end(end)
    counts.push(calls())
  }
  const limit = { status: 'error', error: 'Лимит исчерпан' } as const
  for (const end of [limit, limit, { status: 'error', error: 'Нет сети' } as const, {}, {}, limit]) tick(end)
  expect(counts).toEqual([1, 2, 2, 3, 4, 5, 6])
})

test('whoever tries again is called when it fails in the same way, also when a helper has a question open', async () => {
  const { manager, deps, thread, say } = createTestManager()
  const limit = { status: 'error', error: 'Лимит исчерпан' } as const
  const engine = await say(await thread())
  engine.end(limit)
  engine.ask('r')
  await say(engine.chatId, 'ещё раз')
  await manager.permission(engine.chatId, 'r', { behavior: 'allow' })
  deps.attention.mockClear()
  engine.end(limit)
  expect(deps.attention.mock.lastCall?.[0]).toMatchObject({ reason: 'error', text: 'Лимит исчерпан' })
})

test('who has answered one of several requests is called with the words of one that is open', async () => {
  const { manager, deps, thread, say } = createTestManager()
  const engine = await say(await thread())
  engine.ask('a', 'npm test')
  engine.ask('b', 'git push')
  await manager.permission(engine.chatId, 'b', { behavior: 'allow' })
  expect(deps.attention.mock.lastCall?.[0]).toMatchObject({ text: 'Выполнить команду: npm test' })
})

test('what a helper asks waits for the user also while the agent goes on by itself', async () => {
  const { manager, deps, thread, say } = createTestManager()
  const engine = await say(await thread())
  engine.end()
  engine.ask('r')
  deps.attentionDrop.mockClear()
  engine.emit({ type: 'turn.start', turnId: 'own', text: '', source: 'self' })
  expect([manager.get(engine.chatId)?.status, deps.attentionDrop.mock.calls]).toEqual(['needs_you', []])
})

test('the record follows a program that changes its mode by itself, until another takes its place', async () => {
  const { manager, say, thread } = createTestManager()
  const id = await thread({ permissionMode: 'plan' })
  const { config } = await say(id)
  config.onModeChange?.('default')
  expect(manager.get(id)?.permissionMode).toBe('default')
  await manager.endProgram(id, 'extension-disabled')
  config.onModeChange?.('bypassPermissions')
  expect(manager.get(id)?.permissionMode).toBe('default')
})

test('an answer to a request between turns leaves the chat at rest', async () => {
  const { manager, thread, say } = createTestManager()
  const id = await thread()
  const engine = await say(id)
  engine.end()
  engine.ask('r')
  await manager.permission(id, 'r', { behavior: 'allow' })
  expect(manager.get(id)?.status).toBe('idle')
})

test('a turn that a colleague has begun goes on when the user answers what his own message waits for', async () => {
  const { manager, thread, say } = createTestManager()
  const id = await thread()
  const answered = manager.waitForUser(id, 'Доверяете папке?')
  await say(id, 'Готово', 'agent')
  answered()
  expect(manager.get(id)).toMatchObject({ status: 'working' })
  expect(manager.get(id)).not.toHaveProperty('question')
})

/** A chat whose process ended after `work` in its turn, and the manager of the next process. */
async function afterCrash(work: (engine: FakeEngine) => void = (engine) => engine.ask('r')) {
  const before = createTestManager()
  const id = await before.thread()
  const engine = await before.say(id)
  work(engine)
  engine.kill.mockImplementation(() => {})
  await before.manager.dispose()
  const next = createTestManager()
  await next.manager.init()
  return { id, turnId: engine.turnId, ...next }
}

test('a turn that a crash cut off is closed once, however many windows ask', async () => {
  const { manager, id, turnId, events } = await afterCrash()
  const [first, second] = await Promise.all([manager.load(id), manager.load(id)])
  expect(events).toMatchObject([{ type: 'turn.end', turnId, status: 'stopped', error: 'Прервано перезапуском' }])
  expect(first).toMatchObject({ meta: { status: 'stopped', unread: true }, live: false })
  expect(second.events).toEqual(first.events)
})

test('it is also closed when the chat goes on unseen, and a running turn never is', async () => {
  const { manager, id, say } = await afterCrash((engine) => {
    for (let step = 0; step < 150; step++) {
      engine.emit({ type: 'text.final', turnId: engine.turnId, msgId: 'm', text: 'а' })
    }
  })
  expect((await say(id, 'Продолжай', 'agent')).config.sessionId).toBe(`s-${id}`)
  const { events, live } = await manager.load(id)
  expect(live).toBe(true)
  expect(reduceChatEvents(id, events)).toMatchObject({
    status: 'working',
    turns: [{ status: 'stopped' }, { status: 'working' }],
  })
})

test.each<[string, (engine: FakeEngine) => void]>([
  ['a request', (engine) => engine.ask('r')],
  ['a doubt', (engine) => engine.emit({ type: 'status', status: 'needs_you', detail: 'Поток прерван' })],
])('%s that came after the turn does not hold the chat for ever', async (_, come) => {
  const { manager, id } = await afterCrash((engine) => {
    engine.end()
    come(engine)
  })
  const { events } = await manager.load(id)
  expect(reduceChatEvents(id, events)).toMatchObject({ status: 'idle', pending: [], turns: [{ status: 'ok' }] })
})

test("the session's id does not wait for the next save", async () => {
  const write = vi.fn(profileChatStorage.write)
  const { thread, say } = createTestManager({ storage: { ...profileChatStorage, write } })
  const id = await thread()
  await say(id)
  await vi.advanceTimersByTimeAsync(1)
  expect(write.mock.lastCall?.[0].nativeSessionId).toBe(`s-${id}`)
})

test('what a program writes into its folder while it is being ended is saved too', async () => {
  const { manager, thread, say, events } = createTestManager()
  const id = await thread()
  const engine = await say(id)
  const exit = gate()
  engine.waitForExit.mockReturnValue(exit.opened)
  await manager.load(id)
  events.length = 0
  const removed = manager.remove(id)
  await vi.advanceTimersByTimeAsync(4000)
  writeFileSync(join(engine.config.cwd, 'итог.md'), '')
  exit.open()
  expect([await removed, await manager.remove(id)]).toEqual([true, false])
  expect(events).toEqual([])
  expect(existsSync(engine.config.cwd)).toBe(false)
  const [saved = ''] = readdirSync(join(data, 'trash'))
  expect(readdirSync(join(data, 'trash', saved, 'files'))).toEqual(['итог.md'])
})

test('a task hears how its turn ended when its chat is deleted, also from a program that tells it after the stop', async () => {
  const onTurnEnd = vi.fn()
  const { manager, thread, say } = createTestManager({ onTurnEnd })
  const engine = await say(await thread({ gitBranch: 'yelto/task-1' }))
  vi.spyOn(engine, 'stop').mockResolvedValue()
  await manager.remove(engine.chatId)
  expect(onTurnEnd).toHaveBeenCalledOnce()
})

test('whoever waits for the end of a turn hears of it when the chat is deleted', async () => {
  const onTurnEnd = vi.fn()
  const { manager, thread, say } = createTestManager({ onTurnEnd })
  const [resting, atWork] = [await thread(), await thread({ routineRunId: 'run' })]
  await say(atWork)
  await Promise.all([resting, atWork].map((id) => manager.remove(id)))
  const chat = expect.objectContaining({ id: atWork, routineRunId: 'run' })
  expect(onTurnEnd.mock.calls).toEqual([[chat, expect.objectContaining({ status: 'stopped' })]])
})

test('a chat that is still being removed at the end is not back at the next start', async () => {
  const { manager, thread, say } = createTestManager()
  const engine = await say(await thread())
  const exit = gate()
  engine.waitForExit.mockReturnValue(exit.opened)
  const removed = manager.remove(engine.chatId)
  engine.kill.mockImplementation(exit.open)
  const disposed = manager.dispose(300)
  await vi.advanceTimersByTimeAsync(300)
  await disposed
  expect(await profileChatStorage.scan()).toEqual([])
  await removed
})

test('at the end programs get their time, then no more, and their last events are kept', async () => {
  const { manager, thread, say } = createTestManager()
  const [polite, deaf] = [await say(await thread()), await say(await thread())]
  deaf.waitForExit.mockReturnValue(gate().opened)
  const disposed = manager.dispose(300)
  await vi.advanceTimersByTimeAsync(600)
  await disposed
  expect([polite, deaf].map(({ kill }) => kill.mock.calls.flat())).toEqual([['shutdown'], ['shutdown', 'stop']])
  expect(stored(polite.chatId).status).toBe('stopped')
  expect(await manager.send({ chatId: polite.chatId, text: 'ещё' })).toMatchObject({ ok: false })
})

test.each([
  ['timers', { goesOnLater: true }],
  ['server', { backgroundWork: async () => ['vite'] }],
  ['helper', { awaitsHelpers: true }],
])('whoever comes back to a chat reads that its %s ended with the application', async (name, work) => {
  const { manager, thread, say } = createTestManager()
  const [loop, resting] = [await say(await thread()), await say(await thread())]
  for (const engine of [loop, resting]) engine.end()
  for (const { chatId } of [loop, resting]) await manager.update(chatId, { unread: false })
  Object.assign(loop, work)
  if (name === 'helper') loop.ask('of the helper')
  expect((await manager.leavingWork()).map(({ id }) => id)).toEqual([loop.chatId])
  await manager.dispose()
  const next = createTestManager()
  await next.manager.init()
  const read = async ({ chatId }: FakeEngine) => {
    const { meta, events } = await next.manager.load(chatId)
    return [meta.unread, reduceChatEvents(chatId, events).lastError]
  }
  expect(await read(loop)).toEqual([true, expect.stringContaining('таймеры')])
  expect(await read(resting)).toEqual([undefined, undefined])
  // The agent must know it too: he may only tell it to go on.
  const recalls = [await next.say(loop.chatId), await next.say(resting.chatId)].map(({ turns }) => turns[0]?.recall)
  expect(recalls).toEqual([expect.stringContaining('таймеры'), undefined])
})

test('a message of the last moment starts no program', async () => {
  const { manager, thread, deps } = createTestManager()
  const sent = manager.send({ chatId: await thread(), text: 'привет' })
  await manager.dispose()
  expect(await sent).toMatchObject({ ok: false })
  expect(deps.createEngine).not.toHaveBeenCalled()
})
