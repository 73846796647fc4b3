import { expect, test, vi } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { taskPackages } from '#main/project/copies'
import { trees } from '#main/project/copies/testing'
import * as kinds from '../../../../tests/projects/kinds.ts'
import { taskInput, taskProject, taskService } from './testing.ts'

// What its agent has changed is what a task's check sees and what its merge brings, in every kind of project.

const { cmake, npmWorkspace, plain, pnpmWorkspace, python, submodules } = kinds

test.each(Object.entries({ plain, npmWorkspace, pnpmWorkspace, python, cmake, submodules }))(
  '%s',
  async (name, build) => {
    const { home } = testRepo()
    const project = build(`${home}/${name}`)
    const { main, sub, command } = project
    for (const [variable, value] of Object.entries(project.env)) vi.stubEnv(variable, value)
    const agent = taskService(
      { ...main, home },
      (copy) => {
        const folder = copy.path(sub)
        project.change(folder, 'code')
        project.change(folder, 'dependency')
        copy.commit({})
      },
      { packages: taskPackages(trees) },
    )
    // Packages that no tool has installed are for the project's set-up to bring.
    const dependency = name === 'cmake' ? 'missing' : '2'
    const check = `(${command}) > seen.txt; cat seen.txt; grep 'code 2' seen.txt && grep 'dependency ${dependency}' seen.txt`
    const quality = { commands: [check], timeoutMs: 60_000, maxFixAttempts: 0 }
    const { id } = await agent.service.create(taskInput(main.path(sub), { quality }))
    const made = await agent.until(id, ({ status }) => status !== 'preparing')
    expect([made.status, made.error]).toEqual(['queued', undefined])
    await agent.service.start(id)
    const task = await agent.until(id, ({ status }) => ['done', 'paused'].includes(status))
    expect([task.status, task.error]).toEqual(['done', undefined])
    expect(project.test(main.path(sub))).toMatchObject({ code: '2', dependency: '1' })
    expect(main.git('status', '--porcelain')).toBe('')
  },
)

test('a check by its bare name judges the task also where the user has activated the project’s virtual environment', async () => {
  const { home } = testRepo()
  const project = python(`${home}/python`)
  const { main } = project
  vi.stubEnv('PATH', `${main.path('.venv/bin')}:${process.env.PATH}`)
  const agent = taskService(
    { ...main, home },
    (copy) => {
      project.change(copy.root, 'code')
      copy.commit({})
    },
    { packages: taskPackages(trees) },
  )
  const quality = { commands: ["check | grep 'code 2'"], timeoutMs: 60_000, maxFixAttempts: 0 }
  const { id } = await agent.service.create(taskInput(main.root, { quality }))
  await agent.until(id, ({ status }) => status !== 'preparing')
  await agent.service.start(id)
  const task = await agent.until(id, ({ status }) => ['done', 'paused'].includes(status))
  expect([task.status, task.error]).toEqual(['done', undefined])
})

test('without a .gitignore a task has the installed packages too, and "add all" commits none of them', async () => {
  const project = taskProject({ 'package.json': '{}', 'index.js': "require('installed')" })
  project.write({ 'node_modules/installed/index.js': '' })
  const agent = taskService(
    project,
    (copy) => {
      copy.write({ 'index.js': "require('installed'); require('./tool')", 'tool/index.js': "require('new')" })
      copy.write({ 'tool/node_modules/new/index.js': '' })
      copy.commit({})
    },
    { packages: taskPackages(trees) },
  )
  const quality = { commands: ['node index.js'], timeoutMs: 60_000, maxFixAttempts: 0 }
  const { id } = await agent.service.create(taskInput(project.root, { quality }))
  await agent.until(id, ({ status }) => status !== 'preparing')
  await agent.service.start(id)
  const task = await agent.until(id, ({ status }) => ['done', 'paused'].includes(status))
  expect([task.status, task.error]).toEqual(['done', undefined])
  expect(project.git('ls-files').split('\n')).toEqual(['index.js', 'package.json', 'tool/index.js'])
})
