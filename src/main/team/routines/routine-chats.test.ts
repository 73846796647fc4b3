import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { AgentContext } from '#main/programs/chats'
import { createDataFolder, createTestManager } from '#main/programs/chats/testing'
import type { Teammates } from '#main/team/teammates'
import { platform } from '#shared/platform'
import { INTERRUPTED } from '#shared/programs/chats'
import type { Routine } from '#shared/team/teammates'
import { isRunActive, openRoutineChat, outcomeOf } from './routine-chats.ts'

const agent = { id: 'ann', name: 'Аня', canRunRoutines: true }
const routine = { agentId: 'ann', name: 'Утро', instruction: 'Прогони тесты', runs: [{ id: 'kept' }] } as Routine

function start() {
  const home = `${createDataFolder()}/home`
  const card = { name: 'Аня', brief: '', home, places: [], writeSkills: false, access: 'full', canMessageAgents: false }
  const agentContext = async () => ({ agent: card, memory: [], skills: [] }) as AgentContext
  const { manager, engines, settings, say, deps } = createTestManager({ agentContext })
  const agents = { init: async () => {}, get: (id: string) => (id === 'ann' ? agent : undefined) }
  const place = { chats: async () => manager, agents: agents as unknown as Teammates['registry'], routines: [routine] }
  const create = (routineRunId?: string) => manager.create({ kind: 'agent', agentId: 'ann', routineRunId })
  const open = (given: Partial<Routine> = {}, knownFailure?: string) =>
    openRoutineChat({ ...routine, ...given }, 'run-1', place, knownFailure)
  /** What the newest agent has to know from its start. */
  const told = () => readFileSync(engines.at(-1)!.config.systemPromptFile!, 'utf8')
  return { manager, engines, settings, say, deps, create, open, told }
}

test('a run is a new chat with the instruction, and takes the place of chats that no routine remembers', async () => {
  const { manager, engines, create, open } = start()
  const [own, kept, , pinned] = [await create(), await create('kept'), await create('old'), await create('old')]
  await manager.update(pinned.id, { pinned: true })
  const { chatId } = await open()
  const left = manager.list().map(({ id }) => id)
  expect(left.sort()).toEqual([own.id, kept.id, pinned.id, chatId].sort())
  expect(manager.get(chatId)).toMatchObject({ title: 'Утро', routineRunId: 'run-1' })
  expect(engines[0]?.turns).toMatchObject([{ text: 'Прогони тесты' }])

  const run = { id: 'run-1', startedAt: Date.now(), status: 'running' } as const
  expect(isRunActive({ ...run, chatId }, manager)).toBe(true)
  engines[0]?.end()
  expect(isRunActive({ ...run, chatId }, manager)).toBe(false)
  expect(isRunActive(run, manager)).toBe(true)
  expect(isRunActive({ ...run, startedAt: Date.now() - 10 * 60_000 }, manager)).toBe(false)
})

/** The time goes on only by what the function that it answers is told. */
function holdClock() {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  return (ms: number) => vi.setSystemTime(Date.now() + ms)
}

test('a report stays until the user has read it, and for a week from then', async () => {
  const pass = holdClock()
  const { manager, create, open } = start()
  const reports = [await create('old'), await create('old')] as const
  for (const { id } of reports) await manager.update(id, { unread: true })
  await manager.update(reports[1].id, { unread: false })
  const areLeft = () => reports.map(({ id }) => manager.get(id) !== undefined)
  await open()
  expect(areLeft()).toEqual([true, true])
  pass(8 * 24 * 60 * 60_000)
  await open()
  expect(areLeft()).toEqual([true, false])
})

test('a chat that cannot be read now may be the user’s, and stays', async () => {
  const { manager, create, open } = start()
  const { id } = await create('old')
  await manager.send({ chatId: id, text: 'А почему?' })
  await manager.endProgram(id, 'idle')
  const journal = join(process.env.YELTO_DATA_DIR!, 'agents', 'ann', 'chats', id, 'events.jsonl')
  await vi.waitUntil(() => existsSync(journal))
  renameSync(journal, `${journal}.held`)
  mkdirSync(journal)
  await open()
  expect(manager.get(id)).toBeDefined()
})

test('a run that the user has gone on to talk about stays, however many have come since', async () => {
  const { manager, engines, create, open } = start()
  for (const source of ['human', 'yelt'] as const) {
    const { id } = await create('old')
    await manager.send({ chatId: id, text: 'А почему?' }, source)
    engines.at(-1)?.end()
    await manager.endProgram(id, 'idle')
    await open()
    expect(manager.get(id)).toBeDefined()
  }

  // His words may lie before the end that is read.
  const long = await create('old')
  vi.spyOn(manager, 'load').mockImplementation(async () => ({
    ...long,
    meta: long,
    events: [],
    truncated: true,
    live: false,
  }))
  await open()
  expect(manager.get(long.id)).toBeDefined()
})

