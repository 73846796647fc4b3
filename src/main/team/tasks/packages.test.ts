import { readdirSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { foldersOfCommits } from '#main/base/git'
import { folderAt, type TestFolder } from '#main/base/git/testing'
import { taskPackages } from '#main/project/copies'
import { trees } from '#main/project/copies/testing'
import type { TaskRecord } from '#shared/team/tasks'
import { TeamService } from './teams/service.ts'
import { type AgentTurn, taskInput, taskProject, taskService } from './testing.ts'
import { inspectWorkspace } from './workspace/profile.ts'

// Without set-up commands of the project, its installed packages are those of the user's own folder.

const install = (folder: Pick<TestFolder, 'write'>, name: string) =>
  folder.write({ [`node_modules/${name}/index.js`]: '' })
const needing = (...names: string[]) => ({ 'index.js': names.map((name) => `require('${name}')`).join('\n') })
const quality = { commands: ['node index.js'], timeoutMs: 60_000, maxFixAttempts: 1 }

function projectWith(turn: AgentTurn, changed?: () => void, calls = trees) {
  const project = taskProject({ '.gitignore': 'node_modules\n', ...needing('one') })
  install(project, 'one')
  const agent = taskService(project, turn, { packages: taskPackages(calls), ...(changed && { changed }) })
  return { project, agent }
}

const isOver = ({ status, waits }: TaskRecord) => status === 'done' || (status === 'paused' && !waits)

test('a task begins with the packages that the user has installed since, and is checked with those of its end', async () => {
  const seen: boolean[] = []
  const { project, agent } = projectWith((copy) => {
    seen.push(copy.has('node_modules/two'))
    copy.commit({ 'own.js': '' })
    install(project, 'three')
    project.commit(needing('one', 'two', 'three'))
  })
  const { id } = await agent.service.create(taskInput(project.root, { quality }))
  await agent.reaches(id, 'queued')
  install(project, 'two')
  project.commit(needing('one', 'two'))
  await agent.service.start(id)
  const { status, error } = await agent.until(id, isOver)
  expect([status, error, seen]).toEqual(['done', undefined, [true]])
})

test('what a task has trained with DVC is there for its check, and for the user once it is merged', async () => {
  const model = '.dvc/cache/files/md5/model'
  const project = taskProject({ '.dvc/config': '', '.dvc/.gitignore': '/config.local\n/tmp\n/cache\n' })
  const agent = taskService(project, (copy) => {
    copy.write({ [model]: 'веса' })
    copy.commit({ 'dvc.lock': 'model' })
  })
  const commands = [`test -f ${model}`]
  const { id } = await agent.service.create(taskInput(project.root, { quality: { ...quality, commands } }))
  await agent.reaches(id, 'queued')
  await agent.service.start(id)
  const { status, error, workspace } = await agent.until(id, isOver)
  expect([status, error, project.read(model)]).toEqual(['done', undefined, 'веса'])
  expect(agent.prompts[0]).toContain('Кэш DVC (.dvc/cache) общий с пользователем')
  // In Codex's sandbox too.
  expect(await foldersOfCommits(workspace?.worktree ?? '')).toContain(project.path('.dvc/cache'))
})

test('what the user has installed for another branch is not brought to a task', async () => {
  const { project, agent } = projectWith((copy) => {
    copy.commit({ 'own.js': '' })
    project.git('checkout', '-q', '-b', 'other')
    rmSync(project.path('node_modules/one'), { recursive: true })
    install(project, 'two')
  })
  const { id } = await agent.service.create(taskInput(project.root, { quality, autoMerge: false }))
  await agent.reaches(id, 'queued')
  await agent.service.start(id)
  const { status, error } = await agent.until(id, (task) => task.status === 'ready' || isOver(task))
  expect([status, error]).toEqual(['ready', undefined])
})

test('what the agent has installed stays in its copy, which the user is told, and it adds what he has installed', async () => {
  const { project, agent } = projectWith((copy, prompt) => {
    if (prompt.includes("Cannot find module 'two'")) return install(copy, 'two')
    install(copy, 'own')
    copy.commit({ 'own.js': "require('own')" })
    install(project, 'two')
    project.commit(needing('./own', 'two'))
  })
  const { id } = await agent.service.create(taskInput(project.root, { quality }))
  await agent.reaches(id, 'queued')
  await agent.service.start(id)
  const { status, error, events } = await agent.until(id, isOver)
  expect([status, error, agent.prompts.length]).toEqual(['done', undefined, 2])
  expect(events.at(-1)?.message).toBe(
    'Результат принят. Push и deploy не выполнялись. Установите зависимости в папке проекта: там ещё нет пакетов из копии задачи (own).',
  )
})

test('a week after a task is over its packages are gone, and back when its preview starts', async () => {
  const { project, agent } = projectWith((copy, prompt) => copy.commit({ [/\w+\.js/.exec(prompt)![0]]: '' }))
  project.commit({ '.yelto/workspace.json': JSON.stringify({ version: 1, run: 'node index.js' }) })
  const accepted = async (instruction: string) => {
    const { digest } = await inspectWorkspace(project.root)
    const workspaceConsent = { digest, privateData: false }
    const { id } = await agent.service.create(taskInput(project.root, { instruction, quality, workspaceConsent }))
    await agent.reaches(id, 'queued')
    await agent.service.start(id)
    const { status, error, workspace } = await agent.until(id, isOver)
    expect([status, error]).toEqual(['done', undefined])
    return { id, copy: folderAt(workspace!.worktree) }
  }
  const { id, copy } = await accepted('a.js')
  onTestFinished(() => void vi.useRealTimers())
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 8 * 86_400_000 })
  const later = await accepted('b.js')
  await vi.waitFor(() => expect(copy.has('node_modules/one')).toBe(false), 20_000)
  expect(later.copy.has('node_modules/one')).toBe(true)
  await agent.service.runWorkspace(id)
  const { preview } = await agent.until(id, (task) => task.preview?.state === 'stopped')
  expect(preview?.result).toMatchObject({ ok: true })
})

