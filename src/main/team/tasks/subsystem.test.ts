import { readFileSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { yeltoPath } from '#main/base/platform'
import { createEvents } from '#shared/base'
import type { ChatMeta } from '#shared/programs/chats'
import type { TaskRecord } from '#shared/team/tasks'
import { createTasks, type TasksDeps } from './subsystem.ts'
import { taskChat } from './task-chat.ts'
import { taskInput, taskProject } from './testing.ts'

test('the end of the application waits until it is written down what its last turns have cost', async () => {
  const project = taskProject()
  vi.stubEnv('YELTO_DATA_DIR', project.home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const turn = { chatId: 'chat', turnId: 'turn' }
  const events = createEvents<{ turnEnded: [chat: object, end: object] }>('threads')
  const chats = {
    create: async () => ({ id: turn.chatId }),
    send: async () => ({ ok: true, turnId: turn.turnId }),
    get: () => ({}),
    hasPlaceFor: () => true,
  }
  const threads = {
    on: events.on,
    chats: async () => chats,
    async end() {
      events.emit('turnEnded', {}, { type: 'turn.end', ...turn, ts: 1, status: 'stopped', usage: { costUsd: 0.5 } })
    },
  }
  const deps = {
    threads,
    trees: {},
    network: { lacksVpn: () => false, choicesForTasks: () => 0 },
    backgroundTasks: () => [],
  }
  const { service, quit } = createTasks(deps as unknown as TasksDeps)
  const { id } = await service().create(taskInput(project.root))
  await service().start(id)
  // The limit is for a user who waits: a busy disk may take longer.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  for (const { run } of [...quit.kills, ...quit.saves]) await run()
  const journal = JSON.parse(readFileSync(yeltoPath('development-tasks', `${id}.json`), 'utf8'))
  expect(journal.usage).toMatchObject({ costUsd: 0.5 })
})

test('a task gets no turn while the VPN that the user demands is away, also when its program still runs', async () => {
  const project = taskProject()
  vi.stubEnv('YELTO_DATA_DIR', project.home)
  onTestFinished(() => void vi.unstubAllEnvs())
  const send = vi.fn(async () => ({ ok: true, turnId: 'turn' }))
  const chats = { create: async () => ({ id: 'chat' }), send, get: () => ({}), hasPlaceFor: () => true }
  const threads = { on: () => {}, chats: async () => chats }
  const deps = {
    threads,
    trees: {},
    network: { lacksVpn: () => true, choicesForTasks: () => 0 },
    backgroundTasks: () => [],
  }
  const { service } = createTasks(deps as unknown as TasksDeps)
  const { id } = await service().create(taskInput(project.root))
  expect(await service().start(id)).toMatchObject({ status: 'paused', error: expect.stringContaining('нужен VPN') })
  expect(send).not.toHaveBeenCalled()
})

test.each<[string, Partial<TaskRecord>, Partial<ChatMeta>[], string]>([
  ['what was chosen with the task', { permissionMode: 'acceptEdits' }, [], 'acceptEdits'],
  ['nothing without a choice', {}, [], 'default'],
  ['only read in an analysis', { mode: 'plan', permissionMode: 'acceptEdits' }, [], 'plan'],
  ['what was chosen last in a chat', {}, [{}, { permissionMode: 'auto' }], 'auto'],
  ['no more than was left to it', { permissionMode: 'bypassPermissions' }, [{ permissionMode: 'default' }], 'default'],
  [
    'as much as before an analysis',
    { permissionMode: 'bypassPermissions' },
    [{ permissionMode: 'acceptEdits' }, { permissionMode: 'plan', readOnly: true }],
    'acceptEdits',
  ],
  [
    'as much as before it was planning',
    { permissionMode: 'bypassPermissions' },
    [{ permissionMode: 'plan', modeBeforePlan: 'acceptEdits' }],
    'acceptEdits',
  ],
])('the agent of a task may do unasked %s', (_, part, earlier, rights) => {
  const task = { mode: 'agent', previousChats: earlier.map((_, at) => `${at}`), ...part } as TaskRecord
  const chats = { get: (id: string) => earlier[Number(id)] as ChatMeta }
  expect(taskChat(task, chats).permissionMode).toBe(rights)
})
