// Users switch branches, reset, rebase and squash while a copy lives.
import { readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { folderAt, type TestFolder, testRepo } from '#main/base/git/testing'
import { followProject } from './own-branch.ts'
import { releasableWork, unreleasedWork } from './removal.ts'
import { openProject, startCopies } from './testing.ts'

vi.mock('./removal.ts', { spy: true })
/** What the user commits after a release is never of the same second as what was released. */
const LONG_AGO = '--date=2026-01-01T12:00:00Z'
const subjects = (repo: TestFolder, ...range: string[]) => repo.git('log', '--format=%s', ...range).split('\n')

test('work goes to the branch that it was begun for, and to another one only on the user’s word and without the rest', async () => {
  const { main, app } = await openProject()
  main.git('branch', 'release-1.0')
  main.commit({ 'feature.txt': 'не готово' }, 'недоделанное')
  const copy = await app.launch('pane-a')
  copy.commit({ 'fix.txt': 'раз' }, 'исправление')
  copy.write({ 'fix.txt': 'два' })
  main.git('switch', '-q', 'release-1.0')

  const refused = await app.ask('pane-a', 'start', { note: 'готово' })
  expect(refused.code).toBe(5)
  expect(refused.text).toContain('работа начата для ветки main, а в основной папке сейчас выбрана release-1.0.')
  expect(refused.text).toContain('start --branch release-1.0 "готово"')
  expect([main.has('fix.txt'), (await app.view('pane-a'))?.phase]).toEqual([false, 'blocked'])

  expect((await app.ask('pane-a', 'start', { branch: 'release-1.0' })).code).toBe(0)
  expect(subjects(main)).toEqual(['готово', 'исправление', 'начало'])
  expect([main.read('fix.txt'), main.has('feature.txt')]).toEqual(['два', false])

  // What is begun after the release is for the branch that the user has now.
  main.git('switch', '-q', 'main')
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  expect(copy.read('feature.txt')).toBe('не готово')
  copy.write({ 'more.txt': '' })
  expect((await app.ask('pane-a', 'start', { note: 'ещё' })).text).toContain('(ветка main, ')
  expect(subjects(main)).toEqual(['ещё', 'недоделанное', 'начало'])
})

test('a copy that is made while the user chooses another branch is for the one from which it began', async () => {
  const { main, app } = await openProject()
  main.git('branch', 'release-1.0')
  main.commit({ 'feature.txt': 'не готово' }, 'недоделанное')
  const inMain = `unset $(git rev-parse --local-env-vars); cd '${main.root}'; rm .git/hooks/post-checkout`
  main.hook('post-checkout', `${inMain}; git switch -q release-1.0`)
  const copy = await app.launch('pane-a')
  copy.commit({ 'fix.txt': '' }, 'исправление')
  const { code, text } = await app.ask('pane-a', 'start')
  expect([code, text]).toEqual([5, expect.stringContaining('начата для ветки main')])
  expect((await app.ask('pane-a', 'start', { branch: 'release-1.0' })).code).toBe(0)
  expect([main.has('fix.txt'), main.has('feature.txt')]).toEqual([true, false])
})

test('nothing of a branch counts as the agent’s work where the application ends while the copy is taken there', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  main.git('switch', '-q', '-c', 'feature')
  main.commit({ 'feature.txt': '' }, 'недоделанное')
  const data = folderAt(main.home)
  const [record] = JSON.parse(data.read('.data/pane-copies.json')).copies
  let onDisk = data.read('.data/pane-copies.json')
  await followProject(record, async () => {
    onDisk = JSON.stringify({ version: 1, copies: [record] })
  })
  data.write({ '.data/pane-copies.json': onDisk })
  expect(copy.has('feature.txt')).toBe(true)
  copy.write({ 'fix.txt': '' })
  main.git('switch', '-q', 'main')
  const next = await startCopies(main.root)
  next.running.add('pane-a')
  const { code, text } = await next.ask('pane-a', 'start')
  expect([code, text]).toEqual([5, expect.stringContaining('начата для ветки feature')])
  const released = await next.ask('pane-a', 'start', { branch: 'main' })
  expect([released.code, main.has('fix.txt'), main.has('feature.txt')]).toEqual([0, true, false])
})

test('a release to another branch that came to nothing leaves none of its commits in the next one', async () => {
  const { main, app } = await openProject()
  main.git('switch', '-q', '-c', 'release-1.0')
  main.commit({ 'old.txt': '' }, 'только в релизе')
  main.git('switch', '-q', 'main')
  const copy = await app.launch('pane-a')
  copy.commit({ 'fix.txt': '' }, 'исправление')
  main.git('switch', '-q', 'release-1.0')
  main.write({ 'fix.txt': 'моё' })
  const start = async (branch?: string) => (await app.ask('pane-a', 'start', { branch })).code
  expect([await start('release-1.0'), main.read('fix.txt')]).toEqual([5, 'моё'])

  main.git('clean', '-fq')
  main.git('switch', '-q', 'main')
  expect([await start(), main.has('old.txt')]).toEqual([5, false])
  expect([await start('main'), main.has('fix.txt'), main.has('old.txt')]).toEqual([0, true, false])
})

test.each([
  ['reset', '--hard', 'HEAD~1'],
  ['revert', '--no-edit', '-m', '1', 'HEAD'],
])('who takes back the last release with git %s loses nothing of what was done beside it', async (...undo) => {
  const { main, app } = await openProject()
  const [first, second] = [await app.launch('pane-a'), await app.launch('pane-b')]
  first.write({ 'a.txt': 'корзина' })
  await app.ask('pane-a', 'start')
  await app.ask('pane-a', 'done')
  main.commit({ 'own.txt': 'своё' })
  second.write({ 'a.txt': 'поиск', 'search.txt': '' })
  expect((await app.ask('pane-b', 'start')).code).toBe(4)
  second.commit({ 'a.txt': 'корзина и поиск' })
  expect((await app.ask('pane-b', 'start')).code).toBe(0)
  expect([main.read('a.txt'), second.head()]).toEqual(['корзина и поиск', main.head()])

  main.git(...undo)
  expect([main.read('a.txt'), main.committed()]).toEqual(['корзина', ['.gitignore', 'a.txt', 'own.txt']])
})

