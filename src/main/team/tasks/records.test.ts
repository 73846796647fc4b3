import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { folderAt } from '#main/base/git/testing'
import type { TaskRecord } from '#shared/team/tasks'
import { silenceDisk } from '../../../../tests/silent-disk.ts'
import { prepareMergeCandidate } from './candidates.ts'
import type { CopyPackages } from './packages.ts'
import { TaskRecords } from './records.ts'
import { CopyRoom } from './room.ts'
import { taskInput, taskProject, taskService } from './testing.ts'

vi.mock('node:fs', { spy: true })
vi.mock('node:fs/promises', { spy: true })

/** A stored task, changed by `change` as a process that was killed might have left it. */
async function leftBehind(
  change: (task: TaskRecord, project: ReturnType<typeof taskProject>) => Promise<object> | object,
) {
  const project = taskProject()
  const { service } = taskService(project, () => undefined)
  const { id } = await service.create(taskInput(project.root))
  const path = (ending = '') => join(project.home, '.tasks', `${id}.json${ending}`)
  const read = (): TaskRecord => JSON.parse(readFileSync(path(), 'utf8'))
  const task = read()
  writeFileSync(path(), JSON.stringify({ ...task, ...(await change(task, project)) }))
  const restart = async () => {
    const { service } = taskService(project, () => undefined)
    await service.init()
    return service
  }
  return { project, id, path, read, restart }
}

const candidateOf = ({ workspace }: TaskRecord) => {
  if (!workspace) throw new Error('no copy')
  folderAt(workspace.worktree).commit({ 'work.txt': '' })
  return prepareMergeCandidate(workspace)
}

test.each([
  ['preparing', {}],
  ['running', {}],
  ['checking', {}],
  ['archiving', {}],
  ['queued', { waits: true }],
])('a task that was %s and would have gone on waits for the user after a restart', async (status, more) => {
  const { restart } = await leftBehind(() => ({ status, runId: 'run', preview: { state: 'running' }, ...more }))
  const [task] = (await restart()).list()
  expect(task).toMatchObject({ status: 'paused', preview: { state: 'stopped' } })
  expect(task?.runId).toBeUndefined()
  expect(task?.events.slice(-2)).toMatchObject([
    { type: status, message: 'Предпросмотр был прерван. Проверьте порт перед новым запуском.' },
    { type: 'paused', runId: 'run', message: expect.stringContaining('автоматического повтора не было') },
  ])
})

test('a task that was cut off stays so when its preview ends', async () => {
  const { restart } = await leftBehind(() => ({ status: 'paused', cutOff: true, preview: { state: 'running' } }))
  expect((await restart()).list()[0]).toMatchObject({ cutOff: true, preview: { state: 'stopped' } })
})

test('a task whose result was accepted stays so when its archiving is broken off', async () => {
  const { restart } = await leftBehind(() => ({ status: 'archiving', mergedCommit: 'c' }))
  expect((await restart()).list()[0]).toMatchObject({ status: 'done' })
})

test.each([
  [true, 'done'],
  [false, 'paused'],
])('a merge that was under way: it has reached the project: %s', async (reached, status) => {
  const { restart, project } = await leftBehind(async (task, { git }) => {
    const candidate = await candidateOf(task)
    if (reached) git('merge', '-q', '--ff-only', candidate.commit)
    return { status: 'merging', candidate }
  })
  const merged = project.head()
  project.commit({ 'later.txt': '' }) // the user has gone on
  const service = await restart()
  expect(service.list()[0]).toMatchObject({ status, ...(reached && { mergedCommit: merged }) })
})

test('the candidate of a merged task goes, also when the application died before it was removed', async () => {
  const { restart, project } = await leftBehind(async (task) => ({
    status: 'done',
    candidate: await candidateOf(task),
  }))
  await restart()
  await vi.waitFor(() => expect(readdirSync(`${project.root}-worktrees`)).toEqual([expect.stringMatching(/^t-/)]))
})

