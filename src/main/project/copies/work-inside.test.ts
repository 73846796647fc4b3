import { renameSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { folderAt, initRepo, type TestFolder } from '#main/base/git/testing'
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
  const unreleased = async () => (await app.unreleased('pane-a'))[0]?.amount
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

test('what is written where the project has a repository that only its index names is never taken for released, nor lost', async () => {
  const { main: project } = await openProject({ '.gitignore': 'deps/\n' })
  const client = service(project, 'client')
  project.commit({})
  const app = await startCopies(project.root)
  const unreleased = async () => (await app.unreleased('pane-a'))[0]?.amount
  const copy = await app.launch('pane-a')
  const feat = folderAt(`${project.root}-worktrees/feat`)
  project.git('worktree', 'add', '-q', feat.root)
  // Taken over from the project to work on them.
  for (const place of [copy, feat]) place.write({ 'client/main.go': client.read('main.go') })
  expect([await unreleased(), await app.hiddenWork(feat.root)]).toEqual([undefined, []])

  for (const place of [copy, feat]) {
    place.write({ 'client/app/заказ.tsx': 'форма', 'client/deps/a.js': '' })
    expect(place.git('status', '--porcelain')).toBe('')
    expect(await app.hiddenWork(place.root)).toEqual(['client/app/заказ.tsx'])
  }
  expect(await unreleased()).toEqual({ files: 1, commits: 0 })
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain('ГОТОВО: новых изменений нет.\n')
  expect(text).toContain('они не выпущены: client/app/заказ.tsx.')
  await app.ask('pane-a', 'done')
  await app.closeAll()
  expect(copy.read('client/app/заказ.tsx')).toBe('форма')

  // As the agent was told.
  const clone = folderAt(copy.path('../clone'))
  client.git('clone', '-q', '.', clone.root)
  renameSync(copy.path('client/app'), clone.path('app'))
  clone.commit({})
  clone.git('push', '-q', 'origin', 'HEAD:refs/heads/order')
  expect(client.git('show', 'order:app/заказ.tsx')).toBe('форма')
  expect(await unreleased()).toBeUndefined()
  await (await startCopies(project.root)).closeAll()
  expect(copy.has('.')).toBe(false)
})

test('what an agent writes there in a worktree of its own is work too', async () => {
  const { main: project } = await openProject()
  service(project, 'client')
  project.commit({})
  const app = await startCopies(project.root)
  const copy = await app.launch('pane-a')
  copy.git('worktree', 'add', '-q', '.claude/worktrees/order')
  expect(await app.unreleased('pane-a')).toEqual([])
  copy.write({ '.claude/worktrees/order/client/order.go': 'package main\n' })
  expect((await app.unreleased('pane-a'))[0]?.amount).toEqual({ files: 1, commits: 0 })
  expect((await app.ask('pane-a', 'start')).text).toContain('не выпущены: .claude/worktrees/order/client/order.go.')
})

test('what an agent commits in its own clone of such a repository is told as not released, until the user has it', async () => {
  const { main: project } = await openProject()
  const client = service(project, 'client')
  project.commit({})
  const app = await startCopies(project.root)
  const copy = await app.launch('pane-a')
  client.git('clone', '-q', '.', copy.path('client'))
  const clone = folderAt(copy.path('client'))
  expect((await app.unreleased('pane-a'))[0]).toBeUndefined()
  clone.commit({ 'order.go': '' })
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain('осталась только в твоей копии: client.')
  expect((await app.unreleased('pane-a'))[0]?.amount).toEqual({ files: 0, commits: 1 })
  clone.git('push', '-q', client.root, 'HEAD:refs/heads/order')
  expect((await app.unreleased('pane-a'))[0]).toBeUndefined()
})

test.each(['as a submodule', 'as plain files'])(
  'a theme that an agent has cloned into the project and committed comes to the user with its files, %s',
  async (way) => {
    const { main, app } = await openProject()
    const theme = initRepo(main.path('../theme'), { 'layout.html': 'тема' })
    const copy = await app.launch('pane-a')
    copy.git('clone', '-q', theme.root, 'site/themes/next')
    copy.commit({})
    const { code, text } = await app.ask('pane-a', 'start')
    expect([code, text]).toEqual([1, expect.stringContaining('без своих файлов: site/themes/next.')])
    expect(main.has('site')).toBe(false)

    copy.git('rm', '-q', '--cached', 'site/themes/next')
    if (way === 'as plain files') rmSync(copy.path('site/themes/next/.git'), { recursive: true })
    else copy.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', theme.root, 'site/themes/next')
    copy.commit({})
    expect((await app.ask('pane-a', 'start')).code).toBe(0)
    expect(main.read('site/themes/next/layout.html')).toBe('тема')
  },
)

test('work in worktrees that an agent has made for features is never taken for released, nor lost with its copy', async () => {
  const { main, app } = await openProject({ '.gitignore': 'deps/\ndata/\n' })
  const unreleased = async () => (await app.unreleased('pane-a'))[0]?.amount
  const copy = await app.launch('pane-a')
  const [basket, login] = ['.claude/worktrees/basket', '../login'].map((place) => {
    copy.git('worktree', 'add', '-q', place)
    return folderAt(copy.path(place))
  }) as [TestFolder, TestFolder]
  expect(await unreleased()).toBeUndefined()

  basket.commit({ 'b.txt': 'корзина' })
  basket.write({ 'c.txt': '' })
  login.commit({ 'd.txt': 'вход' })
  expect(await unreleased()).toEqual({ files: 1, commits: 1 })
  const { text } = await app.ask('pane-a', 'start', { folder: login.root })
  expect(text).toContain('ГОТОВО: новых изменений нет.\n')
  expect(text).toContain(`не выпущена: .claude/worktrees/basket (ветка basket), ${login.root} (ветка login).`)
  expect(text).not.toContain('Вне git')
  await app.ask('pane-a', 'done')
  // A forked conversation goes on where the first was at work.
  await app.launch('pane-b')
  expect((await app.ask('pane-b', 'start', { folder: basket.root })).text).toContain(
    `не выпущена: ${basket.root} (ветка`,
  )
  expect((await app.ask('pane-b', 'start', { folder: copy.root })).text).not.toContain('не выпущена')
  await app.ask('pane-b', 'done')
  await app.closeAll()
  expect(basket.has('c.txt')).toBe(true)

  basket.commit({ 'data/a.txt': 'отчёт' })
  main.git('merge', '-q', 'basket')
  expect(await unreleased()).toBeUndefined()
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  expect(folderAt(main.home).read('trash/.claude/worktrees/basket/data/a.txt')).toBe('отчёт')
  // Git would refuse while another worktree had it.
  main.git('switch', '-q', 'basket')
})

test('work in the copy of another pane, where a conversation chosen in the agent’s own list goes on, is never called released', async () => {
  const { main, app } = await openProject()
  const [former, copy] = [await app.launch('pane-a'), await app.launch('pane-b')]
  const release = (folder: TestFolder) => app.ask('pane-b', 'start', { folder: folder.root })
  expect((await release(former)).text).toContain('ГОТОВО')
  await app.ask('pane-b', 'done')

  former.write({ 'b.txt': 'корзина' })
  expect(await release(former)).toMatchObject({
    code: 5,
    text: expect.stringContaining('попросить об этом окно «Окно pane-a»'),
  })
  expect((await app.ask('pane-b', 'done')).text).toContain('НЕ ВЫПУЩЕНО')
  copy.write({ 'c.txt': 'вход' })
  expect((await release(copy)).text).toContain('ГОТОВО')
  expect([main.has('b.txt'), main.has('c.txt')]).toEqual([false, true])
  await app.ask('pane-b', 'done')

  expect((await app.ask('pane-a', 'start', { folder: former.root })).text).toContain('ГОТОВО')
  expect(main.has('b.txt')).toBe(true)
})

test('how work in another pane’s copy is released depends on whether that pane is open, also when it was closed before', async () => {
  const { main, app } = await openProject()
  const [former] = [await app.launch('pane-a'), await app.launch('pane-b')]
  former.write({ 'b.txt': 'корзина' })
  const answer = async () => (await app.ask('pane-b', 'start', { folder: former.root })).text
  await app.closeAll(['pane-b'])
  expect(await answer()).toContain('через «Сессии»')
  app.save(['pane-a', 'pane-b'])
  await app.launch('pane-a', { cwd: former.root, freshSession: false })
  expect(await answer()).toContain('попросить об этом окно «Окно pane-a»')
  expect(main.has('b.txt')).toBe(false)
})

test('two panes that have come to share a copy both release from it', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'a-new.txt': '' })
  await app.closeAll()
  const goOn = { cwd: copy.root, freshSession: false }
  app.save(['pane-b'])
  expect((await app.launch('pane-b', goOn)).root).toBe(copy.root)
  app.save(['pane-a', 'pane-b'])
  expect((await app.launch('pane-a', goOn)).root).toBe(copy.root)
  for (const paneId of ['pane-a', 'pane-b']) {
    copy.write({ [`${paneId}.txt`]: '' })
    expect((await app.ask(paneId, 'start', { folder: copy.root })).text).toContain('ГОТОВО')
    expect(main.has(`${paneId}.txt`)).toBe(true)
    await app.ask(paneId, 'done')
  }
})