test.each<[string, (copy: TestFolder, main: TestFolder) => void]>([
  ['has a tag', (copy) => copy.git('tag', 'v1')],
  [
    'only its own shell could sign',
    (copy, main) => {
      main.hook('signer', 'cat > /dev/null; echo signature; printf "\\n[GNUPG:] SIG_CREATED " >&2')
      copy.git('-c', `gpg.program=${main.path('.git/hooks/signer')}`, 'commit', '-q', '-S', '--amend', '--no-edit')
    },
  ],
])('a merge of the agent’s own that %s is released as it is', async (_which, finish) => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.commit({ 'b.txt': '' })
  main.commit({ 'own.txt': '' })
  copy.git('merge', '-q', 'main')
  finish(copy, main)
  const merge = copy.head()
  expect([(await app.ask('pane-a', 'start')).code, main.head()]).toEqual([0, merge])
})

test('an agent that commits while the project moves to its merge stands on what it has released', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.commit({ 'b.txt': '' })
  main.commit({ 'own.txt': '' })
  copy.git('merge', '-q', 'main')
  const inCopy = `unset $(git rev-parse --local-env-vars); cd '${copy.root}'`
  main.hook(
    'post-merge',
    `${inCopy}; git -c user.name=a -c user.email=a@example.invalid commit -q --allow-empty -m next`,
  )
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(subjects(copy, `${main.head()}..`)).toEqual(['next'])
})

test('an edit that the user commits between two refused releases stays in the project', async () => {
  const { main, app } = await openProject({ 'b.txt': '' })
  main.write({ 'a.txt': 'начато', 'b.txt': 'начато' })
  const copy = await app.launch('pane-a')
  copy.write({ 'busy.txt': 'работа' })
  main.write({ 'busy.txt': 'своё' })
  const start = async () => (await app.ask('pane-a', 'start')).code
  main.git('commit', '-q', '--allow-empty', '-m', 'своё')
  expect(await start()).toBe(5)
  main.git('commit', '-q', '-m', 'готово', 'a.txt')
  expect(await start()).toBe(5)
  main.git('clean', '-fq')
  expect([await start(), main.git('show', 'HEAD:a.txt'), main.git('status', '--porcelain')]).toEqual([
    0,
    'начато',
    ' M b.txt',
  ])
})

test('what the user took out of the history is not released again, and the agent hears of it', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.commit({ 'bad.txt': 'пароль' }, 'плохая мысль')
  await app.ask('pane-a', 'start')
  main.git('reset', '-q', '--hard', 'HEAD~1')

  const nothing = await app.ask('pane-a', 'start')
  expect([nothing.code, main.has('bad.txt'), copy.has('bad.txt')]).toEqual([0, false, false])
  expect(nothing.text).toMatch(/^ГОТОВО: новых изменений нет\.\n.*убрали.*плохая мысль/)
  copy.write({ 'good.txt': '' })
  expect((await app.ask('pane-a', 'start', { note: 'хорошая' })).code).toBe(0)
  expect(subjects(main)).toEqual(['хорошая', 'начало'])
})

test('an agent hears what the user took out of its work also when he has written to it since, but not what it has brought back', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  for (const name of ['форма', 'страница']) {
    copy.write({ [`${name}.txt`]: name })
    copy.git('add', '-A')
    copy.git('commit', '-q', '-m', name, LONG_AGO)
  }
  await app.ask('pane-a', 'start')
  await app.ask('pane-a', 'done')
  const other = await app.launch('pane-b')
  main.git('reset', '-q', '--hard', 'HEAD~2')
  for (const paneId of ['pane-a', 'pane-b']) {
    app.beginTurn(paneId)
    await app.ask(paneId, 'abort') // comes after it
  }
  expect(copy.has('страница.txt')).toBe(false)
  copy.commit({ 'форма.txt': 'форма' }, 'снова форма')
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toMatch(/убрали, снова оно не выпущено: \w+ страница\. /)
  expect((await app.ask('pane-a', 'start')).text).not.toContain('убрали')
  await app.ask('pane-a', 'done')
  other.write({ 'other.txt': '' })
  const { code, text: heard } = await app.ask('pane-b', 'start')
  expect([code, heard]).toEqual([0, expect.not.stringContaining('убрали')])
})

test('an agent hears what the user took out of its own work also when he has since taken out another agent’s', async () => {
  const { main, app } = await openProject()
  for (const [paneId, subject] of Object.entries({ 'pane-a': 'форма', 'pane-b': 'чужое' })) {
    const copy = await app.launch(paneId)
    copy.commit({ [subject]: '' }, subject)
    await app.ask(paneId, 'start')
    await app.ask(paneId, 'done')
    for (const take of [() => {}, () => main.git('reset', '-q', '--hard', 'HEAD~1')]) {
      take()
      app.beginTurn('pane-a')
      await app.ask('pane-a', 'abort') // comes after it
    }
  }
  expect((await app.ask('pane-a', 'start')).text).toMatch(/убрали, снова оно не выпущено: \w+ форма\. /)
})

test('an agent hears also what the user took out when its files are too many to be named at once', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  // Longer together than any command line may be.
  const folder = Array(3).fill('f'.repeat(230)).join('/')
  const files = Array.from({ length: 3200 }, (_, at) => [`${folder}/${at}.txt`, `${at}\n`])
  copy.commit(Object.fromEntries(files), 'всё заново')
  await app.ask('pane-a', 'start')
  main.git('reset', '-q', '--hard', 'HEAD~1')
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toMatch(/^ГОТОВО: новых изменений нет\.\n.*убрали.*всё заново/)
})

test('an agent hears what the user took out of the history also when its next release is refused', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.commit({ 'bad.txt': '' }, 'плохая мысль')
  await app.ask('pane-a', 'start')
  main.git('reset', '-q', '--hard', 'HEAD~1')
  main.write({ 'a.txt': 'пишу' })
  copy.write({ 'a.txt': 'агент' })
  const { code, text } = await app.ask('pane-a', 'start')
  expect([code, copy.has('bad.txt'), text]).toEqual([5, false, expect.stringMatching(/убрали.*плохая мысль/)])
})