test('a merged task of a project whose disk keeps silent stops neither a start nor the check of another one', async () => {
  const root = '/nas/shop'
  const { project } = await leftBehind(({ workspace }) => ({
    status: 'done',
    updatedAt: 0,
    root,
    workspace: { ...workspace, root, worktree: '/nas/shop-worktrees/t-1' },
    candidate: { worktree: '/nas/shop-worktrees/check-0123456789ab', commit: 'c' },
  }))
  await silenceDisk('/nas')
  const directory = join(project.home, '.tasks')
  const records = new TaskRecords({ directory, changed() {}, gone() {}, endWork: async () => {} })
  await records.init()
  const saved = vi.fn()
  void new CopyRoom(records, {} as CopyPackages).save('other').then(saved)
  await vi.advanceTimersByTimeAsync(15_000)
  await vi.waitFor(() =>
    expect([saved.mock.calls.length, readdirSync(directory)]).toEqual([1, expect.arrayContaining(['index.jsonl'])]),
  )
  expect(vi.mocked(existsSync).mock.calls.filter(([path]) => String(path).startsWith('/nas'))).toEqual([])
})

test('a copy that was made right before the application died belongs to its task', async () => {
  const cutOff = { status: 'preparing', workspace: undefined, chatId: undefined }
  const { restart, read, project } = await leftBehind(() => cutOff)
  // It is for the branch for which it was given, whatever the user has chosen since.
  project.git('switch', '-q', '-c', 'other')
  const service = await restart()
  const workspace = { branch: `yelto/task-${read().id}`, targetBranch: 'main' }
  expect(read()).toMatchObject({ status: 'paused', workspace })
  expect(await service.start(read().id)).toMatchObject({ status: 'running', workspace })
})

test('a task that has rested over a restart is whole again once something is done with it', async () => {
  const result = 'Готово. '.repeat(100)
  const { restart, read, id, project } = await leftBehind(() => ({ result }))
  await restart()
  await vi.waitFor(() => expect(readdirSync(join(project.home, '.tasks'))).toContain('index.jsonl'))
  const service = await restart()
  expect(service.list()[0]).toMatchObject({ id, result: result.slice(0, 200), events: [{ seq: 3 }] })
  await service.archive(id)
  await vi.waitFor(() => expect(read().status).toBe('archived'))
  expect(read()).toMatchObject({ result, events: Array.from({ length: 5 }, (_, index) => ({ seq: index + 1 })) })
  const [archived] = (await restart()).list()
  expect(archived).toMatchObject({ status: 'archived', result })
})

test('a damaged journal is restored from its backup, and kept', async () => {
  const { restart, path, project, id } = await leftBehind(() => ({ events: [{ seq: 2, message: 'дыра' }] }))
  const damaged = readFileSync(path(), 'utf8')
  const service = await restart()
  expect(service.list()[0]).toMatchObject({ status: 'paused' })
  const [issue] = service.recoveryIssues()
  expect(issue).toMatchObject({ recovered: true, message: service.list()[0]?.events.at(-1)?.message })
  expect(readFileSync(issue?.preserved ?? '', 'utf8')).toBe(damaged)
  expect(readdirSync(join(project.home, '.tasks')).filter((name) => name.startsWith(id))).toHaveLength(3)
})

test('a journal that is beyond repair stays as it is, and its id is taken', async () => {
  const { restart, path, id, project } = await leftBehind(() => ({}))
  writeFileSync(path(), '{')
  writeFileSync(path('.bak'), '')
  const service = await restart()
  expect([service.list(), service.recoveryIssues()]).toEqual([[], [expect.objectContaining({ recovered: false })]])
  await expect(service.create(taskInput(project.root, { id }))).rejects.toThrow('уже использован')
  expect(readFileSync(path(), 'utf8')).toBe('{')
})

test('changes wait for those of the same repository, from whichever of its folders, and for no others', async () => {
  const [project, other] = [taskProject({ 'sub/a.txt': '' }), taskProject()]
  const records = new TaskRecords({ directory: project.home, changed() {}, gone() {}, endWork: async () => {} })
  const order: string[] = []
  let end: (() => void) | undefined
  const merge = records.serialIn(project.root, async () => {
    await new Promise<void>((resolve) => {
      end = resolve
    })
    order.push('merge')
  })
  await vi.waitFor(() => expect(end).toBeDefined())
  const next = records.serialIn(project.path('sub'), () => order.push('subfolder'))
  await records.serialIn(other.root, () => order.push('other'))
  end?.()
  await Promise.all([merge, next])
  expect(order).toEqual(['other', 'merge', 'subfolder'])
})
