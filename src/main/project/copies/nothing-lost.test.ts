import { execFileSync } from 'node:child_process'
import { lstatSync, readdirSync, rmSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { folderAt, initRepo, ODD_NAMES, type TestFolder } from '#main/base/git/testing'
import { openProject, startCopies } from './testing.ts'

vi.setConfig({ testTimeout: 240_000 })

const BRANCH = 'yelto/pane-9f285aecdca3'

test('a release keeps the ignored folders of the main folder', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  expect(copy.read('deps/keep.txt')).toBe('keep')
  copy.write({ 'a.txt': 'форма\n' })

  const { code, text } = await app.ask('pane-a', 'start', { note: 'форма' })
  expect(text).toContain(`ГОТОВО: твоя работа в основной папке ${main.root} (ветка main, ${copy.head().slice(0, 8)}).`)
  expect(code).toBe(0)
  expect(main.head()).toBe(copy.head())
  expect(main.committed()).toEqual(['.gitignore', 'a.txt'])
  expect(lstatSync(main.path('deps')).isDirectory()).toBe(true)

  await app.closeAll()
  expect(copy.has('.')).toBe(false)
  expect(main.git('branch', '--list', BRANCH)).toBe('')
  expect(main.read('deps/keep.txt')).toBe('keep')
})

test('emptying the dependencies of a copy leaves those of the main folder alone', async () => {
  const { main, app } = await openProject({ '.gitignore': 'node_modules/\nuploads/\n' })
  main.write({ 'node_modules/lib/index.js': 'lib', 'uploads/фото.jpg': 'фото' })
  const copy = await app.launch('pane-a')
  expect(copy.read('node_modules/lib/index.js')).toBe('lib')
  // Empties the folder that the link leads to, as npm does before it installs anew.
  execFileSync('rm', ['-rf', 'node_modules/'], { cwd: copy.root })
  expect(copy.has('node_modules/lib')).toBe(false)
  copy.write({ 'uploads/новое.jpg': 'новое' })

  main.write({ 'node_modules/new/index.js': 'new' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(copy.read('node_modules/new/index.js')).toBe('new')
  await app.closeAll()
  expect([copy.has('.'), main.has('.git/worktrees')]).toEqual([false, false])
  expect([main.read('node_modules/lib/index.js'), main.read('uploads/новое.jpg')]).toEqual(['lib', 'новое'])
})

test('a link that the agent committed by force is refused, and so is a file that would replace an ignored one', async () => {
  const { main, app } = await openProject()
  main.write({ '.env': 'мой ключ' })
  const copy = await app.launch('pane-a')
  copy.git('add', '-f', 'deps')
  copy.git('commit', '-m', 'всё')
  expect(await app.ask('pane-a', 'start')).toMatchObject({ code: 1, text: expect.stringContaining('deps') })

  copy.git('rm', '--cached', 'deps')
  copy.write({ '.env': 'чужой ключ' })
  copy.git('add', '-f', '.env')
  expect(await app.ask('pane-a', 'start')).toMatchObject({ code: 5, text: expect.stringContaining('Файлы:\n  .env\n') })
  expect([main.read('.env'), main.read('deps/keep.txt')]).toEqual(['мой ключ', 'keep'])
})

test('commits outlive a closed pane while the main folder is on no branch, and a folder deleted by hand', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.commit({ 'b.txt': 'работа' })
  const commit = copy.head()
  main.git('checkout', '--detach')
  await app.closeAll()
  expect(copy.read('b.txt')).toBe('работа')
  expect(main.git('rev-parse', BRANCH)).toBe(commit)

  rmSync(copy.root, { recursive: true })
  app.save(['pane-a'])
  const again = await app.launch('pane-a', { cwd: copy.root, freshSession: false })
  expect([again.root, again.head(), again.read('b.txt')]).toEqual([copy.root, commit, 'работа'])
})

test.each<[string, (copy: TestFolder) => void]>([
  ['a new file', (copy) => copy.write({ 'new.txt': '' })],
  ['a commit', (copy) => copy.commit({ 'new.txt': '' })],
  [
    'a commit on its branch, with something else checked out',
    (copy) => {
      copy.commit({ 'new.txt': '' })
      copy.git('checkout', '--detach', 'main')
    },
  ],
  [
    'a commit on no branch',
    (copy) => {
      copy.git('checkout', '--detach')
      copy.commit({ 'new.txt': '' })
    },
  ],
])('the copy of a closed pane stays while it holds %s', async (_name, work) => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  work(copy)
  await app.closeAll()
  expect(copy.read('deps/keep.txt')).toBe('keep')
  expect(main.git('branch', '--list', BRANCH)).toContain(BRANCH)
})