test('an agent hears nothing of the user’s own commit that he has undone to make it anew', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.commit({ 'first.txt': '' }, 'первая')
  await app.ask('pane-a', 'start')
  await app.ask('pane-a', 'done')
  main.commit({ 'a.txt': 'правка' }, 'моя правка')
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  expect(copy.read('a.txt')).toBe('правка')
  main.git('reset', '-q', '--soft', 'HEAD^')
  copy.write({ 'second.txt': '' })
  const { code, text } = await app.ask('pane-a', 'start', { note: 'вторая' })
  expect([code, text]).toEqual([0, expect.not.stringContaining('убрали')])
  expect([subjects(main), main.git('diff', '--cached', '--name-only')]).toEqual([
    ['вторая', 'первая', 'начало'],
    'a.txt',
  ])
})

test('of commits that the user has made into one, with more in it, the agent hears only what is no longer there', async () => {
  const { main, app } = await openProject({ 'shop.js': 'price = 1\n' })
  const versions = ['price = 2\n', 'price = 2\ntax()\n', 'price = 2\ntax()\nexport {\n  debug\n}\n']
  const copy = await app.launch('pane-a')
  for (const [at, text] of versions.entries()) {
    copy.write({ 'shop.js': text })
    copy.git('commit', '-q', '-a', '-m', `черновик ${at + 1}`, LONG_AGO)
  }
  await app.ask('pane-a', 'start')
  main.git('reset', '-q', '--soft', 'HEAD~3')
  main.commit({ 'shop.js': 'price = 3\ntax()\nround()\nexport {\n  total\n}\n' }, 'цены')
  main.commit({ 'shop.js': 'price = 3\ntax()\nround()\n' }, 'без вывода')
  copy.commit({ 'new.txt': '' }, 'работа')
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toMatch(/убрали, снова оно не выпущено: \w+ черновик 3\. /)
  expect(subjects(main)).toEqual(['работа', 'без вывода', 'цены', 'начало'])
})

test('of commits that the agent has made in the same second it hears which one the user took out', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  for (const name of ['плохая', 'хорошая']) {
    copy.write({ [`${name}.txt`]: name })
    copy.git('add', '-A')
    copy.git('commit', '-q', '-m', name, LONG_AGO)
  }
  await app.ask('pane-a', 'start')
  main.git('rebase', '-q', '--onto', 'HEAD~2', 'HEAD~1')
  copy.commit({ 'new.txt': '' }, 'работа')
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toMatch(/убрали, снова оно не выпущено: \w+ плохая\. /)
  expect(subjects(main)).toEqual(['работа', 'хорошая', 'начало'])
})

test('an agent hears of nothing taken out where a new lock file is too long to look behind it', async () => {
  const { main, app } = await openProject({ 'package-lock.json': 'one\n', 'shop.js': 'price = 1\n' })
  const copy = await app.launch('pane-a')
  copy.commit({ 'package-lock.json': 'two\n', 'shop.js': 'price = 2\n' }, 'цены')
  await app.ask('pane-a', 'start')
  main.git('reset', '-q', '--soft', 'HEAD~1')
  main.commit({ 'package-lock.json': 'three\n'.repeat(500_000), 'shop.js': 'price = 2\ntax()\n' }, 'цены и налоги')
  copy.commit({ 'new.txt': '' }, 'работа')
  const { code, text } = await app.ask('pane-a', 'start')
  expect([code, text]).toEqual([0, expect.not.stringContaining('убрали')])
})

test('an agent hears of nothing taken out where the user fetches only the end of the history', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.commit({ 'shop.js': 'price = 1\n' }, 'цены')
  await app.ask('pane-a', 'start')
  main.commit({ 'shop.js': 'price = 1\ntax()\n' }, 'налоги')
  main.git('clone', '-q', '--bare', '.', '../origin')
  main.git('fetch', '-q', '--depth=1', `file://${main.home}/origin`, 'main')
  main.git('reset', '-q', '--hard', 'FETCH_HEAD')
  copy.commit({ 'new.txt': '' }, 'работа')
  const { code, text } = await app.ask('pane-a', 'start')
  expect([code, text]).toEqual([0, expect.not.stringContaining('убрали')])
})

test('commits of the agent stay his own after a rebase of the user’s, whatever a tool has written anew in the copy', async () => {
  const types = (folder: string) => `/// <reference types="next" />\nimport "./${folder}/types/routes.d.ts";\n`
  const { main, app } = await openProject({ 'next-env.d.ts': types('.next') })
  main.commit({ 'b.txt': '' }, 'его')
  const copy = await app.launch('pane-a')
  copy.commit({ 'one.txt': '' }, 'раз')
  copy.commit({ 'two.txt': '' }, 'два')
  copy.write({ 'next-env.d.ts': types('.next/dev') })
  main.git('commit', '-q', '--amend', '-m', 'его, иначе', LONG_AGO)
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(subjects(main)).toEqual(['два', 'раз', 'его, иначе', 'начало'])
})

test('what is released in a repository of git svn stands on the latest revision, where that looks for it', async () => {
  const { main, app } = await openProject()
  main.git('config', 'svn-remote.svn.url', 'https://svn.example.invalid')
  const copy = await app.launch('pane-a')
  copy.commit({ 'b.txt': '' }, 'работа')
  main.commit({ 'c.txt': '' }, 'ревизия коллеги')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(subjects(main, '--first-parent')).toEqual(['работа', 'ревизия коллеги', 'начало'])

  copy.commit({ 'a.txt': 'от агента\n' }, 'своё')
  main.commit({ 'a.txt': 'от коллеги\n' }, 'ещё ревизия')
  expect((await app.ask('pane-a', 'start')).code).toBe(4)
  copy.commit({ 'a.txt': 'от обоих\n' }, 'объединено')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(subjects(main, '--first-parent', '-3')).toEqual(['своё', 'ещё ревизия', 'работа'])
  expect(main.read('a.txt')).toBe('от обоих\n')
})