test('what a run has left running goes on, and the next run’s agent is told of it', async () => {
  const { manager, say, create, open, told } = start()
  const [last, forgotten, discussed] = [await create('kept'), await create('old'), await create('kept')]
  await say(discussed.id)
  const leaveBot = ({ id }: { id: string }) => {
    // As `setsid nohup` does it: no child of the agent's program any more.
    const env = { ...process.env, YELTO_CHAT_ID: id }
    const bot = spawn('sleep', ['600'], { env, detached: true, stdio: 'ignore' })
    onTestFinished(() => void bot.kill('SIGKILL'))
    return bot
  }
  const bots = [last, forgotten, discussed].map(leaveBot)
  const toldAfter = async (...chats: { id: string }[]) => {
    const runs = chats.map(({ id }) => ({ id: `of-${id}`, chatId: id, startedAt: 0, status: 'done' }) as const)
    // No other words may stand beside a command.
    await open({ instruction: '/check', runs })
    return told()
  }
  const since = await create('kept')
  expect(await toldAfter(since, last)).toContain(`оставили работать: sleep (PID ${bots[0]!.pid}). `)
  expect(await toldAfter(since)).not.toContain('left-running')
  // The user's own program goes on.
  expect(await toldAfter(discussed)).not.toContain('left-running')
  expect(manager.isLive(discussed.id)).toBe(true)
  await manager.endProgram(discussed.id, 'idle')
  expect(await toldAfter(discussed)).toContain(`остались работать: sleep (PID ${bots[2]!.pid}). Они могут быть нужны`)
  expect(manager.get(forgotten.id)).toBeUndefined()
  expect(bots.map(({ exitCode, signalCode }) => exitCode ?? signalCode)).toEqual([null, null, null])
})

test('the next run ends the program of the last one, but not while a training would end with it', async () => {
  const { manager, engines, create, open, told } = start()
  const { id } = await create('kept')
  await manager.send({ chatId: id, text: 'Обучи модель' }, 'routine')
  const engine = engines[0]!
  engine.end()
  Object.assign(engine, { backgroundWork: async () => ['vite'] })
  const system = platform as Required<typeof platform>
  const training = { pid: 7, ppid: 1, group: 7, terminal: '', foreground: -1, stopped: false, name: 'python3' }
  const computingIn = vi.spyOn(system, 'computingIn').mockResolvedValue([{ ...training, computedMs: 1 }])
  const hasEnvironment = vi.spyOn(system, 'hasEnvironment').mockResolvedValue(true)
  // The agent's own program has the chat's mark too.
  const markedPrograms = vi.spyOn(system, 'markedPrograms')
  markedPrograms.mockImplementation(async (marks) => (marks.length > 0 ? [{ ...training, pid: 6, name: 'codex' }] : []))
  onTestFinished(() => {
    computingIn.mockRestore()
    hasEnvironment.mockRestore()
    markedPrograms.mockRestore()
  })
  const runs: Routine['runs'] = [{ id: 'kept', chatId: id, startedAt: 0, status: 'done' }]
  await open({ runs })
  expect(engine.alive).toBe(true)
  expect(told()).toContain('оставили работать: python3 (PID 7). ')
  computingIn.mockResolvedValue([])
  await open({ runs })
  expect(engine.alive).toBe(false)
})

test('an agent with many routines has room for each run, which first a report takes that no routine remembers', async () => {
  const pass = holdClock()
  const { manager, create, open } = start()
  const [pinned, oldest] = [await create('kept'), await create('kept')]
  pass(1)
  await manager.update(pinned.id, { pinned: true })
  for (let count = 3; count < 200; count++) await create('kept')
  const forgotten = await create('old')
  await manager.update(forgotten.id, { unread: true })
  const leftAfterRun = async () => {
    const { chatId } = await open()
    expect(manager.list()).toHaveLength(200)
    return [chatId, pinned.id, oldest.id, forgotten.id].map((id) => manager.get(id) !== undefined)
  }
  expect(await leftAfterRun()).toEqual([true, true, true, false])
  expect(await leftAfterRun()).toEqual([true, true, false, false])
})

test.each([
  [{ status: 'error', error: 'Лимит исчерпан' } as const, []],
  [{ status: 'error', error: 'Нет сети' } as const, ['error']],
  [{ status: 'ok' } as const, ['done']],
])('after a run that the limit has stopped, one that ends with %o calls the user: %o', async (end, called) => {
  const { engines, deps, open } = start()
  await open({}, 'Лимит исчерпан')
  engines[0]?.end(end)
  expect(deps.attention.mock.calls.map(([{ reason }]) => reason)).toEqual(called)
})

test('a run that cannot start says why, and leaves no empty chat', async () => {
  const { manager, settings, say, create, open } = start()
  await expect(open({ agentId: 'bob' })).rejects.toThrow('агент рутины удалён')
  agent.canRunRoutines = false
  await expect(open()).rejects.toThrow('агенту «Аня» рутины запрещены')
  agent.canRunRoutines = true
  settings.chatMaxConcurrent = 1
  const { id } = await create()
  await say(id)
  await expect(open()).rejects.toThrow('одновременно')
  expect(manager.list().map((chat) => chat.id)).toEqual([id])
})

test.each([
  [{ status: 'ok' }, ['done']],
  [{ status: 'stopped', error: 'Остановлено' }, ['stopped']],
  [{ status: 'stopped', error: INTERRUPTED }, ['error', INTERRUPTED]],
  [{ status: 'error', error: 'нет сети' }, ['error', 'нет сети']],
  [{ status: 'max_turns', error: 'Достигнут предел ходов' }, ['error', 'Достигнут предел ходов']],
  [{ status: 'ok', unanswered: true }, ['error', expect.stringContaining('никто не ответил')]],
] as const)('of a turn that ended with %o the run tells %o', (end, outcome) => {
  expect(outcomeOf(end)).toEqual(outcome)
})
