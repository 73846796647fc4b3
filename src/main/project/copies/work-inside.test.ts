import { renameSync } from 'node:fs'
import { expect, test } from 'vitest'
import { initRepo, type TestFolder } from '#main/base/git/testing'
import { openProject, startCopies } from './testing.ts'

/** Cloned into the project, which ignores it. */
const service = (project: TestFolder, name: string) =>
  initRepo(project.path(name), { 'main.go': 'package main\n', 'go.mod': '', 'a.go': '' })

test('a folder with several repositories in which the user commits is worked in directly', async () => {
  const { main, app } = await openProject({ '.gitignore': '/orders/\n/services/\n/llama.cpp/\n' })
  const services = ['orders', 'services/payments'].map((name) => service(main, name))
  service(main, 'llama.cpp').git('config', 'user.email', 'reader@example.invalid')
  services[0]!.git('config', 'user.email', 'test@example.invalid')
  expect((await app.launch('pane-a')).root).not.toBe(main.root)

  services[1]!.git('config', 'user.email', 'Test@example.invalid')
  expect((await app.launch('pane-b')).root).toBe(main.root)
  const reason = 'внутри папки свои репозитории (orders, services/payments)'
  expect((await app.view('pane-b'))?.noCopy).toEqual({ reason, failed: false })
  expect(await app.requests['parallel:obstacle'](main.root)).toBe(reason)
  // With more code of its own it is the project, and these lie beside that.
  const code = Object.fromEntries(Array.from({ length: 9 }, (_, at) => [`src/${at}.ts`, '']))
  main.commit(code)
  expect(await app.requests['parallel:obstacle'](main.root)).toBe('')
  // Work that was begun goes on where it is.
  expect((await app.launch('pane-a')).root).not.toBe(main.root)
})

test('what an agent does in a repository inside the project keeps its copy until the user has it', async () => {
  const { main: project } = await openProject({ '.gitignore': '/orders/\n' })
  const orders = service(project, 'orders')
  orders.write({ 'main.go': 'package orders\n', 'own.go': '' })
  const app = await startCopies(project.root)
  const unreleased = async () => (await app.requests['parallel:unreleased'](['pane-a']))[0]?.amount
  const copy = await app.launch('pane-a')
  expect(copy.read('orders/own.go')).toBe('')
  expect(await unreleased()).toBeUndefined()

  const own = { ...copy, git: (...args: string[]) => copy.git('-C', 'orders', ...args) }
  own.write({ 'orders/new.go': 'package orders\n' })
  expect(await unreleased()).toEqual({ files: 1, commits: 0 })
  own.git('add', 'new.go')
  own.git('commit', '-qm', 'новое')
  expect(await unreleased()).toEqual({ files: 0, commits: 1 })
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain('ГОТОВО: новых изменений нет.\n')
  expect(text).not.toContain('Вне git')
  const [, main = ''] = /\(git push "([^"]+)" HEAD:/.exec(text) ?? []
  await app.closeAll()
  expect(copy.has('orders/new.go')).toBe(true)
  renameSync(orders.root, `${orders.root}-moved`)
  expect(await unreleased()).toEqual({ files: 0, commits: 2 })
  renameSync(`${orders.root}-moved`, orders.root)

  own.git('push', '-q', main, 'HEAD:refs/heads/new')
  expect(orders.git('log', '-1', '--format=%s', 'new')).toBe('новое')
  expect(await unreleased()).toBeUndefined()
})