test('after a pull with rebase the agent resolves only what it has changed since, and one commit is its result', async () => {
  const { main, app } = await openProject({ 'price.txt': 'price 1\n', 'draft.txt': '' })
  main.git('config', 'merge.ff', 'only')
  const copy = await app.launch('pane-a')
  copy.commit({ 'price.txt': 'price 2\n' }, 'цена 2')
  await app.ask('pane-a', 'start')

  main.git('checkout', '-q', '-b', 'origin', 'HEAD~1')
  main.commit({ 'colleague.txt': '' }, 'коллега')
  main.git('rebase', '-q', 'origin', 'main')
  main.commit({ 'price.txt': 'price 3\n' }, 'цена 3')

  copy.commit({ 'new.txt': '1' }, 'новый файл')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.read('price.txt'), copy.read('price.txt')]).toEqual(['price 3\n', 'price 3\n'])
  expect(subjects(main)).toEqual(['новый файл', 'цена 3', 'цена 2', 'коллега', 'начало'])

  main.git('commit', '-q', '--amend', '-m', 'новый файл, исправлено')
  main.commit({ 'a.txt': 'от коллеги\n' }, 'правка')
  main.write({ 'draft.txt': 'не дописа' })
  copy.commit({ 'a.txt': 'от агента\n' }, 'своё')
  const conflict = await app.ask('pane-a', 'start')
  expect([conflict.code, conflict.text]).toEqual([4, expect.stringContaining(':\n  a.txt\n')])
  copy.write({ 'a.txt': 'от обоих\n' })
  copy.git('add', '-A')
  copy.git('commit', '-q', '--no-edit')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(subjects(main, '-3')).toEqual(['своё', 'правка', 'новый файл, исправлено'])
  expect([main.read('a.txt'), main.git('status', '--porcelain')]).toEqual(['от обоих\n', ' M draft.txt'])
  expect(copy.read('draft.txt')).toBe('не дописа')
})

test.each([
  ['without work', ''],
  ['with work of its own', 'работа'],
  ['with loose work in the same file', 'правка'],
  ['in which its agent then commits', 'позже'],
])('what the user amends stays in the project where his tool has moved the branch of a copy %s', async (_, work) => {
  const { main, app } = await openProject()
  main.commit({ 'b.txt': 'начато\n' }, 'его')
  const copy = await app.launch('pane-a')
  if (work === 'работа') copy.commit({ 'new.txt': '' }, work)
  if (work === 'правка') copy.write({ 'b.txt': 'начато\nагентом\n' })
  main.write({ 'b.txt': 'его строка\nи ещё\nи ещё\nначато\n' })
  main.git('commit', '-q', '-a', '--amend', '-m', 'его, исправлено')
  const rebased = folderAt(`${main.home}/rebased`)
  main.git('worktree', 'add', '-q', '--detach', rebased.root)
  if (work === 'работа') rebased.git('cherry-pick', copy.git('rev-parse', 'HEAD'))
  main.git('update-ref', `refs/heads/${copy.git('branch', '--show-current')}`, rebased.git('rev-parse', 'HEAD'))
  if (work === 'позже') copy.commit({ 'new.txt': '' }, work)

  expect((await app.ask('pane-a', 'start', { note: work })).code).toBe(0)
  expect(main.read('b.txt')).toBe(`его строка\nи ещё\nи ещё\nначато\n${work === 'правка' ? 'агентом\n' : ''}`)
  expect(subjects(main)).toEqual([...(work ? [work] : []), 'его, исправлено', 'начало'])
  expect(copy.git('status', '--porcelain')).toBe('')
})

test('for which branch the copy of an older version was begun, git’s journal tells', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.commit({ 'new.txt': '' }, 'работа')
  main.git('switch', '-q', '-c', 'hotfix')
  const data = folderAt(main.home)
  const { copies } = JSON.parse(data.read('.data/pane-copies.json'))
  const [{ target, base, ...old }] = copies
  data.write({ '.data/pane-copies.json': JSON.stringify({ version: 1, copies: [old] }) })

  const next = await startCopies(main.root)
  next.running.add('pane-a')
  expect(target).toBe('main')
  expect((await next.ask('pane-a', 'start')).text).toContain(
    'начата для ветки main, а в основной папке сейчас выбрана hotfix',
  )
  main.git('switch', '-q', 'main')
  expect((await next.ask('pane-a', 'start')).code).toBe(0)
  expect(subjects(main)).toEqual(['работа', 'начало'])
})

test('a release goes nowhere but to the branch that was named, and follows one that became another', async () => {
  const { main, app } = await openProject()
  main.git('branch', 'release-1.0')
  main.git('switch', '-q', '-c', 'feature')
  const copy = await app.launch('pane-a')
  copy.commit({ 'new.txt': '' }, 'работа')
  const start = (branch?: string) => app.ask('pane-a', 'start', { note: 'готово', branch })
  const named = await start('release-1.0')
  expect([named.code, named.text]).toEqual([5, expect.stringContaining('повтори эту же команду')])
  expect((await start('нет-такой')).text).toContain(
    'ветки нет-такой в проекте нет, а в основной папке сейчас выбрана feature.',
  )

  main.git('switch', '-q', 'main')
  main.git('merge', '-q', 'feature')
  main.git('branch', '-q', '-d', 'feature')
  expect((await start()).text).toContain('(ветка main, ')
  expect(subjects(main)).toEqual(['работа', 'начало'])
})

test('work goes to the branch that has another name since, also when that was rewritten', async () => {
  const { main, app } = await openProject()
  main.commit({ 'b.txt': '' }, 'черновик')
  const copy = await app.launch('pane-a')
  copy.commit({ 'new.txt': '' }, 'работа')
  main.git('branch', '-m', 'trunk')
  main.git('commit', '-q', '--amend', '-m', 'готово')
  expect((await app.ask('pane-a', 'start')).text).toContain('(ветка trunk, ')
  expect(subjects(main)).toEqual(['работа', 'готово', 'начало'])
})