test('work in the worktree to which Codex has moved a forked conversation is never taken for released', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  const fork = folderAt(join(main.home, '.codex/worktrees/8946', basename(copy.root)))
  copy.git('worktree', 'add', '-q', '--detach', fork.root)
  const release = () => app.ask('pane-a', 'start', { folder: fork.root })
  expect((await release()).text).not.toContain('worktree')

  fork.write({ 'b.txt': 'корзина' })
  expect((await release()).text).toContain(`не выпущена: ${fork.root} (ветка`)
  fork.commit({})
  const [, step = ''] = /в папке копии: git ([^)]+)/.exec((await release()).text) ?? []
  copy.git(...step.split(' '))
  expect((await release()).text).not.toContain('worktree')
  expect(main.read('b.txt')).toBe('корзина')
})

test('a worktree begun on edits that the user has taken back since brings only its own work, and then keeps no copy', async () => {
  const { main, app } = await openProject()
  main.write({ 'a.txt': 'набросок' })
  const copy = await app.launch('pane-a')
  copy.git('worktree', 'add', '-q', '.claude/worktrees/basket')
  const basket = folderAt(copy.path('.claude/worktrees/basket'))
  const release = () => app.ask('pane-a', 'start')
  basket.commit({ 'b.txt': 'корзина' })
  copy.git('merge', '-q', 'basket')
  expect((await release()).text).not.toContain('worktree')

  main.git('checkout', 'a.txt')
  basket.commit({ 'c.txt': 'оплата' })
  const [, step = ''] = /в папке копии: git ([^)]+)/.exec((await release()).text) ?? []
  copy.git(...step.split(' '))
  expect((await release()).text).not.toContain('worktree')
  expect(main.git('log', '--name-only', '--format=', '-n', '2')).toBe('c.txt\nb.txt')
  expect([main.git('status', '--porcelain'), main.read('a.txt')]).toEqual(['', 'one\ntwo\nthree\n'])
  await app.ask('pane-a', 'done')
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
})

test('the user’s own worktrees in the project’s folder are not copied with what git ignores there', async () => {
  const { main, app } = await openProject({ '.gitignore': '/trees/\ndeps/\n' })
  main.git('worktree', 'add', '-q', 'trees/login')
  main.write({ 'trees/notes.txt': '' })
  const copy = await app.launch('pane-a')
  expect([copy.has('trees/notes.txt'), copy.has('trees/login')]).toEqual([true, false])
})