/** As Poetry has it in the project, when it may not lie elsewhere. */
const ENVIRONMENT = {
  '.venv/.gitignore': '*',
  '.venv/pyvenv.cfg': '',
  '.venv/lib/python3/site-packages/pytest-8.0.0.dist-info/METADATA': '',
}
const HAS_ENVIRONMENT =
  'test "$POETRY_VIRTUALENVS_IN_PROJECT $PIPENV_VENV_IN_PROJECT" = "true 1" && test -e .venv/pyvenv.cfg'

test.each(['poetry.lock', 'Pipfile'])(
  'with a %s a check has what the agent has installed, and the user need not install it in his folder',
  async (name) => {
    const project = taskProject({ [name]: '' })
    const install = (copy: TestFolder) => {
      copy.write(ENVIRONMENT)
      copy.commit({ 'own.py': '' })
    }
    const agent = taskService(project, install, { packages: taskPackages(trees) })
    const { id } = await agent.service.create(
      taskInput(project.root, { quality: { ...quality, commands: [HAS_ENVIRONMENT], maxFixAttempts: 0 } }),
    )
    await agent.reaches(id, 'queued')
    await agent.service.start(id)
    const { error, events } = await agent.until(id, isOver)
    expect([error, events.at(-1)?.message]).toEqual([undefined, 'Результат принят. Push и deploy не выполнялись.'])
  },
)

test('a check has what the installation of a Python project has written among its sources, as its agent left that', async () => {
  const project = taskProject({ '.gitignore': '_version.py\n*.so\n', 'src/shop/__init__.py': '' })
  const core = 'src/shop/_core.cpython-314-x86_64-linux-gnu.so'
  project.write({ 'src/shop/_version.py': 'version = 2', [core]: 'of the user' })
  const build = (copy: TestFolder) => {
    copy.write({ [core]: `not ${copy.read(core)}` })
    copy.commit({ 'src/shop/core.c': '' })
  }
  const agent = taskService(project, build, { packages: taskPackages(trees) })
  const commands = [`grep 2 src/shop/_version.py && grep 'not of the user' ${core}`]
  const { id } = await agent.service.create(
    taskInput(project.root, { quality: { ...quality, commands, maxFixAttempts: 0 } }),
  )
  await agent.reaches(id, 'queued')
  await agent.service.start(id)
  const { status, error } = await agent.until(id, isOver)
  expect([status, error, project.read(core)]).toEqual(['done', undefined, 'of the user'])
})

test('a task that is stopped while packages are copied can go on or be removed at once', async () => {
  let copy = () => {}
  const held = new Promise<void>((resolve) => {
    copy = resolve
  })
  const bringTrees = vi.fn<typeof trees.bringTrees>(async (job) => {
    await held
    return trees.bringTrees(job)
  })
  const { project, agent } = projectWith(() => undefined, undefined, { ...trees, bringTrees })
  const { service } = agent
  const stays = await service.create(taskInput(project.root, { quality }))
  const goes = await service.create(taskInput(project.root, { quality }))
  await vi.waitFor(() => expect(bringTrees).toHaveBeenCalledTimes(2))
  for (const { id } of [stays, goes]) await service.stop(id)
  expect((await service.start(stays.id)).status).toBe('preparing')
  await service.remove(goes.id, false)
  await service.removalsSettled()
  copy()
  const { workspace } = await agent.reaches(stays.id, 'queued')
  expect(service.list().map(({ id }) => id)).toEqual([stays.id])
  expect(readdirSync(`${project.root}-worktrees`)).toEqual([basename(workspace!.worktree)])
  expect(bringTrees).toHaveBeenCalledTimes(2) // what had come by then was not copied again
})

test('a team begins with the project as it is at its start, and each role with what those before it have installed', async () => {
  const seen: Record<string, string[]> = {}
  let teams: TeamService | undefined
  const { project, agent } = projectWith(
    (copy, prompt) => {
      const role = /Role: (.+)/.exec(prompt)?.[1] ?? ''
      seen[role] = ['one', 'two', 'a', 'b'].filter((name) => copy.has(`node_modules/${name}`))
      if (!['a', 'b'].includes(role)) return
      install(copy, role)
      copy.commit({ 'index.js': `${copy.read('index.js')}\nrequire('${role}')` })
    },
    () => void teams?.changed(),
  )
  teams = new TeamService({ directory: join(project.home, 'teams'), tasks: agent.service, changed() {} })
  const role = (id: string, dependsOn: string[]) => ({
    id,
    title: id,
    instruction: id,
    engine: 'codex' as const,
    dependsOn,
    readOnly: false,
  })
  const { id } = await teams.create({
    task: taskInput(project.root, { quality }),
    mode: 'orchestrator',
    roles: [role('a', []), role('b', ['a'])],
    confirmed: true,
  })
  await expect.poll(() => agent.service.list().map(({ status }) => status)).toEqual(['queued'])
  install(project, 'two')
  project.commit(needing('one', 'two'))
  await teams.start(id)
  const state = async () => (await teams?.list())?.[0]?.state
  await expect.poll(state, { timeout: 100_000 }).not.toBe('running')
  const [team] = await teams.list()
  expect(team?.error).toBeUndefined()
  expect(team?.events.at(-1)?.message).toContain('там ещё нет пакетов из копии задачи (a, b).')
  expect(seen).toEqual({ a: ['one', 'two'], b: ['one', 'two', 'a'], Интегратор: ['one', 'two', 'a', 'b'] })
})