test('an agent hears how the user’s branch is sent: not into the one from which he has begun it, nor past a pull request', async () => {
  const { main, app } = await openProject()
  main.git('remote', 'add', 'origin', main.home)
  main.git('update-ref', 'refs/remotes/origin/main', 'HEAD')
  main.git('branch', '-q', '-u', 'origin/main')
  await app.launch('pane-a')
  expect((await app.ask('pane-a', 'start')).text).toContain('только pull request: открой его из копии')
  main.git('switch', '-q', '-c', 'PROJ-2', 'origin/main')
  expect((await app.ask('pane-a', 'start')).text).toContain('Ветка PROJ-2 связана с origin/main: туда')
  main.git('update-ref', 'refs/remotes/origin/trunk', 'HEAD')
  main.git('update-ref', '-d', 'refs/remotes/origin/main')
  expect((await app.ask('pane-a', 'start')).text).toContain('Ветки origin/main на сервере больше нет')
})

test('who deploys an agent’s work hears what else goes live with it, and of nothing that is there already', async () => {
  const { main, app } = await openProject()
  main.git('remote', 'add', 'origin', main.home)
  main.commit({ 'sent.txt': '' }, 'отправлено')
  main.git('update-ref', 'refs/remotes/origin/main', 'HEAD')
  main.git('branch', '-q', '-u', 'origin/main')
  // The server has it under another name.
  main.git('commit', '-q', '--amend', '-m', 'отправлено иначе')
  const copy = await app.launch('pane-a')
  copy.commit({ 'fix.txt': '' }, 'срочная правка')
  expect((await app.ask('pane-a', 'start')).text).not.toContain('Выкатка возьмёт')
  main.git('update-ref', 'refs/remotes/origin/main', 'HEAD')
  main.git('switch', '-q', '-c', 'report')
  main.commit({ 'report.txt': '' }, 'отчёт не готов')
  main.git('switch', '-q', 'main')
  main.git('merge', '-q', '--no-ff', '--no-edit', 'report')
  main.write({ 'a.txt': 'не дописано' })
  copy.commit({ 'next.txt': '' }, 'ещё правка')
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toMatch(/попадут и они: a\.txt\. .*спроси его/)
  expect(text).toMatch(/ нет в origin\/main: отчёт не готов\. .*спроси его/)

  // The user may answer tomorrow.
  const [, note = expect.fail(text)] = /нужен ответ пользователя, .* done --failed "(.*?)"/.exec(text) ?? []
  await app.ask('pane-a', 'done', { failed: true, note })
  expect((await app.ask('pane-b', 'status')).text).toContain('Очередь выпуска свободна')
  expect((await app.ask('pane-a', 'start')).text).toMatch(/^ГОТОВО: .*\n1\) Выкати/s)
})

test('what a colleague has taken out of the branch on the server doesn’t come back with an agent’s work', async () => {
  const { main, app } = await openProject()
  main.commit({ 'debug.txt': '' }, 'отладка')
  main.commit({ 'cart.txt': '' }, 'корзина')
  const server = `${main.home}/server`
  main.git('clone', '-q', '--bare', main.root, server)
  main.git('remote', 'add', 'origin', server)
  main.git('fetch', '-q')
  main.git('branch', '-q', '-u', 'origin/main')
  const copy = await app.launch('pane-a')
  copy.commit({ 'fix.txt': '' }, 'исправление')
  const { text } = await app.ask('pane-a', 'start')
  const isRewritten = () => {
    const [former, present] = [...text.matchAll(/git (merge-base .*?)(?: называет|,)/g)].map(([, said = '']) =>
      copy.git(...said.split(' ')),
    )
    return former !== present
  }
  const colleague = folderAt(`${main.home}/colleague`)
  main.git('clone', '-q', server, colleague.root)
  colleague.commit({ 'more.txt': '' }, 'ещё')
  colleague.git('push', '-q')
  copy.git('fetch', '-q')
  expect(isRewritten()).toBe(false)
  colleague.git('rebase', '-q', '--onto', 'HEAD~3', 'HEAD~2')
  colleague.git('push', '-q', '--force')
  copy.git('fetch', '-q')
  expect(isRewritten()).toBe(true)

  copy.commit({ 'next.txt': '' }, 'дальше')
  main.git(...(/в основной папке git (pull .*?)\. /.exec(text)?.[1]?.split(' ') ?? expect.fail(text)))
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  main.git('push', '-q')
  expect(subjects(main, 'origin/main')).toEqual(['дальше', 'исправление', 'ещё', 'корзина', 'начало'])
  expect([main.has('debug.txt'), copy.has('debug.txt')]).toEqual([false, false])
})

test('branches that an agent checks out stay as it leaves them, without the user’s edits and with nothing of others', async () => {
  const { main, app } = await openProject()
  main.git('switch', '-q', '-c', 'release-1.0')
  main.commit({ 'old.txt': '' }, 'только в релизе')
  main.git('switch', '-q', 'main')
  main.write({ 'a.txt': 'недописа' })
  const copy = await app.launch('pane-a')
  copy.git('switch', '-q', 'release-1.0')
  copy.commit({ 'fix.txt': '' }, 'исправление')
  const refused = await app.ask('pane-a', 'start')
  expect([refused.code, refused.text]).toEqual([
    1,
    expect.stringContaining('выбрана ветка release-1.0, и там есть другие'),
  ])

  copy.git('switch', '-q', '-c', 'pull-request', 'main')
  copy.commit({ 'new.txt': '' }, 'новое')
  copy.write({ 'more.txt': '' })
  expect((await app.ask('pane-a', 'start', { note: 'ещё' })).text).toContain('а ветка pull-request осталась такой')
  expect([subjects(main), subjects(main, 'pull-request'), subjects(main, 'release-1.0')]).toEqual([
    ['ещё', 'новое', 'начало'],
    ['новое', 'начало'],
    ['исправление', 'только в релизе', 'начало'],
  ])
  const ownBranch = 'yelto/pane-9f285aecdca3'
  expect([copy.git('branch', '--show-current'), copy.read('a.txt')]).toEqual([ownBranch, 'недописа'])

  // One that is merged has served its turn.
  copy.git('switch', '-q', 'pull-request')
  copy.commit({ 'merged.txt': 'да' }, 'принятое')
  main.git('merge', '-q', '--squash', 'pull-request')
  main.git('commit', '-q', '-m', 'запрос на слияние')
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  expect([copy.git('branch', '--show-current'), copy.has('more.txt')]).toEqual([ownBranch, true])
})