test('a released copy stays while it holds a repository of its own, or another pane works in it', async () => {
  const { app } = await openProject()
  const [first, second] = [await app.launch('pane-a'), await app.launch('pane-b')]
  initRepo(first.path('lib'), { 'lib.txt': 'только здесь' })
  first.write({ '.env': 'свой' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  await app.closeAll([{ id: 'shell', cwd: second.root }])
  expect([first.read('lib/lib.txt'), first.read('deps/keep.txt')]).toEqual(['только здесь', 'keep'])
  expect([first.read('.env'), second.has('a.txt')]).toEqual(['свой', true])
})

test('ignored files are the copy’s own, and those that it made or changed are kept when it goes', async () => {
  const { main, app } = await openProject({ '.gitignore': 'deps/\ndist/\n.env\n*.db\nuploads/\nnode_modules/\n' })
  const big = 'x'.repeat(2_000_000)
  main.write({ '.env': 'ключ', 'data/shop.db': big, 'dist/out.js': '', 'secrets.ts': 'было' })
  const copy = await app.launch('pane-a')
  expect([copy.read('.env'), copy.has('dist')]).toEqual(['ключ', false])
  copy.write({ 'data/shop.db': 'стёрто', 'secrets.ts': 'стало', 'data/schema.sql': '' })
  copy.write({ 'uploads/2024/фото.jpg': 'фото', 'dist/out.js': '', 'web/node_modules/x.js': '' })
  copy.write({ 'scratch/.gitignore': '*', 'scratch/dist/out.js': '', 'scratch/заметка': '' })
  expect(main.read('data/shop.db')).toBe(big)

  await app.ask('pane-a', 'start')
  expect(main.committed()).toContain('data/schema.sql')
  await app.closeAll()
  const discards = main.path('.git/yelto-discard')
  const kept = folderAt(join(discards, readdirSync(discards)[0] ?? ''))
  expect([copy.has('.'), kept.read('secrets.ts'), kept.read('uploads/2024/фото.jpg')]).toEqual([false, 'стало', 'фото'])
  expect(readdirSync(kept.root).sort()).toEqual(['data', 'scratch', 'secrets.ts', 'uploads'])
})

test('a secret brought into a copy is not committed when its agent writes .gitignore anew', async () => {
  const { main, app } = await openProject()
  main.write({ '.env': 'ключ' })
  const copy = await app.launch('pane-a')
  copy.write({ '.gitignore': 'build/\n' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.committed(), main.read('.env')]).toEqual([['.gitignore', 'a.txt'], 'ключ'])
})

test('a snapshot does not take back a released update of a submodule', async () => {
  const { main, app } = await openProject()
  const lib = initRepo(main.path('../lib'), { 'lib.txt': '' })
  main.git('-c', 'protocol.file.allow=always', 'submodule', 'add', lib.root)
  main.commit({})
  lib.commit({ 'lib.txt': 'новее' })
  const copy = await app.launch('pane-a')
  copy.git('update-index', '--cacheinfo', `160000,${lib.head()},lib`)
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect((await app.ask('pane-a', 'start')).text).toMatch(/^ГОТОВО: новых изменений нет/)

  main.write({ 'new.txt': 'правка' })
  rmSync(main.path('a.txt'))
  await app.launch('pane-b')
  expect([main.git('rev-parse', 'HEAD:lib'), main.git('status', '--porcelain')]).toEqual([lib.head(), ' M lib'])
})

test('loose edits become a commit; secrets and big files never do, whatever their names and the project’s rules', async () => {
  const { main, app } = await openProject({ '.gitignore': 'deps/\n!.env.local\n' })
  const local = ['.env.local', 'a\\b.pem', 'secret ', 'secret\nx', 'CLAUDE.md', '.claude/x.json']
  main.write(Object.fromEntries([...local, ...ODD_NAMES].map((name) => [name, name])))
  main.write({ 'a[1].bin': Buffer.alloc(3_000_000), 'a.txt': 'правка' })
  initRepo(main.path('nested'), { 'x.txt': '' })

  const copy = await app.launch('pane-a')
  expect(main.committed().sort()).toEqual(['.gitignore', 'a.txt', ...ODD_NAMES].sort())
  expect(main.git('log', '-1', '--format=%an: %s')).toMatch(/^YeltoCode: YeltoCode: снимок основной папки/)
  expect(main.git('status', '--porcelain')).toBe('?? .env.local')
  expect(main.read('.git/info/exclude')).toContain('\n/a\\[1\\].bin\n')
  expect([copy.read('a.txt'), copy.read('secret\nx'), copy.git('status', '--porcelain')]).toEqual([
    'правка',
    'secret\nx',
    '',
  ])
})

test('a snapshot that a hook refuses leaves what the user staged as it was', async () => {
  const { main, app } = await openProject()
  main.write({ 'a.txt': 'в индексе' })
  main.git('add', 'a.txt')
  main.write({ 'a.txt': 'на диске', 'new.txt': '' })
  // The pattern finds nothing when the hook inherits literal paths.
  main.hook('pre-commit', `git diff --cached --quiet -- '*.txt' || { echo не сейчас >&2; exit 1; }`)

  expect((await app.launch('pane-a')).root).toBe(main.root)
  expect(app.notes.at(-1)).toBe('Своя копия проекта не получилась (не сейчас). Окно работает в основной папке.')
  expect([main.git('show', ':a.txt'), main.git('status', '--porcelain')]).toEqual(['в индексе', 'MM a.txt\n?? new.txt'])
})

test('a copy that the list of copies lost is taken up again with its work and its links', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'new.txt': 'работа' })
  rmSync(join(main.home, 'data'), { recursive: true })

  const next = await startCopies(main.root)
  expect((await next.launch('pane-a', { cwd: copy.root, agent: 'codex' })).read('new.txt')).toBe('работа')
  expect((await next.ask('pane-a', 'start')).code).toBe(0)
  expect(main.committed()).toEqual(['.gitignore', 'a.txt', 'new.txt'])
})

test('half a checkout is never taken for a copy: its missing files would be released as deleted', async () => {
  const { main, app } = await openProject()
  const half = folderAt(`${main.root}-worktrees/p-9f285aecdca3`)
  main.git('worktree', 'add', '--no-checkout', '--lock', '--reason', 'initializing', '-b', BRANCH, half.root)
  utimesSync(main.path('.git/worktrees/p-9f285aecdca3/locked'), 0, 0)

  const copy = await app.launch('pane-a')
  expect([copy.root, copy.has('a.txt'), copy.git('status', '--porcelain')]).toEqual([half.root, true, ''])
})
