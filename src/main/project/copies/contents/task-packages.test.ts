import { rmSync, symlinkSync, utimesSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderAt, type TestFolder, testRepo } from '#main/base/git/testing'
import { openProject, trees } from '../testing.ts'
import { ignoredWork } from './listing.ts'
import { taskPackages } from './task-packages.ts'

test("a new version of the project's own package is no reason to copy all packages again", async () => {
  const main = testRepo({ '.gitignore': 'node_modules\n', 'packages/a/package.json': '{"version":"1.0.0"}' })
  main.write({ 'node_modules/one/package.json': '{"version":"1.0.0"}' })
  symlinkSync('../packages/a', main.path('node_modules/a'))
  const places = { repo: main.root, copy: main.path('../copy') }
  main.git('worktree', 'add', '-q', places.copy)
  const packages = taskPackages(trees)
  await (await packages.newIn(places))?.()
  main.commit({ 'packages/a/package.json': '{"version":"2.0.0"}' })
  expect(await packages.newIn(places)).toBeUndefined()
  main.write({ 'node_modules/one/package.json': '{"version":"2.0.0"}' })
  expect(await packages.newIn(places)).toBeDefined()
})

test("an agent's commit in a task runs the hooks that husky has written beside the packages", async () => {
  const main = testRepo({ '.husky/pre-commit': 'npm test' })
  main.write({ '.husky/_/.gitignore': '*' })
  main.write({ '.husky/_/pre-commit': '#!/bin/sh\ntouch checked' }, 0o755)
  main.git('config', 'core.hooksPath', '.husky/_')
  const task = folderAt(main.path('../task'))
  main.git('worktree', 'add', '-q', task.root)
  await (await taskPackages(trees).newIn({ repo: main.root, copy: task.root }))?.()
  task.git('commit', '-q', '--allow-empty', '-m', 'work')
  expect(task.has('checked')).toBe(true)
})

test("an agent's commit in a task finds the settings of pre-commit that Nix has made", async () => {
  const main = testRepo({ '.gitignore': '.pre-commit-config.yaml\n' })
  main.write({ '../store/config.json': '{}' })
  symlinkSync(main.path('../store/config.json'), main.path('.pre-commit-config.yaml'))
  main.hook('pre-commit', 'cat .pre-commit-config.yaml')
  const task = folderAt(main.path('../task'))
  main.git('worktree', 'add', '-q', task.root)
  await (await taskPackages(trees).newIn({ repo: main.root, copy: task.root }))?.()
  task.git('commit', '-q', '--allow-empty', '-m', 'work')
})

test('the check of a task finds what its agent has installed with Yarn, which is no data that goes with the copy', async () => {
  const main = testRepo({ '.gitignore': '.pnp.*\n', 'yarn.lock': '' })
  main.write({ '.pnp.cjs': '"packageLocation": "../cache/one.zip/"', '.pnp.loader.mjs': '' })
  const [task, check] = [folderAt(main.path('../tasks/one')), folderAt(main.path('../check'))]
  for (const { root } of [task, check]) main.git('worktree', 'add', '-q', root)
  const packages = taskPackages(trees)
  const places = { repo: main.root, copy: task.root }
  await (await packages.newIn(places))?.()
  expect(task.read('.pnp.cjs')).toBe('"packageLocation": "../../cache/one.zip/"')
  task.write({ '.pnp.cjs': '"packageLocation": "../../cache/two.zip/"' })
  await (await packages.newIn({ ...places, copy: check.root }, { former: task.root }))?.()
  expect([check.read('.pnp.cjs'), check.has('.pnp.loader.mjs')]).toEqual([
    '"packageLocation": "../cache/two.zip/"',
    true,
  ])
  expect(await ignoredWork(places)).toEqual([])
})

test('a task has what the user installs with Yarn once its code needs that, and its check at once', async () => {
  const main = testRepo({ '.gitignore': '.pnp.*\n.yarn/*\n' })
  const install = (...versions: string[]) => {
    main.write({
      '.pnp.cjs': versions.map((version) => `["left", "npm:${version}"]`).join(),
      [`.yarn/unplugged/left-npm-${versions.at(-1)}/left.js`]: '',
    })
    main.commit({ 'yarn.lock': versions.join() })
  }
  install('1.0.0')
  const [task, check] = [folderAt(main.path('../task')), folderAt(main.path('../check'))]
  main.git('worktree', 'add', '-q', task.root)
  const packages = taskPackages(trees)
  const places = { repo: main.root, copy: task.root }
  const bring = async () => {
    await (await packages.newIn(places))?.()
    const unpacked = ['1.0.0', '2.0.0', '3.0.0'].filter((version) => task.has(`.yarn/unplugged/left-npm-${version}`))
    return [task.read('.pnp.cjs'), unpacked.at(-1)]
  }
  expect(await bring()).toEqual(['["left", "npm:1.0.0"]', '1.0.0'])

  install('2.0.0')
  expect(await bring()).toEqual(['["left", "npm:1.0.0"]', '1.0.0'])
  main.git('worktree', 'add', '-q', '--detach', check.root)
  await (await packages.newIn({ ...places, copy: check.root }, { former: task.root }))?.()
  expect(check.read('.pnp.cjs')).toBe(main.read('.pnp.cjs'))
  const merge = () => task.git('merge', '-q', main.git('rev-parse', 'HEAD').trim())
  merge()
  expect(await bring()).toEqual(['["left", "npm:2.0.0"]', '2.0.0'])
  // One more package of the project needs it.
  install('2.0.0', '2.0.0')
  merge()
  expect(await bring()).toEqual([main.read('.pnp.cjs'), '2.0.0'])

  task.write({ '.pnp.cjs': '["left", "npm:2.0.0"],["right", "npm:1.0.0"]' })
  expect(await packages.missingInMain(places, false)).toEqual(['right@1.0.0'])
  install('3.0.0')
  merge()
  expect(await bring()).toEqual(['["left", "npm:2.0.0"],["right", "npm:1.0.0"]', '2.0.0'])
})