test('an agent that does as it is told leaves the branch of its pull request to the user', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  const [, own = ''] = /git switch (yelto[^)]+)/.exec(readFileSync(copy.extras.promptFiles!.plain, 'utf8')) ?? []
  copy.git('switch', '-q', '-c', 'PROJ-1', 'main')
  copy.commit({ 'new.txt': '' }, 'работа')
  copy.git('switch', '-q', own)
  main.git('switch', '-q', 'PROJ-1')
  expect(main.has('new.txt')).toBe(true)
})

test('a release takes an open pull request along only where the user wants just that', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  const own = copy.git('branch', '--show-current')
  const request = (branch: string) => {
    copy.git('switch', '-q', '-c', branch, 'main')
    copy.commit({ [branch]: '' }, branch)
    copy.git('update-ref', `refs/remotes/origin/${branch}`, 'HEAD')
  }
  request('PROJ-1')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)

  request('PROJ-2')
  copy.write({ 'a.txt': 'без опечатки' })
  const refused = await app.ask('pane-a', 'start', { note: 'опечатка' })
  expect([refused.code, refused.text]).toEqual([1, expect.stringContaining(`git switch ${own}`)])
  copy.git('switch', '-q', own)
  expect((await app.ask('pane-a', 'start', { note: 'опечатка' })).code).toBe(0)
  expect(subjects(main)).toEqual(['опечатка', 'PROJ-1', 'начало'])
})

test('a branch that the agent has sent is released with a secret beside it, and with what the user’s branch has on the server', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.git('switch', '-q', '-c', 'PROJ-1', 'main')
  copy.commit({ 'new.txt': '' }, 'работа')
  copy.git('update-ref', 'refs/remotes/origin/PROJ-1', 'HEAD')
  copy.write({ 'key.txt': `AKIA${'Q'.repeat(16)}` })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)

  copy.git('switch', '-q', '-c', 'PROJ-2', 'main')
  copy.commit({ 'more.txt': '' }, 'ещё')
  const colleague = copy.git('commit-tree', 'main^{tree}', '-p', 'main', '-m', 'коллега')
  copy.git('update-ref', 'refs/remotes/origin/main', colleague)
  copy.git('rebase', '-q', 'origin/main')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(subjects(main)).toEqual(['ещё', 'коллега', 'работа', 'начало'])
})

test('an agent that is to release its whole pull request with the latest changes learns how', async () => {
  const { main, app } = await openProject()
  main.write({ 'a.txt': 'недописа' })
  const copy = await app.launch('pane-a')
  copy.git('switch', '-q', '-c', 'PROJ-1', 'main')
  copy.commit({ 'new.txt': '1' }, 'раз')
  copy.git('update-ref', 'refs/remotes/origin/PROJ-1', 'HEAD')
  copy.commit({ 'new.txt': '2' }, 'два')
  const { text } = await app.ask('pane-a', 'start')
  for (const [, command = ''] of text.matchAll(/git ((?:switch|merge) [\w/-]+)/g)) copy.git(...command.split(' '))
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.read('new.txt'), main.read('a.txt')]).toEqual(['2', 'недописа'])
})

test('an agent that has come back from its pull request doesn’t hear that this is in the main folder', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  const own = copy.git('branch', '--show-current')
  copy.git('switch', '-q', '-c', 'PROJ-1', 'main')
  copy.commit({ 'new.txt': '' }, 'работа')
  copy.git('switch', '-q', own)
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toMatch(/^ГОТОВО: новых изменений нет\.\n.*git merge PROJ-1/)

  // The same work as released, on what the server has beside it.
  main.git('cherry-pick', 'PROJ-1')
  const colleague = copy.git('commit-tree', 'main~^{tree}', '-p', 'main~', '-m', 'коллега')
  copy.git('update-ref', 'refs/remotes/origin/main', colleague)
  copy.git('rebase', '-q', 'origin/main', 'PROJ-1')
  copy.git('switch', '-q', own)
  const isThere = /^ГОТОВО: новых изменений нет — твоя работа уже/
  expect((await app.ask('pane-a', 'start')).text).toMatch(isThere)

  // A branch at which the agent has only looked is none of his.
  copy.git('branch', 'release-1.0', copy.git('commit-tree', 'main^{tree}', '-p', 'main', '-m', 'релиз'))
  for (const branch of ['release-1.0', own]) copy.git('switch', '-q', branch)
  expect((await app.ask('pane-a', 'start')).text).toMatch(isThere)
  // Nor does a fix for it belong in the main folder.
  copy.git('switch', '-q', '-c', 'backport', 'release-1.0')
  copy.commit({ 'fix.txt': '' }, 'исправление')
  copy.git('switch', '-q', own)
  expect((await app.ask('pane-a', 'start')).text).toMatch(isThere)
})

test('after its pull request was squashed a copy follows the user to his next branch', async () => {
  const { main, app } = await openProject()
  main.write({ 'a.txt': 'недописа' })
  const copy = await app.launch('pane-a')
  const own = copy.git('branch', '--show-current')
  copy.commit({ 'new.txt': '1' }, 'раз')
  copy.commit({ 'new.txt': '2' }, 'два')
  main.git('restore', 'a.txt')
  // He begins it at the server's, and leaves his `main` as it was.
  main.git('switch', '-q', '-c', 'next')
  main.commit({ 'colleague.txt': '' }, 'коллега')
  copy.git('switch', '-q', '-c', 'PROJ-1', 'next')
  copy.git('cherry-pick', `${own}~2..${own}`)
  // The agent has looked at something else meanwhile.
  copy.git('switch', '-q', '--detach', 'main')
  copy.git('switch', '-q', '-')
  main.git('merge', '-q', '--squash', 'PROJ-1')
  main.git('commit', '-q', '-m', 'запрос на слияние')
  main.commit({ 'later.txt': '' }, 'позже')
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  expect([copy.git('branch', '--show-current'), copy.has('later.txt')]).toEqual([own, true])
})

