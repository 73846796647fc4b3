import { randomUUID } from 'node:crypto'
import { renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { withGitWrite } from '#main/base/git'
import { folderAt } from '#main/base/git/testing'
import { writeJsonAtomic } from '#shared/platform'
import type { TeamCreateInput, TeamRecord, TeamRole, TeamState } from '#shared/team/tasks'
import { type AgentTurn, NO_VPN, type TaskProject, taskInput, taskProject, taskService } from '../testing.ts'
import { inspectWorkspace } from '../workspace/profile.ts'
import { TeamService } from './service.ts'

const quality = { commands: ['true'], timeoutMs: 60_000, maxFixAttempts: 3 }

const role = (id: string, more: Partial<TeamRole> = {}): TeamRole => ({
  id,
  title: `Роль ${id}`,
  instruction: `Сделай ${id}`,
  engine: 'codex',
  dependsOn: [],
  readOnly: false,
  ...more,
})

function teamOf(project: TaskProject, turn: AgentTurn) {
  let teams: TeamService | undefined
  const agent = taskService(project, turn, { changed: () => void teams?.changed() })
  const watchers = new Set<() => void>()
  teams = new TeamService({
    directory: join(project.home, 'teams'),
    tasks: agent.service,
    changed: () => {
      for (const watch of watchers) watch()
    },
  })
  const service = teams
  const reaches = async (id: string, state: TeamState): Promise<TeamRecord> => {
    for (;;) {
      const changed = new Promise<void>((resolve) => watchers.add(resolve))
      const team = (await service.list()).find((each) => each.id === id)
      if (team?.state === state) return team
      if (team?.state === 'paused') throw new Error(team.error)
      await changed
    }
  }
  return { ...agent, tasks: agent.service, teams: service, reaches }
}

const request = (project: TaskProject, more: Partial<TeamCreateInput> = {}): TeamCreateInput => ({
  task: taskInput(project.root, { quality }),
  mode: 'swarm',
  roles: ['a', 'b', 'c'].map((id) => role(id)),
  confirmed: true,
  ...more,
})

/** Each worker commits a file of its own; the others only answer. */
const commitsOwn: AgentTurn = (copy, prompt) => {
  const id = /Role: Роль (\w+)/.exec(prompt)?.[1]
  if (id && !copy.has(`${id}.txt`)) copy.commit({ [`${id}.txt`]: id })
}

test('a swarm whose workers end at the same moment merges all their files without a pause, and can be removed', async () => {
  const project = taskProject()
  const { teams, tasks, reaches } = teamOf(project, commitsOwn)
  const input = request(project)
  const { id } = await teams.create(input)
  expect(await teams.create(input)).toMatchObject({ id, state: 'queued' })
  await expect(teams.create({ ...input, mode: 'orchestrator' })).rejects.toThrow('уже использован')
  await teams.start(id)
  const team = await reaches(id, 'done')
  expect(team.events.map(({ message }) => message)).toEqual([
    'Согласованный граф сохранён; агенты ещё не запущены',
    'Исполнение графа разрешено',
    'Роль «Ведущий» подготовлена к запуску',
    ...['a', 'b', 'c'].map((name) => `Роль «Роль ${name}» подготовлена к запуску`),
    'Роль «Интегратор» подготовлена к запуску',
    'Все роли и проверки завершены',
  ])
  for (const name of ['a', 'b', 'c']) expect(project.read(`${name}.txt`)).toBe(name)

  const last = tasks.list().find((task) => task.id === team.steps.at(-1)?.taskId)
  const late = join(last!.workspace!.worktree, 'late.txt')
  writeFileSync(late, 'x')
  const before = tasks.list()
  await expect(teams.remove(id, false)).rejects.toThrow('late.txt')
  expect(tasks.list()).toEqual(before)
  rmSync(late)

  await teams.remove(id, false)
  await vi.waitFor(async () => expect(await teams.list()).toEqual([]), 60_000)
  expect(tasks.list()).toEqual([])
  expect(project.git('worktree', 'list').split('\n')).toHaveLength(1)
})

test('a team with a long title goes on over a set-up that writes into project and private files, and over a stop', async () => {
  const setup = ['echo 2 > package-lock.json; echo 1 > new.txt; echo KEY=1 >> .env']
  const project = taskProject({
    '.yelto/workspace.json': JSON.stringify({ version: 1, setup, copyFiles: ['.env'] }),
    '.gitignore': '.env\n',
    'package-lock.json': '1\n',
  })
  project.write({ '.env': 'A=1\n' })
  const { digest } = await inspectWorkspace(project.root)
  let stopped = false
  const team = teamOf(project, (copy, prompt) => {
    // While it works no other role is being set up. One that is cut off in that waits for the user's word.
    if (prompt.includes('Role: Ведущий') && !stopped) {
      stopped = true
      void team.teams.stop(id)
      return { turnId: 'none' } // a stopped turn
    }
    return commitsOwn(copy, prompt)
  })
  const task = { title: 'д'.repeat(200), quality, workspaceConsent: { digest, privateData: true } }
  const { id } = await team.teams.create(request(project, { task: taskInput(project.root, task) }))
  await vi.waitFor(async () => expect((await team.tasks.get(id)).status).toBe('queued'), 60_000)
  await team.teams.start(id)
  await vi.waitFor(async () => expect((await team.teams.list())[0]?.state).toBe('paused'), 60_000)
  expect((await team.teams.list())[0]?.error).toBeUndefined()
  await team.teams.start(id)
  await team.reaches(id, 'done')
  expect([project.read('a.txt'), project.read('package-lock.json')]).toEqual(['a', '1\n'])
})

test('no role gets what somebody has written to a private file after the set-up', async () => {
  const config = JSON.stringify({ version: 1, setup: ['echo KEY=1 >> .env'], copyFiles: ['.env'] })
  const project = taskProject({ '.yelto/workspace.json': config, '.gitignore': '.env\n' })
  project.write({ '.env': 'A=1\n' })
  const { digest } = await inspectWorkspace(project.root)
  const { teams, tasks, reaches } = teamOf(project, commitsOwn)
  const task = { quality, workspaceConsent: { digest, privateData: true } }
  const { id } = await teams.create(request(project, { task: taskInput(project.root, task) }))
  await vi.waitFor(async () => expect((await tasks.get(id)).status).toBe('queued'), 60_000)
  folderAt((await tasks.get(id)).workspace!.worktree).write({ '.env': 'A=1\nKEY=1\nMORE=1\n' })
  await teams.start(id)
  await expect(reaches(id, 'done')).rejects.toThrow('Профиль или приватные файлы изменились')
  expect(await teams.list()).toMatchObject([{ hasOwnError: true }])
  expect(tasks.list()).toHaveLength(1)
})

test('never more than three steps work at once, and each hears of those before it', async () => {
  const project = taskProject()
  const { teams, tasks, reaches, prompts } = teamOf(project, (copy, prompt) => {
    if (!prompt.includes('Role: Роль b')) commitsOwn(copy, prompt)
  })
  const input = request(project, {
    mode: 'orchestrator',
    roles: ['a', 'b', 'c', 'd'].map((id) => role(id)).concat(role('e', { dependsOn: ['a', 'b'] })),
  })
  const { id } = await teams.create(input)
  let most = 0
  const count = setInterval(() => {
    const working = tasks.list().filter((task) => task.id !== id && !['done', 'queued'].includes(task.status))
    most = Math.max(most, working.length)
  }, 5)
  await teams.start(id)
  await reaches(id, 'done')
  clearInterval(count)
  expect(most).toBeLessThanOrEqual(3)
  const last = prompts.find((prompt) => prompt.includes('Role: Роль e'))
  expect(last).toMatch(
    /expand scope or permissions:\n\[\{"role":"Роль a","result":"Готово","commit":"[\da-f]{40}"\},\{"role":"Роль b","result":"Готово","commit":null\}\]/,
  )
})

test('a step that needs attention pauses its team, and a restart resumes nothing', async () => {
  const project = taskProject()
  const { teams, reaches } = teamOf(project, () => ({ status: 'error' }))
  const { id } = await teams.create(request(project))
  await teams.start(id)
  const team = await reaches(id, 'paused')
  expect(team).toMatchObject({
    error: expect.stringContaining('Роль «Ведущий» требует внимания'),
    hasOwnError: false,
  })
  await expect(teams.start(randomUUID())).rejects.toThrow('Команда не найдена')
})

test('a role that is to begin while the VPN is away waits for it, and its team is not paused', async () => {
  const project = taskProject()
  const { teams, tasks } = teamOf(project, (_copy, prompt) => prompt.includes('Role: Роль b') && NO_VPN)
  const roles = [role('a'), role('b', { dependsOn: ['a'] })].map((each) => ({ ...each, readOnly: true }))
  const { id, steps } = await teams.create(request(project, { mode: 'orchestrator', roles }))
  await teams.start(id)
  const { taskId = '' } = steps[1] ?? {}
  await vi.waitFor(async () => expect(await tasks.get(taskId)).toMatchObject({ waits: true, outages: 1 }), 60_000)
  await teams.changed()
  expect((await teams.list())[0]?.state).toBe('running')
})

test('what a role asks the user is answered by him, and not by the next role', async () => {
  const project = taskProject()
  const asked = new Set<string>()
  let isAway = false
  const { teams, tasks, reaches } = teamOf(project, (copy, prompt) => {
    if (isAway) return NO_VPN
    const [, id = ''] = /Role: Роль (\w+)/.exec(prompt) ?? []
    const lastLine = /«(.+)» as the last line/.exec(prompt)?.[1]
    if (id && !asked.has(id)) {
      asked.add(id)
      return { text: `ЮKassa или Stripe?\n\n**${lastLine}**\n` }
    }
    if (id === 'a' && prompt.includes('\nStripe\n')) copy.commit({ 'pay.txt': 'Stripe' })
    return { text: `Строка «${lastLine}» больше не нужна.` }
  })
  const roles = [role('a'), role('b', { dependsOn: ['a'], readOnly: true })]
  const { id, steps } = await teams.create(request(project, { mode: 'orchestrator', roles }))
  await teams.start(id)
  for (const [i, { taskId }] of steps.slice(0, 2).entries()) {
    await vi.waitFor(async () => expect(await tasks.get(taskId)).toMatchObject({ asks: true }), 60_000)
    await teams.changed()
    expect(asked.size).toBe(i + 1)
    expect(await tasks.get(taskId)).toMatchObject({ result: expect.stringMatching(/^ЮKassa или Stripe/) })
    // It is still open when the team was stopped meanwhile, and when the answer could not be sent.
    await teams.stop(id)
    await teams.start(id)
    isAway = true
    expect(await tasks.say(taskId, 'Stripe')).toMatchObject({ status: 'paused', error: 'Нужен VPN.' })
    isAway = false
    await teams.changed()
    await tasks.say(taskId, 'Stripe')
  }
  await reaches(id, 'done')
  expect(project.read('pay.txt')).toBe('Stripe')
})

test('a role whose check fails hears what can still be done about the checks of a team', async () => {
  const project = taskProject()
  const { teams, reaches, prompts } = teamOf(project, commitsOwn)
  const task = taskInput(project.root, { quality: { ...quality, commands: ['false'], maxFixAttempts: 1 } })
  const { id } = await teams.create(request(project, { task, mode: 'orchestrator', roles: [role('a')] }))
  await teams.start(id)
  await reaches(id, 'paused')
  expect(prompts.at(-1)).toContain('разрешить тебе добавить это в скрипты проекта')
  expect(prompts.at(-1)).not.toContain('Сменить режим')
})

test('a result that the user accepts after he has stopped the team, and his branch has moved, is merged', async () => {
  const project = taskProject()
  const { teams, tasks, reaches } = teamOf(project, commitsOwn)
  const task = taskInput(project.root, { quality, autoMerge: false })
  const { id } = await teams.create(request(project, { task, mode: 'orchestrator', roles: [role('a')] }))
  const isReady = () => expect.poll(async () => (await tasks.get(id)).status, { timeout: 60_000 }).toBe('ready')
  await teams.start(id)
  await isReady()
  await teams.stop(id)
  await teams.start(id)
  await isReady()
  project.commit({ 'later.txt': '' })
  await tasks.merge(id)
  await reaches(id, 'done')
  expect(project.read('a.txt')).toBe('a')
})

test('a role that is put away when it is done holds up nobody', async () => {
  const project = taskProject()
  const team = teamOf(project, (copy, prompt) => {
    if (prompt.includes('Role: Роль a')) team.tasks.archive(lead).catch(() => {}) // in a later turn it is there already
    return commitsOwn(copy, prompt)
  })
  const { id, steps } = await team.teams.create(request(project))
  const lead = steps[0]!.taskId
  await team.teams.start(id)
  await team.reaches(id, 'done')
  expect((await team.tasks.get(lead)).status).toBe('archived')
})

test('no role starts while the set-up of the integrating task is cut off', async () => {
  const project = taskProject({ '.yelto/workspace.json': JSON.stringify({ version: 1, setup: ['false'] }) })
  const { teams, tasks, reaches } = teamOf(project, commitsOwn)
  const { digest } = await inspectWorkspace(project.root)
  const task = taskInput(project.root, { quality, workspaceConsent: { digest, privateData: false } })
  const { id } = await teams.create(request(project, { task }))
  await tasks.stop(id)
  await teams.start(id)
  await expect(reaches(id, 'done')).rejects.toThrow('Подготовка не завершена')
  expect(tasks.list()).toHaveLength(1)
})

test('a team whose integrating task has no copy and is put away does not wait for it', async () => {
  const project = taskProject()
  const { teams, tasks, reaches } = teamOf(project, commitsOwn)
  const input = request(project)
  const { id } = input.task
  project.git('checkout', '-q', '-b', `yelto/task-${id}`)
  project.commit({ 'other.txt': '' })
  project.git('checkout', '-q', 'main')
  expect(await teams.create(input)).toMatchObject({ state: 'paused' })
  await tasks.archive(id)
  await expect.poll(async () => (await tasks.get(id)).status).toBe('archived')
  await teams.start(id)
  await expect(reaches(id, 'done')).rejects.toThrow('Подготовка не завершена')
})

test('a team that is stopped while the copy of its next role is made starts no agent, and can go on', async () => {
  const project = taskProject()
  const { teams, tasks, prompts } = teamOf(project, () => ({ turnId: 'none' }))
  const { id } = await teams.create(request(project))
  const create = tasks.create.bind(tasks)
  let stopped: Promise<void> | undefined
  vi.spyOn(tasks, 'create').mockImplementationOnce(async (input) => {
    const made = await create(input)
    stopped = teams.stop(id)
    return made
  })
  await teams.start(id)
  await stopped
  expect([prompts, await teams.list()]).toMatchObject([[], [{ state: 'paused' }]])
  await teams.start(id)
  expect(prompts).toHaveLength(1)
})

test('a team starts while git in the project of another one is held up', async () => {
  const [busy, project] = [taskProject(), taskProject()]
  const { teams } = teamOf(project, () => ({ turnId: 'none' }))
  let end = () => {}
  const hook = new Promise<void>((resolve) => {
    end = resolve
  })
  const held = withGitWrite(busy.root, () => hook)
  const waiting = teams.create(request(busy))
  const { id } = await teams.create(request(project))
  await teams.start(id)
  expect((await teams.list()).map(({ state }) => state).sort()).toEqual(['queued', 'running'])
  end()
  await Promise.all([held, waiting])
})

test('a team that is stopped while the disk is full stands still', async () => {
  const project = taskProject()
  const { teams } = teamOf(project, () => ({ turnId: 'none' }))
  const { id } = await teams.create(request(project))
  await teams.start(id)
  const folder = join(project.home, 'teams')
  renameSync(folder, `${folder}-away`)
  writeFileSync(folder, '')
  await expect(teams.stop(id)).rejects.toThrow()
  expect(await teams.list()).toMatchObject([{ state: 'paused' }])
})

test('the integrating task can be put away and brought back before its turn', async () => {
  const project = taskProject()
  const { teams, tasks, reaches } = teamOf(project, commitsOwn)
  const { id } = await teams.create(request(project))
  await tasks.archive(id)
  await expect.poll(async () => (await tasks.get(id)).status).toBe('archived')
  await tasks.restore(id)
  await teams.start(id)
  await reaches(id, 'done')
  expect(project.read('a.txt')).toBe('a')
})

test.each([
  ['before it had a copy, it gets one', { status: 'preparing', workspace: undefined, chatId: undefined }],
  ['before its work was checked, it goes on', { status: 'queued' }],
  ['before its work was merged, it goes on', { status: 'ready' }],
] as const)('when a restart cuts a role off %s', async (_name, change) => {
  const project = taskProject()
  const before = teamOf(project, commitsOwn)
  const { id, steps } = await before.teams.create(request(project))
  const journal = (folder: string, name: string) => join(project.home, folder, `${name}.json`)
  const { taskId } = steps[0]!
  const parent = await before.tasks.get(id)
  await writeJsonAtomic(journal('.tasks', taskId), { ...parent, id: taskId, chatId: randomUUID(), ...change })
  const launched = steps.map((step) =>
    step.taskId === taskId ? { ...step, launched: change.status !== 'preparing' } : step,
  )
  await writeJsonAtomic(journal('teams', id), { ...(await before.teams.list())[0], steps: launched })

  project.commit({ 'later.txt': '' })
  const { teams, reaches } = teamOf(project, commitsOwn)
  await teams.start(id)
  expect((await reaches(id, 'done')).error).toBeUndefined()
})
