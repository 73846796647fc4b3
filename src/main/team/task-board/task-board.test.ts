import { randomUUID } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { createTasks } from '#main/team/tasks'
import { taskInput, taskProject } from '#main/team/tasks/testing'
import type { TaskRecord } from '#shared/team/tasks'
import type { BackgroundLists, BackgroundTasks } from './background.ts'
import { createTaskBoard, type TaskBoardDeps } from './subsystem.ts'

function startBoard(lists: Partial<BackgroundLists> = {}, unreachable?: Error, answers?: Promise<void>) {
  const project = taskProject()
  const asked: unknown[][] = []
  const noted =
    (name: string, answer?: unknown) =>
    async (...args: unknown[]) => {
      asked.push([name, ...args])
      return answer as never
    }
  const background: BackgroundTasks = {
    on: () => {},
    known: () => [],
    teams: () => [],
    executorKnown: () => lists.tasks !== undefined,
    list: unreachable
      ? () => Promise.reject(unreachable)
      : async () => {
          await answers
          return { tasks: [], teams: [], recovery: [], ...lists }
        },
    grantTaskRuntime: noted('grant'),
    command: noted('command'),
    runtimeTaskCommand: noted('runtimeTaskCommand', lists.tasks?.[0]),
    read: noted('read', lists.tasks?.[0]),
  }
  const broadcast = vi.fn()
  const chats = { create: async () => ({ id: 'chat' }), remove: async () => true, endWork: async () => {} }
  const threads = { chats: async () => chats as never, end: async () => {}, on: () => () => {} }
  const tasks = createTasks({
    threads,
    trees: {} as never,
    network: { lacksVpn: () => false, choicesForTasks: () => 0 },
    backgroundTasks: () => [],
  })
  const trusts = vi.fn<TaskBoardDeps['shell']['trusts']>(async () => true)
  const shell = { broadcast, trusts, tellAtWork: vi.fn(), tellUnwritten: vi.fn() }
  const { requests, send } = createTaskBoard({ shell, tasks, background })
  const trustAsked = () => trusts.mock.calls.map(([folder, engine]) => [folder, engine])
  return { project, asked, broadcast, trusts, trustAsked, requests, send }
}

test('a task of this process is handled here, and pages hear of its last state only', async () => {
  const { project, asked, broadcast, requests } = startBoard()
  const input = taskInput(project.root)
  await requests['tasks:create']({ ...input })
  await requests['tasks:stop'](input.id)
  expect((await requests['tasks:list']()).map(({ status }) => status)).toEqual(['paused'])
  await vi.waitFor(() => {
    expect(broadcast).toHaveBeenLastCalledWith('tasks:changed', [expect.objectContaining({ status: 'paused' })])
  })
  expect(asked).toEqual([]) // nothing starts the executor in vain
})

test('a task of this process is shown also when the executor cannot be reached, and that is told', async () => {
  const { project, broadcast, requests } = startBoard({ tasks: [] }, new Error('Отдельный исполнитель не запустился'))
  const { id } = await requests['tasks:create']({ ...taskInput(project.root) })
  await vi.waitFor(() => expect(broadcast).toHaveBeenCalled())
  broadcast.mockClear()
  for (const list of ['tasks:list', 'teams:list'] as const) {
    await expect(requests[list]()).rejects.toThrow('не запустился')
  }
  await vi.waitFor(() => {
    expect(broadcast).toHaveBeenCalledWith('teams:changed', [])
    expect(broadcast).toHaveBeenCalledWith('tasks:changed', [expect.objectContaining({ id })])
  })
})

test('a list that has waited for the executor shows no task that has been removed meanwhile', async () => {
  let answer = () => {}
  const answers = new Promise<void>((resolve) => {
    answer = resolve
  })
  const { project, broadcast, requests } = startBoard({ tasks: [] }, undefined, answers)
  const { id } = await requests['tasks:create']({ ...taskInput(project.root) })
  const list = requests['tasks:list']()
  await requests['tasks:remove'](id, true)
  await vi.waitFor(() => expect(broadcast).toHaveBeenCalledWith('tasks:gone', [id]), 30_000)
  answer()
  expect(await list).toEqual([])
})

test('every other task belongs to the executor', async () => {
  const { project, asked, requests } = startBoard({ tasks: [{ id: 'far' } as TaskRecord] })
  const input = taskInput(project.root, { execution: 'background' })
  await requests['tasks:create']({ ...input })
  await requests['tasks:merge'](input.id)
  const team = randomUUID()
  await requests['teams:stop'](team)
  expect(asked).toEqual([
    ['grant', input, ['claude']],
    ['command', 'task.create', input.id, { value: input }],
    ['runtimeTaskCommand', 'task.merge', input.id],
    ['runtimeTaskCommand', 'team.stop', team],
  ])
  expect(await requests['tasks:list']()).toEqual([{ id: 'far' }])
})

test("what the user writes in a task's chat reaches the executor under the name that the page has for it", async () => {
  const far = { id: 'far', chatId: 'rt-1', status: 'queued', mode: 'agent' } as TaskRecord
  const { asked, send } = startBoard({ tasks: [far] })
  expect(await send({ chatId: 'rt-1', text: 'Короче', messageId: 'm' })).toMatchObject({ ok: true })
  expect(asked).toContainEqual(['runtimeTaskCommand', 'task.start', 'far', undefined, ['Короче', 'm']])
})

test('whether the project is trusted is asked when a task or a team is made, not when its agents start', async () => {
  const { project, asked, trusts, trustAsked, requests } = startBoard()
  trusts.mockImplementation(async () => {
    expect(asked).toEqual([])
    return false
  })
  const execution = 'background' as const
  await requests['tasks:create']({ ...taskInput(project.root, { execution }) })
  expect(trustAsked()).toEqual([[project.root, 'claude']])

  asked.length = 0
  trusts.mockClear()
  const role = (id: string, engine: 'claude' | 'codex') => ({
    id,
    title: id,
    instruction: id,
    engine,
    dependsOn: [],
    readOnly: false,
  })
  const roles = [role('a', 'codex'), role('b', 'claude')]
  await requests['teams:create']({
    task: taskInput(project.root, { execution }),
    mode: 'fusion',
    roles,
    confirmed: true,
  })
  expect(trustAsked()).toEqual([
    [project.root, 'claude'],
    [project.root, 'codex'],
  ])
})

test('no task begins while the user has left open whether he trusts its project', async () => {
  const { project, trusts, requests, broadcast } = startBoard()
  const told = () => broadcast.mock.calls.filter(([channel]) => channel === 'tasks:question').map(([, text]) => text)
  project.write({ '.nvmrc': '20' })
  trusts.mockImplementation(async (_root, _engine, { asked, more } = {}) => {
    expect(await more?.()).toContain('.nvmrc')
    asked?.('Доверяете?')
    expect(told()).toEqual(['Доверяете?'])
    return undefined
  })
  await expect(requests['tasks:create']({ ...taskInput(project.root) })).rejects.toThrow('Сначала ответьте')
  expect(told()).toEqual(['Доверяете?', ''])
  expect(await requests['tasks:list']()).toEqual([])
})

test('no copy is cleaned up while the executor may be using it', async () => {
  const running = { status: 'done', preview: { state: 'running' } } as TaskRecord
  const { project, requests } = startBoard({ tasks: [running] })
  const cleanup = requests['tasks:cleanupCandidate']({ root: project.root, path: 'x', digest: '', confirmed: true })
  await expect(cleanup).rejects.toThrow('Остановите фоновые задачи и preview перед очисткой')
})