test('an agent that commits and begins a pull request while its copy is looked at loses neither', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  const own = copy.git('branch', '--show-current')
  vi.mocked(releasableWork).mockImplementationOnce(async () => {
    copy.commit({ 'new.txt': '' }, 'работа')
    copy.git('switch', '-q', '-c', 'PROJ-1', 'main')
    return { files: 0, commits: 0 }
  })
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  expect([copy.git('branch', '--show-current'), subjects(main, own)]).toEqual(['PROJ-1', ['работа', 'начало']])
})

test('an agent stays on the branch of a pull request that it looks at once more, after others have gone on with it', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  const own = copy.git('branch', '--show-current')
  for (const before of ['main', 'pr-341']) {
    copy.git('switch', '-q', own)
    main.git('branch', '-f', 'pr-341', main.git('commit-tree', 'main^{tree}', '-p', before, '-m', 'от незнакомца'))
    copy.git('switch', '-q', 'pr-341')
  }
  main.commit({ 'next.txt': '' })
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  expect(copy.git('branch', '--show-current')).toBe('pr-341')
})

test.each([true, false])(
  'a conflict with a commit that the user amends is resolved once (amended before: %s)',
  async (before) => {
    const { main, app } = await openProject()
    main.commit({ 'b.txt': '' }, 'его')
    main.write({ 'b.txt': 'позже' })
    const copy = await app.launch('pane-a')
    copy.write({ 'a.txt': 'агент' })
    main.write({ 'a.txt': 'он' })
    main.git('commit', '-q', '-a', ...(before ? ['--amend'] : []), '-m', 'его ещё')
    expect((await app.ask('pane-a', 'start')).code).toBe(4)
    copy.commit({ 'a.txt': 'оба' }, 'вместе')
    main.git('commit', '-q', '--amend', '-m', 'его иначе')
    expect((await app.ask('pane-a', 'start')).code).toBe(0)
    expect([main.read('a.txt'), main.read('b.txt')]).toEqual(['оба', 'позже'])
    expect(subjects(main)).toEqual(['Работа окна', 'его иначе', ...(before ? [] : ['его']), 'начало'])
  },
)

test('files that every checkout shows as changed hold up neither a copy nor its release, nor its end', async () => {
  const old = 'раз\r\nдва\r\n'
  const names = ['user.txt', 'agent.txt', 'rest.txt']
  const { main, app } = await openProject(Object.fromEntries(names.map((name) => [name, old])))
  main.write({ '.gitattributes': '*.txt text\n' })
  main.git('add', '.gitattributes')
  main.git('commit', '-q', '-m', 'правила')
  const copy = await app.launch('pane-a')
  // Git looks again.
  for (const folder of [main, copy]) for (const name of names) utimesSync(folder.path(name), 1, 1)
  main.write({ 'user.txt': 'раз\nтри\n' })
  main.git('commit', '-q', '--only', '-m', 'его', 'user.txt')
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  expect(copy.read('user.txt')).toBe('раз\nтри\n')

  copy.write({ 'agent.txt': 'раз\r\nагент\r\n' })
  expect([(await app.ask('pane-a', 'start')).code, main.read('agent.txt')]).toEqual([0, 'раз\nагент\n'])
  await app.closeAll()
  expect(copy.has('.')).toBe(false)
})

test('a copy without work of its own has what the user has done since, when the next turn begins', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.commit({ 'b.txt': 'раз' }, 'выпущенное')
  for (const command of ['start', 'done']) await app.ask('pane-a', command)
  main.write({ 'b.txt': 'два' })
  main.git('commit', '-q', '-a', '--amend', '-m', 'исправленное')
  main.write({ 'a.txt': 'недописа' })
  utimesSync(copy.path('b.txt'), 1, 1) // a build has written the same once more
  app.beginTurn('pane-a')
  // It comes after the update.
  expect((await app.ask('pane-a', 'start')).text).toMatch(/^ГОТОВО: новых изменений нет — /)
  expect([copy.read('b.txt'), copy.read('a.txt')]).toEqual(['два', 'недописа'])

  copy.write({ 'c.txt': 'своё' })
  main.commit({ 'd.txt': '' })
  app.endTurn('pane-a')
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  expect([copy.has('d.txt'), copy.read('c.txt')]).toEqual([false, 'своё'])
})

test('an agent hears with the user’s message, and once, that its copy goes to the branch that he has chosen since', async () => {
  const { main, app } = await openProject()
  main.git('branch', 'hotfix/pay')
  const copy = await app.launch('pane-a')
  const note = folderAt(join(main.home, '.data/pane-prompts'))
  /** What the hook finds when it has told of the message, and then removes. */
  const heard = () => {
    app.beginTurn('pane-a')
    const text = note.has('pane-a.branch.txt') ? note.read('pane-a.branch.txt') : ''
    rmSync(note.path('pane-a.branch.txt'), { force: true })
    app.endTurn('pane-a')
    return text
  }
  copy.commit({ 'discounts.py': '' }, 'скидки')
  for (const command of ['start', 'done']) await app.ask('pane-a', command)
  expect(heard()).toBe('')
  main.git('switch', '-q', 'hotfix/pay')
  expect(heard()).toContain('ветку hotfix/pay вместо main. Если у тебя нет невыпущенной работы, копия')
  await app.ask('pane-a', 'abort')
  expect([copy.has('discounts.py'), heard()]).toEqual([false, ''])
  copy.write({ 'pay.py': '' })
  main.git('switch', '-q', 'main')
  expect([heard(), heard()]).toEqual([expect.stringContaining('ветку main вместо hotfix/pay'), ''])
  await app.ask('pane-a', 'abort')
})

const WITH_REPORTS = { '.gitignore': 'deps/\ndist/\n.env\nreport/\n*.log\n', 'apps/web/.gitignore': 'shots/\n' }