type App = Awaited<ReturnType<typeof openProject>>['app']

const ONE = { 'node_modules/one/package.json': '{"version":"1.0.0"}' }

test.each([
  ['packages of its own', ONE, false, ['one@2.0.0', 'two@1.0.0']],
  ['none yet, when the agent has installed the first', {}, false, ['one@2.0.0', 'two@1.0.0']],
  ['older ones than set-up commands install anew', ONE, true, ['two@1.0.0']],
  ['none, though set-up commands install them for each task', {}, true, []],
])('what the main folder lacks after a task, where it has %s', async (_, installed, isSetUp, missing) => {
  const main = testRepo({ '.gitignore': 'node_modules\n.pio\n' })
  main.write(installed)
  const places = { repo: main.root, copy: main.path('../copy') }
  main.git('worktree', 'add', '-q', places.copy)
  const packages = taskPackages(trees)
  if (!isSetUp) await (await packages.newIn(places))?.()
  folderAt(places.copy).write({
    'node_modules/one/package.json': '{"version":"2.0.0"}',
    'node_modules/two/package.json': '{"version":"1.0.0"}',
    // Each build fetches these.
    '.pio/libdeps/esp32dev/Servo/library.json': '{"version":"1.0.0"}',
  })
  expect(await packages.missingInMain(places, isSetUp)).toEqual(missing)
})

test.each<[string, boolean, (copy: TestFolder) => void]>([
  ['run the project', false, (copy) => copy.write({ 'node_modules/.vite/cache.js': '' })],
  ['installed one more', true, (copy) => copy.write({ 'node_modules/own/package.json': '{"version":"1.0.0"}' })],
  ['changed a file since', true, (copy) => utimesSync(copy.path('a.txt'), 0, Date.now() / 1000 + 3600)],
])('packages of a finished task in whose copy somebody has %s stay: %j', async (_, expected, works) => {
  const { main, app } = await openProject({ '.gitignore': 'node_modules\n' })
  main.write(ONE)
  const copy = folderAt(main.path('../app-worktrees/t-0123456789ab'))
  const places = { repo: main.root, copy: copy.root }
  main.git('worktree', 'add', '-q', copy.root)
  const packages = taskPackages(trees)
  await (await packages.newIn(places))?.()
  copy.write({ 'a.txt': 'правка' })
  works(copy)
  const leftIfUnusedSince = async (time: number) => {
    await packages.saveRoom(places, time)
    return copy.has('node_modules/one')
  }
  expect(await leftIfUnusedSince(Date.now() - 3_600_000)).toBe(true)
  expect(await leftIfUnusedSince(Date.now() + 1)).toBe(expected)
  const hasInShell = async (pane: string) => {
    await app.launch(pane, { agent: 'shell', cwd: copy.root })
    return copy.has('node_modules/one')
  }
  // Whatever the user starts there has them again, unless he has deleted them himself.
  if (!expected) expect(await hasInShell('pane-b')).toBe(true)
  rmSync(copy.path('node_modules'), { recursive: true })
  expect(await hasInShell('pane-c')).toBe(false)
})

test.each([
  ['goes with its packages', {}, false],
  ['stays with what its agent has installed', { '.pixi/envs/default/conda-meta/cmake-4.0.0-h1_0.json': '' }, true],
])('the environment of Pixi in the copy of a finished task %s', async (_, installed, stays) => {
  const main = testRepo({ '.gitignore': '.pixi\n' })
  main.write({ '.pixi/envs/default/conda-meta/python-3.13.1-h9_0.json': '' })
  const copy = folderAt(main.path('../tasks/one'))
  const places = { repo: main.root, copy: copy.root }
  main.git('worktree', 'add', '-q', copy.root)
  const packages = taskPackages(trees)
  await (await packages.newIn(places))?.()
  copy.write(installed)
  await packages.saveRoom(places, Date.now() + 1000)
  expect(copy.has('.pixi/envs/default')).toBe(stays)
})

test.each<[string, (app: App, copy: string) => unknown]>([
  ['has opened a shell', (app, cwd) => app.launch('pane-b', { agent: 'shell', cwd })],
  [
    'has one open for weeks',
    (app, cwd) => {
      app.save([{ id: 'pane-b', title: 'Терминал', cwd }])
      return app.tidy()
    },
  ],
])('packages of a finished task stay for the user who %s in its copy, and waits at the prompt', async (_, opens) => {
  const { main, app } = await openProject({ '.gitignore': 'node_modules\n' })
  main.write(ONE)
  const copy = folderAt(main.path('../app-worktrees/t-0123456789ab'))
  const places = { repo: main.root, copy: copy.root }
  main.git('worktree', 'add', '-q', copy.root)
  const packages = taskPackages(trees)
  await (await packages.newIn(places))?.()
  const day = 86_400_000
  const finished = Date.now()
  onTestFinished(() => void vi.useRealTimers())
  vi.useFakeTimers({ toFake: ['Date'], now: finished + 6 * day })
  await opens(app, copy.root)
  await packages.saveRoom(places, finished + day)
  expect(copy.has('node_modules/one')).toBe(true)
  await packages.saveRoom(places, finished + 7 * day)
  expect(copy.has('node_modules/one')).toBe(false)
})