test('reports and logs that an older branch doesn’t ignore are no work of the agent’s, and hold its copy nowhere', async () => {
  const { main, app } = await openProject()
  main.git('branch', 'release-1.0')
  main.commit(WITH_REPORTS, 'отчёты')
  const copy = await app.launch('pane-a')
  copy.write({ 'report/index.html': 'отчёт', 'apps/web/shots/1.png': '' })
  const goTo = async (branch: string) => {
    main.git('switch', '-q', branch)
    app.endTurn('pane-a')
    app.beginTurn('pane-a')
    await app.ask('pane-a', 'abort')
    return copy.read('.gitignore').includes('report/')
  }
  expect(await goTo('release-1.0')).toBe(false)
  copy.write({ 'fix.txt': '', 'test.log': 'журнал' })
  expect((await app.ask('pane-a', 'start')).text).toContain('report/ (в проекте не под Git)')
  expect(main.committed()).toEqual(['.gitignore', 'a.txt', 'fix.txt'])
  expect(await goTo('main')).toBe(true)
  expect(await goTo('release-1.0')).toBe(false)
  await app.closeAll()
  const kept = folderAt(join(main.home, 'trash'))
  expect([copy.has('.'), kept.read('report/index.html'), kept.read('test.log')]).toEqual([false, 'отчёт', 'журнал'])
})

test('the rules of .gitignore hold on where another git is at work while the copy is taken to a branch without them', async () => {
  const { main, app } = await openProject()
  main.git('branch', 'release-1.0')
  main.commit(WITH_REPORTS, 'отчёты')
  main.git('switch', '-q', '--orphan', 'gh-pages')
  main.commit({ 'index.html': '' }, 'сайт')
  main.git('switch', '-q', 'main')
  const copy = await app.launch('pane-a')
  copy.write({ 'report/index.html': 'отчёт' })
  const [record] = JSON.parse(folderAt(main.home).read('.data/pane-copies.json')).copies
  const lock = copy.git('rev-parse', '--git-path', 'index.lock')
  for (const branch of ['release-1.0', 'main', 'gh-pages', 'main']) {
    main.git('switch', '-q', branch)
    writeFileSync(lock, '')
    await expect(followProject(record, async () => {})).rejects.toThrow('index.lock')
    rmSync(lock)
    await followProject(record, async () => {})
    expect([branch, copy.git('rev-parse', 'HEAD'), await unreleasedWork(record)]).toEqual([
      branch,
      main.head(),
      { files: 0, commits: 0 },
    ])
  }
})

test('reports stay out of an older branch also when it was a release that has brought the copy there', async () => {
  const { main, app } = await openProject()
  main.git('branch', 'release-1.0')
  main.commit(WITH_REPORTS, 'отчёты')
  const copy = await app.launch('pane-a')
  copy.write({ 'report/index.html': 'отчёт', 'fix.txt': '', 'key.txt': `AKIA${'Q'.repeat(16)}` })
  main.git('switch', '-q', 'release-1.0')
  main.commit({ 'key.txt': '' })
  const release = () => app.ask('pane-a', 'start', { branch: 'release-1.0' })
  expect((await release()).text).toContain('мешает выпуску: key.txt')
  rmSync(copy.path('key.txt'))
  await release()
  copy.write({ 'more.txt': '' })
  await app.ask('pane-a', 'start')
  expect(main.committed()).toEqual(['.gitignore', 'a.txt', 'fix.txt', 'key.txt', 'more.txt'])
})

test.each<[how: string, takeOut: (main: TestFolder) => void]>([
  [
    'on a new branch',
    (main) => {
      main.git('switch', '-q', '-c', 'fix')
      main.commit({ '.gitignore': 'deps/\n' })
    },
  ],
  [
    'by amending the commit that had it',
    (main) => {
      main.write({ '.gitignore': 'deps/\n' })
      main.git('commit', '-q', '-a', '--amend', '--no-edit')
    },
  ],
])('a file is released once the user has taken its folder out of .gitignore %s', async (_how, takeOut) => {
  const { main, app } = await openProject({ '.gitignore': 'deps/\n' })
  main.commit({ '.gitignore': 'deps/\nlib/\n', 'b.txt': '' })
  const copy = await app.launch('pane-a')
  copy.write({ 'lib/util.ts': 'export const a = 1\n' })
  takeOut(main)
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  await app.ask('pane-a', 'start')
  expect(main.committed()).toContain('lib/util.ts')
})

test('an agent whose folder the user’s other branch lacks still has one to work in, and waits for a branch without a commit', async () => {
  const main = testRepo({ 'a.txt': '' })
  main.git('branch', 'release-1.0')
  main.commit({ 'apps/web/index.html': '' }, 'сайт')
  const app = await startCopies(main.path('apps/web'))
  const web = await app.launch('pane-a', { cwd: main.path('apps/web') })
  const goTo = async (...branch: string[]) => {
    main.git('switch', '-q', ...branch)
    app.beginTurn('pane-a')
    await app.ask('pane-a', 'abort')
    app.endTurn('pane-a')
  }
  await goTo('release-1.0')
  expect([web.has('.'), web.has('index.html')]).toEqual([true, false])
  await goTo('--orphan', 'gh-pages')
  expect((await app.ask('pane-a', 'start')).text).toContain('ветка gh-pages, в которой ещё нет коммитов')
  await goTo('main')
  expect(web.has('index.html')).toBe(true)
})

test('an agent that has amended the project’s only commit hears how to release its work', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  main.commit({ 'users.txt': '' }, 'его')
  copy.write({ 'new.txt': '' })
  copy.git('add', '-A')
  copy.git('commit', '-q', '--amend', '-m', 'работа')
  const [, way = ''] = /git (reset --soft \w+)/.exec((await app.ask('pane-a', 'start')).text) ?? []
  copy.git(...way.split(' '))
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.committed()).toEqual(['.gitignore', 'a.txt', 'new.txt', 'users.txt'])
})

test('an agent that has renamed its branch can release, and that branch stays', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.git('branch', '-m', 'feature/x')
  copy.commit({ 'new.txt': '' }, 'работа')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([subjects(main), subjects(main, 'feature/x')]).toEqual(Array(2).fill(['работа', 'начало']))
})
