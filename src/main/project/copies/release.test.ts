import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readdirSync, readFileSync, readlinkSync, rmSync, symlinkSync, utimesSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { transformWithOxc } from 'vite'
import { expect, onTestFinished, test, vi } from 'vitest'
import { gitToTrust } from '#main/base/git'
import { folderAt, initRepo, ODD_NAMES, testRepo } from '#main/base/git/testing'
import { trustFolder } from '#main/base/trust'
import { pathKey, platform } from '#shared/platform'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { ReleaseLocks } from './release-locks.ts'
import { blockedReply } from './replies.ts'
import releaseScript from './scripts/release.mjs?raw'
import { openProject, startCopies } from './testing.ts'

const WAIT = { timeout: 60_000 }

test('panes release in turn, and the second brings the work of both, with no git identity anywhere', async () => {
  const { main, app } = await openProject({ '.yelto/release.md': ' make deploy \n' }, '-мой проект\n2')
  main.git('config', 'merge.ff', 'only')
  main.git('config', 'branch.main.mergeOptions', '--squash')
  const [first, second] = await Promise.all([app.launch('pane-a'), app.launch('pane-b')])
  const instructions = () => readFileSync(first.extras.promptFiles?.plain ?? '', 'utf8')
  expect(instructions()).toContain('спроси у пользователя имя и почту')
  first.write(Object.fromEntries(ODD_NAMES.map((name) => [name, 'от первого'])))
  second.write({ 'b.txt': 'от второго' })

  const ready = await app.ask('pane-a', 'start', { note: '-первое' })
  expect(ready.text).toContain(
    'снова start.\nПравила выкатки проекта (.yelto/release.md):\nmake deploy\n\n   В основной',
  )
  expect(ready.text).toContain('записана не на него')
  expect(ready.text).toMatch(/ИЗ ОСНОВНОЙ ПАПКИ .* Если из основной папки запущен dev-сервер, .* собирай в копии/s)
  expect(await app.ask('pane-b', 'start')).toEqual({
    code: 3,
    text: expect.stringMatching(/^ОЧЕРЕДЬ: сейчас выпускает окно «Окно pane-a» \(уже .*Ты 1-й в очереди/),
  })
  expect((await app.ask('pane-b', 'status')).text).toMatch(
    /Не выпущено: 1 несохранённых файлов, 0 .*Ждут: Окно pane-b$/s,
  )
  expect(await app.view('pane-b')).toMatchObject({ inCopy: true, phase: 'queued', position: 1 })

  const waiting = app.ask('pane-b', 'start', { waitMs: 100_000 })
  expect((await app.ask('pane-a', 'done')).text).toBe('ВЫПУЩЕНО. Очередь выпуска освобождена.')
  expect((await waiting).text).toContain('в копию пришли выпуски других окон (1): -первое.')
  expect(main.committed()).toEqual(expect.arrayContaining([...ODD_NAMES, 'b.txt']))
  expect((await app.ask('pane-b', 'start')).text).toMatch(/^ГОТОВО: новых изменений нет/)

  vi.stubEnv('GIT_AUTHOR_NAME', 'Анна')
  vi.stubEnv('GIT_AUTHOR_EMAIL', 'anna@example.invalid')
  await app.launch('pane-a')
  expect(instructions()).not.toContain('спроси у пользователя имя и почту')
  for (const name of ['GIT_AUTHOR_NAME', 'GIT_AUTHOR_EMAIL']) vi.stubEnv(name, undefined)

  main.git('config', 'user.name', 'Анна')
  main.git('config', 'user.email', 'anna@example.invalid')
  await app.launch('pane-a')
  expect(instructions()).not.toContain('спроси у пользователя имя и почту')

  for (const paneId of ['pane-a', 'pane-b']) app.exit(paneId)
  expect([(await app.view('pane-a'))?.phase, (await app.view('pane-b'))?.phase]).toEqual(['released', undefined])
})

test.each(['hangs up', 'aborts'])('nothing is released for a pane that %s in the queue', async (how) => {
  const { main, app } = await openProject()
  const [, second] = [await app.launch('pane-a'), await app.launch('pane-b')]
  second.write({ 'b.txt': 'не готово' })
  await app.ask('pane-a', 'start')
  let waits = true
  const start = app.ask('pane-b', 'start', { waitMs: 100_000 }, () => waits)
  await vi.waitUntil(async () => (await app.view('pane-b'))?.phase === 'queued', WAIT)

  if (how === 'hangs up') waits = false
  await Promise.all([how === 'aborts' && app.ask('pane-b', 'abort'), app.ask('pane-a', 'done')])
  expect([(await start).code, main.has('b.txt')]).toEqual([3, false])
  expect((await app.ask('pane-b', 'start')).code).toBe(0)
})

test('an agent hears which skills of its copy no release can take along', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  initRepo(copy.path('.claude/skills/cloned'), { 'SKILL.md': '' })
  symlinkSync(main.home, copy.path('.claude/skills/linked'))
  copy.write({ 'a.txt': 'работа' })
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain('.claude/skills/cloned/ (отдельный репозиторий)')
  expect(text).toContain('.claude/skills/linked (ссылка наружу)')
})

test('a merge that was left open in the copy does not hold up its release', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  main.git('commit', '--allow-empty', '-m', 'пусто')
  copy.git('merge', '--no-ff', '--no-commit', main.git('rev-parse', 'HEAD').trim())
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
})

test('a conflict stays in the copy and keeps the turn until it is resolved, and no word of the agent makes it a release', async () => {
  const { main, app } = await openProject({ 'общий файл.txt': 'было\n' })
  const [first, second] = [await app.launch('pane-a'), await app.launch('pane-b')]
  first.write({ 'общий файл.txt': 'первый\n' })
  second.write({ 'общий файл.txt': 'второй\n' })
  await app.ask('pane-a', 'start')
  await app.ask('pane-a', 'done')

  for (let asked = 0; asked < 2; asked++) {
    const { code, text } = await app.ask('pane-b', 'start', { note: '"a" $(b) `c` \\' })
    expect([code, text]).toEqual([4, expect.stringMatching(/:\n {2}общий файл.txt\n(?:.+\n)*.* start "a \(b\) c "\. /)])
  }
  expect([(await app.ask('pane-a', 'start')).code, main.read('общий файл.txt')]).toEqual([3, 'первый\n'])

  // In one line with the start, which the agent has just seen fail, or after a restart, when the user wants the queue free.
  const restarted = await startCopies(main.root, undefined, { outlived: ['pane-a', 'pane-b'] })
  for (const run of [restarted, app]) {
    expect((await run.view('pane-b'))?.phase).toBe('conflict')
    expect(await run.ask('pane-b', 'done')).toEqual({ code: 1, text: expect.stringMatching(/^НЕ ВЫПУЩЕНО/) })
    expect((await run.view('pane-b'))?.phase).toBe(undefined)
  }
  await app.ask('pane-a', 'abort')

  second.write({ 'общий файл.txt': 'первый\nвторой\n' })
  second.git('add', '-A')
  second.git('commit', '--no-edit', '--cleanup=strip')
  expect((await app.ask('pane-b', 'start')).code).toBe(0)
  expect(main.read('общий файл.txt')).toBe('первый\nвторой\n')
  expect(main.git('log', '-1', '--format=%s')).toBe('Выпущенное другими окнами — в копию')
})

test('of a document that git can’t join the agent hears that its copy lacks the user’s version', async () => {
  const long = 'x'.repeat(999)
  const files = (by: string) => ({
    'Глава 3.docx': `PK\0${by}`,
    'a.txt': by,
    'lock.json': by,
    'gone.docx': `PK\0${by}`,
  })
  const { main, app } = await openProject({
    ...{ ...files('было'), 'Глава 4.docx': `PK\0${long}`, '.gitattributes': 'lock.json -diff\n' },
  })
  const copy = await app.launch('pane-a')
  copy.write({ ...files('агент'), 'Глава 4.docx': `PK\0${long}агент` })
  main.git('mv', 'Глава 4.docx', 'Глава 5.docx')
  main.git('rm', '-q', 'gone.docx')
  const { 'gone.docx': _, ...kept } = files('автор')
  main.commit({ ...kept, 'Глава 5.docx': `PK\0${long}автор` })
  const { code, text } = await app.ask('pane-a', 'start')
  const told = 'только твоя версия: Глава 3.docx, Глава 5.docx. Возьми версию проекта'
  expect([code, text]).toEqual([4, expect.stringContaining(told)])
  copy.git('checkout', '--theirs', '--', 'Глава 3.docx')
  expect(copy.read('Глава 3.docx')).toBe('PK\0автор')
})

const TEX_LOG = 'This is pdfTeX, Version 3.141592653-2.6-1.40.24 (TeX Live 2022)\n'

test.each([true, false])(
  'a thesis that both build holds up neither text nor release, also where git has it: %s',
  async (isTracked) => {
    const { main, app } = await openProject({
      '.gitignore': '*.log\n',
      '3.tex': 'начало',
      '5.tex': '',
      ...(isTracked && { 'main.pdf': '\0было' }),
    })
    main.write({ 'main.pdf': '\0автор 1', 'main.log': TEX_LOG })
    const copy = await app.launch('pane-a')
    copy.write({ 'main.pdf': '\0агент', 'main.log': TEX_LOG })
    main.write({ 'main.pdf': '\0автор 2', '3.tex': 'дальше' })
    app.beginTurn('pane-a')
    await app.ask('pane-a', 'abort')
    expect(copy.read('3.tex')).toBe('дальше')

    copy.write({ 'main.pdf': '\0агент 2', '5.tex': 'исправлено' })
    main.write({ 'main.pdf': '\0автор 3' })
    const { code, text } = await app.ask('pane-a', 'start')
    expect([code, text]).toEqual([0, expect.stringContaining('main.pdf (собери заново в основной папке)')])
    expect([main.read('5.tex'), main.read('main.pdf'), copy.read('main.pdf')]).toEqual([
      'исправлено',
      '\0автор 3',
      '\0агент 2',
    ])
    expect(main.git('log', '--format=%s', '--', 'main.pdf')).toBe(isTracked ? 'начало' : '')
  },
)

test.each([
  { isTracked: true, log: TEX_LOG },
  { isTracked: false, log: TEX_LOG },
  { isTracked: false, log: '' },
])('what LaTeX leaves beside a thesis without rules for it is in the way of nobody: %j', async ({ isTracked, log }) => {
  const built = (by: string) => ({
    'main.pdf': `\0${by}`,
    'main.log': `${TEX_LOG}${by}`,
    'main.aux': `\\relax \n${by}`,
    'main.xdv': `\0${by}`,
    'main.synctex.gz': `\0${by}`,
    'main.fdb_latexmk': by,
    'main.mtc12': by,
    'chapters/3.aux': `\\relax \n${by}`,
  })
  const { main, app } = await openProject({
    'chapters/3.tex': 'начало',
    '5.tex': '',
    ...(isTracked && built('было')),
  })
  main.write(built('автор 1'))
  const copy = await app.launch('pane-a')
  copy.write({ ...built('агент'), '5.tex': 'исправлено' })
  const own = { ...built('автор 2'), 'main.log': log }
  main.write({ ...own, 'chapters/3.tex': 'дальше' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  for (const [path, text] of Object.entries(own)) expect(main.read(path)).toBe(text)
  expect(main.git('show', '--format=', '--name-only').trim()).toBe('5.tex')
  expect([main.read('5.tex'), main.read('chapters/3.tex'), copy.read('main.pdf')]).toEqual([
    'исправлено',
    'дальше',
    '\0агент',
  ])
})

test('the report of the user’s own test run stays when an agent has run one test', async () => {
  const report = (tests: string) => `<style></style><p>by <a href="https://…">pytest-html</a></p>${tests}`
  const { main, app } = await openProject()
  main.write({ 'report.html': report('300 тестов'), 'page.html': 'начато' })
  const copy = await app.launch('pane-a')
  copy.write({ 'report.html': report('1 тест'), 'page.html': 'готово' })
  const { code, text } = await app.ask('pane-a', 'start')
  expect([code, text]).toEqual([0, expect.stringContaining('report.html (собери заново в основной папке)')])
  expect([main.read('report.html'), main.read('page.html')]).toEqual([report('300 тестов'), 'готово'])
})

test('a document that only the agent builds arrives, and one that nobody can build again is no build', async () => {
  const { main, app } = await openProject({ '.gitignore': '*.log\n', 'cv.pdf': '\0было', 'scan.pdf': '\0было' })
  main.write({ 'cv.log': TEX_LOG, 'scan.log': 'INFO scan.pdf saved' })
  const copy = await app.launch('pane-a')
  copy.write({ 'cv.pdf': '\0агент' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.read('cv.pdf')).toBe('\0агент')
  await app.ask('pane-a', 'done')

  copy.write({ 'scan.pdf': '\0агент' })
  main.write({ 'scan.pdf': '\0автор' })
  expect((await app.ask('pane-a', 'start')).text).toContain('ОСТАНОВЛЕНО')
  expect([main.read('scan.pdf'), copy.read('scan.pdf')]).toEqual(['\0автор', '\0агент'])
})

test('a file that a tool writes anew on both sides is no work, and is in the way of no release', async () => {
  const types = (folder: string, more = '') =>
    `/// <reference types="next" />\nimport "./${folder}/types/routes.d.ts";\n${more}`
  const { main, app } = await openProject({ 'next-env.d.ts': types('.next') })
  const copy = await app.launch('pane-a')
  copy.write({ 'next-env.d.ts': types('.next/dev') })
  main.commit({ 'a.txt': 'дальше\n' })
  app.beginTurn('pane-a')
  await app.ask('pane-a', 'abort')
  expect(copy.read('a.txt')).toBe('дальше\n')

  copy.commit({ 'next-env.d.ts': types('.next', '// обновлён\n') })
  main.write({ 'next-env.d.ts': types('.next/dev') })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.read('next-env.d.ts'), main.git('status', '--porcelain')]).toEqual([types('.next', '// обновлён\n'), ''])
})

test('a list that the user’s dev server has just gone on with is in the way of no release', async () => {
  const list = (...names: string[]) => ['// Generated by unplugin-auto-import', ...names, ''].join('\n')
  const { main, app } = await openProject({ 'auto-imports.d.ts': list('computed', 'watch') })
  const copy = await app.launch('pane-a')
  copy.write({ 'auto-imports.d.ts': list('computed', 'ref', 'watch') })
  main.write({ 'auto-imports.d.ts': list('computed', 'reactive', 'watch') })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.git('show', 'HEAD:auto-imports.d.ts')).toBe(list('computed', 'ref', 'watch').trim())
  const lines = main.read('auto-imports.d.ts').split('\n').toSorted()
  expect(lines).toEqual(list('computed', 'reactive', 'ref', 'watch').split('\n').toSorted())
})

test('an agent that is done hears of what it has changed in its copy since the release', async () => {
  const { app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': 'не собирается' })
  await app.ask('pane-a', 'start')
  copy.write({ 'b.txt': 'починено' })
  const left = 'Но в твоей копии ещё не выпущено: 1 несохранённых файлов, 0 сохранений.'
  expect((await app.ask('pane-a', 'done')).text).toContain(`ВЫПУЩЕНО. Очередь выпуска освобождена.\n${left}`)
  expect((await app.ask('pane-a', 'done')).text).toContain(`Отметка сделана.\n${left}`)
  // No release takes a key, so there is nothing to repeat.
  copy.write({ 'b.txt': 'не собирается', 'key.txt': `AKIA${'Q'.repeat(16)}` })
  expect((await app.ask('pane-a', 'done')).text).not.toContain('не выпущено')
})

test('a start that is repeated during a slow hook gets the first one’s answer, and nobody gets in between', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  await app.launch('pane-b')
  const home = folderAt(main.home)
  main.hook('pre-commit', 'echo >> ~/runs; while [ -d ~ ] && [ ! -e ~/go ]; do sleep 0.05; done')
  copy.write({ 'b.txt': '' })

  const first = app.ask('pane-a', 'start')
  await vi.waitUntil(() => home.has('runs'), WAIT)
  const later = [app.ask('pane-a', 'start'), app.ask('pane-a', 'done')]
  expect((await app.ask('pane-b', 'start')).code).toBe(3)
  home.write({ go: '' })
  expect(await Promise.all(later)).toEqual([await first, { code: 0, text: 'ВЫПУЩЕНО. Очередь выпуска освобождена.' }])
  expect([(await first).code, home.read('runs'), main.has('b.txt')]).toEqual([0, '\n', true])
})

test('after a release that failed halfway an agent’s next commit stands on none that no hook has seen', async () => {
  const { main, app } = await openProject()
  main.write({ 'a.txt': 'one\ntwo\nthree\nнача' })
  const copy = await app.launch('pane-a')
  // A key stays out of the commit, and is in the way when the user's edit is taken out of the same file.
  copy.write({ 'a.txt': `AKIA${'Q'.repeat(16)}`, 'b.txt': '' })
  const before = copy.head()
  const { code, text } = await app.ask('pane-a', 'start')
  expect([code, copy.head()]).toEqual([1, before])
  expect(text).toContain('a.txt (внутри ключ, токен или пароль)')
  copy.write({ 'a.txt': main.read('a.txt') })
  main.hook('pre-commit', 'exit 1')
  const refused = await app.ask('pane-a', 'start')
  expect(refused.code).toBe(1)
  expect(text + refused.text).not.toContain('чужие изменения')
})

test('a file with a key that has changed in the project too holds up the release, and stays as the agent has it', async () => {
  const { main, app } = await openProject({ 'win.txt': 'раз\r\n' })
  main.write({ '.gitattributes': '*.txt text\n' })
  main.git('add', '.gitattributes')
  main.git('commit', '-q', '-m', 'правила')
  const copy = await app.launch('pane-a')
  const work = `AKIA${'Q'.repeat(16)}`
  copy.write({ 'a.txt': work, 'b.txt': '' })
  main.write({ 'a.txt': 'four\n' })
  main.git('commit', '-q', '--only', '-m', 'его', 'a.txt')
  // Git takes it for changed once it looks again, and then loses loose edits when it refuses a merge.
  utimesSync(copy.path('win.txt'), 1, 1)
  const { code, text } = await app.ask('pane-a', 'start')
  expect([code, copy.read('a.txt')]).toEqual([1, work])
  expect(text).toContain('a.txt (внутри ключ, токен или пароль)')
})

test('the work of a pane that is closed while a hook runs stays in its copy', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  const home = folderAt(main.home)
  main.hook('pre-commit', 'touch ~/runs; while [ -d ~ ] && [ ! -e ~/go ]; do sleep 0.05; done')
  copy.write({ 'b.txt': '' })
  const answer = app.ask('pane-a', 'start')
  await vi.waitUntil(() => home.has('runs'), WAIT)
  app.exit('pane-a')
  home.write({ go: '' })
  expect(await answer).toEqual({ code: 5, text: expect.stringContaining('Окно закрыто') })
  expect([main.has('b.txt'), copy.has('b.txt')]).toEqual([false, true])
})

test('what the user commits while an agent releases stays in his files, and the release comes on top of it', async () => {
  const { main, app } = await openProject({ 'f.txt': 'a\nb\nc\n' })
  const text = 'mine\na\nb\nc\nloose\n'
  main.write({ 'f.txt': text })
  const copy = await app.launch('pane-a')
  copy.commit({ 'b.txt': '' }, 'работа')
  main.git('commit', '-q', '--allow-empty', '-m', 'пусто')
  main.write({ 'f.txt': 'mine\na\nb\nc\n' })
  main.git('add', 'f.txt')
  main.write({ 'f.txt': text })
  // He commits while the copy takes up the empty commit.
  const inMain = `unset $(git rev-parse --local-env-vars); cd '${main.root}'; rm .git/hooks/pre-merge-commit`
  main.hook('pre-merge-commit', `${inMain}; git -c user.name=a -c user.email=a@b commit -q -m часть`)
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.read('f.txt'), main.git('show', 'HEAD:f.txt'), main.has('b.txt')]).toEqual([text, 'mine\na\nb\nc', true])
  expect([main.git('status', '--porcelain'), main.has('.git/hooks/pre-merge-commit')]).toEqual([' M f.txt', false])
})

test.each(['index.lock', 'refs/heads/main.lock'])('a release waits while the user’s own git holds %s', async (name) => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': '' })
  const lock = `.git/${name}`
  main.write({ [lock]: '' })
  const answer = app.ask('pane-a', 'start')
  // After the first try.
  for (const isThere of [true, false]) {
    await vi.waitUntil(() => main.has('.git/yelto-write.lock') === isThere, { ...WAIT, interval: 1 })
  }
  expect(main.git('status', '--porcelain')).toBe('')
  rmSync(main.path(lock))
  expect([(await answer).code, main.has('b.txt')]).toEqual([0, true])
})

test('a release waits while another git has the agent’s copy', async () => {
  const { main, app } = await openProject()
  main.write({ 'a.txt': 'недописа' })
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': '' })
  const gitDir = folderAt(copy.git('rev-parse', '--absolute-git-dir'))
  gitDir.write({ 'index.lock': '' })
  const excludes = main.path('.git/info/exclude')
  rmSync(excludes)
  const answer = app.ask('pane-a', 'start')
  // Each try begins by writing them: the second one follows a first that has failed.
  await vi.waitUntil(() => existsSync(excludes), WAIT)
  rmSync(excludes)
  await vi.waitUntil(() => existsSync(excludes), WAIT)
  rmSync(gitDir.path('index.lock'))
  expect([(await answer).code, main.has('b.txt')]).toEqual([0, true])
})

test('a release that cannot go on says why, frees the queue and leaves the main folder alone', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'a.txt': 'из копии\n' })
  const refused = async (code: number, reason: string) => {
    expect(await app.ask('pane-a', 'start')).toEqual({ code, text: expect.stringContaining(reason) })
    expect((await app.ask('pane-a', 'status')).text).toContain('Очередь выпуска свободна.')
    expect(main.read('a.txt')).not.toBe('из копии\n')
  }
  main.hook('pre-commit', 'echo тесты упали; exit 1')
  await refused(1, 'ОШИБКА выпуска: тесты упали')
  main.hook('pre-commit', '')

  main.git('checkout', '--detach')
  await refused(5, 'ОСТАНОВЛЕНО: В основной папке не выбрана ветка (detached HEAD).')
  main.commit({ 'c.txt': '' })
  const side = main.head()
  main.git('checkout', 'main')
  main.git('merge', '--no-ff', '--no-commit', side)
  await refused(5, 'В основной папке проекта не закончено слияние')
  main.git('commit', '--no-edit')

  copy.git('-c', 'sequence.editor=sed -i s/^pick/edit/', 'rebase', '-i', 'HEAD~1')
  await refused(1, 'В копии не закончен git rebase')
  copy.git('rebase', '--abort')

  // Somebody edits the same file right after the snapshot.
  main.hook('post-merge', `echo руками > '${main.path('a.txt')}'`)
  await refused(5, 'прямо сейчас правят те же файлы (окно без своей копии или человек).\nФайлы:\n  a.txt\n')
  app.exit('pane-a')
  expect([main.read('a.txt'), (await app.view('pane-a'))?.phase]).toEqual(['руками\n', 'blocked'])
})

test('a text in Windows-1251 of which the agent has lost all Russian letters is not released, committed or not', async () => {
  const price = Buffer.from([0xd6, 0xe5, 0xed, 0xe0, 10])
  const { main, app } = await openProject()
  main.commit({ 'cart.php': price, 'menu.php': price })
  const copy = await app.launch('pane-a')
  copy.commit({ 'cart.php': `${price}Ещё\n`, 'menu.php': Buffer.concat([price, price]) })
  for (const note of ['раз', 'снова']) {
    const { code, text } = await app.ask('pane-a', 'start', { note })
    expect([code, text]).toEqual([1, expect.stringMatching(/теперь «\uFFFD».* Файлы: cart.php\n.*Исправь причину/s)])
    const restore = /git (checkout \w+ --) /.exec(text)?.[1]?.split(' ') ?? []
    copy.git(...restore, 'cart.php')
    if (note === 'раз') copy.write({ 'cart.php': `${price}Ещё\n` })
  }
  copy.write({ 'cart.php': 'Цена\n' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.read('cart.php'), main.read('menu.php')]).toEqual(['Цена\n', `${price}${price}`])
})

test('a link or a file in the place of a folder is released, unless the user has something of his own in that', async () => {
  const { main, app } = await openProject({ '.claude/skills/a.md': 'раз', 'bin/run.sh': '' })
  const copy = await app.launch('pane-a')
  for (const folder of ['.claude/skills', 'bin']) rmSync(copy.path(folder), { recursive: true })
  copy.write({ 'skills/a.md': 'раз', bin: 'файл' })
  symlinkSync('../skills', copy.path('.claude/skills'))
  main.write({ 'bin/own.sh': 'пользователь' })
  main.git('add', 'bin')
  expect((await app.ask('pane-a', 'start')).text).toContain('правят те же файлы')
  expect(main.read('bin/own.sh')).toBe('пользователь')
  main.git('rm', '-q', '-f', 'bin/own.sh')
  main.write({ '.claude/skills/own.md': 'пользователь' })
  expect((await app.ask('pane-a', 'start')).text).toContain('правят те же файлы')
  expect([main.read('.claude/skills/own.md'), main.has('bin/run.sh')]).toEqual(['пользователь', true])

  rmSync(main.path('.claude/skills/own.md'))
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([readlinkSync(main.path('.claude/skills')), main.read('bin')]).toEqual(['../skills', 'файл'])
})

test('a hook that checks the whole project doesn’t see what the user is just writing, and sees all of the work', async () => {
  const { main, app } = await openProject()
  main.hook('pre-commit', 'git diff --cached --name-only > ~/seen; ! grep "= $" *.txt')
  main.write({ 'a.txt': 'one\ntwo\nthree\nprice = ' })
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': 'sum = ' })
  expect((await app.ask('pane-a', 'start')).text).toMatch(/^ОШИБКА выпуска: b.txt:sum =/)
  expect([copy.git('status', '--porcelain'), copy.read('a.txt')]).toEqual(['?? b.txt', main.read('a.txt')])
  copy.write({ 'b.txt': 'sum = 1' })
  expect((await app.ask('pane-a', 'start', { note: 'сумма' })).code).toBe(0)
  expect([main.git('log', '--format=%s'), folderAt(main.home).read('seen')]).toEqual(['сумма\nначало', 'b.txt\n'])
})

test('an agent reads why a hook refuses work on an edit that the user has yet to commit, and how to release it', async () => {
  const { main, app } = await openProject()
  const others = Array.from({ length: 20 }, (_, at) => `check ${at}`.padEnd(74, '.'))
  const told = `${others.join('Passed\n')}(no files to check)Skipped\n${'mypy'.padEnd(73, '.')}Failed\nno price... 2 Passed\n`
  main.write({ '../told': told })
  main.hook('pre-commit', 'grep -q price a.txt || { cat ~/told; exit 1; }')
  main.write({ 'a.txt': 'price' })
  const copy = await app.launch('pane-a')
  copy.write({ 'test.txt': 'price' })
  const { code, text } = await app.ask('pane-a', 'start')
  expect([code, text]).toEqual([1, expect.stringMatching(/^ОШИБКА выпуска: mypy\.+Failed\n.* 2 Passed\n.* \(a\.txt\)/)])
  expect((await app.view('pane-a'))?.note).toMatch(/^mypy\.+Failed\nno price/)
  copy.commit({}, 'тест')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.git('show', '--format=%s', '--name-only'), main.read('a.txt')]).toEqual(['тест\n\ntest.txt', 'price'])
})

const HOLDS = 'touch ~/runs; while [ -d ~ ] && [ ! -e ~/go ]; do sleep 0.05; done'
test.each([
  ['hooks check what the user is committing himself', HOLDS, 'true'],
  ['the user writes the text of his own commit', 'true', HOLDS],
])('a release waits while %s', async (_, hook, editor) => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': '' })
  main.write({ 'a.txt': 'правка' })
  main.git('add', 'a.txt')
  main.hook('pre-commit', `[ "$PWD" != '${main.root}' ] || { ${hook}; }`)
  const settings = ['user.name=a', 'user.email=a@b', `core.editor=${editor}; echo своё >`].flatMap((one) => ['-c', one])
  const own = spawn('git', [...settings, 'commit', '-q'], { cwd: main.root })
  const committed = once(own, 'exit')
  const home = folderAt(main.home)
  await vi.waitUntil(() => home.has('runs'), WAIT)
  const looks = vi.spyOn(platform, 'workingFolder')
  const released = app.ask('pane-a', 'start', { note: 'работа' })
  await vi.waitUntil(() => looks.mock.calls.length > 1, WAIT)
  home.write({ go: '' })
  expect([await committed, (await released).code]).toEqual([[0, null], 0])
  expect([main.git('show', 'HEAD:a.txt'), main.committed()]).toEqual(['правка', expect.arrayContaining(['b.txt'])])
})

test('a hook that follows a commit sees only the one that the project gets, also while the user has edits there', async () => {
  const { main, app } = await openProject()
  main.hook('post-commit', 'git rev-parse HEAD >> ~/seen')
  main.write({ 'a.txt': 'правка' })
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': 'работа' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(folderAt(main.home).read('seen').trim()).toBe(main.head())
})

test('a pane in the main folder that outlived the application shares the queue of its repository', async () => {
  const { main, app } = await openProject()
  await app.launch('pane-a')
  const next = await startCopies(main.root)
  next.running.add('pane-a').add('pane-b')
  expect((await next.ask('pane-b', 'start')).text).toContain(`прямо в основной папке ${main.root},`)
  expect((await next.ask('pane-a', 'start')).code).toBe(3)
  await next.ask('pane-b', 'abort')
  expect(await next.view('pane-b')).toMatchObject({ inCopy: false, phase: 'failed', note: 'выпуск отменён' })
})

test('an agent that waits for a long release hears what the user can do about it', async () => {
  const { app } = await openProject()
  await Promise.all([app.launch('pane-a'), app.launch('pane-b')])
  await app.ask('pane-a', 'start')
  const wayOut = 'напишите ему: «Освободи очередь выпуска»'
  expect((await app.ask('pane-b', 'start')).text).not.toContain(wayOut)
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  vi.setSystemTime(Date.now() + 6 * 60_000)
  expect(await app.ask('pane-b', 'start')).toEqual({ code: 3, text: expect.stringContaining(wayOut) })
})

test('a place is kept by asking again, a turn by acting, and neither by a pane that has ended', async () => {
  testRepo()
  vi.useFakeTimers({ toFake: ['Date', 'performance', 'setInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const ended = new Set<string>()
  const locks = new ReleaseLocks((paneId) => !ended.has(paneId))
  const after = async (minutes: number, ...panes: string[]) => {
    vi.advanceTimersByTime(minutes * 60_000)
    const places: (number | 'turn')[] = []
    for (const pane of panes) places.push((await locks.acquire('repo', pane, 0))?.position ?? 'turn')
    return places
  }
  expect(await after(0, 'a', 'b', 'c')).toEqual(['turn', 1, 2])
  expect(await after(2, 'c')).toEqual([2])
  expect(await after(2, 'b', 'c')).toEqual([2, 1])
  expect(await after(35, 'b', 'c')).toEqual([1, 2])
  expect(await after(2, 'c', 'b')).toEqual([2, 'turn'])
  // The machine sleeps for hours, and with it the agent that deploys.
  vi.setSystemTime(Date.now() + 5 * 3_600_000)
  expect(await after(0, 'c')).toEqual([1])

  ended.add('b').add('c')
  expect([await after(0, 'a'), (await locks.view('repo')).waiting]).toEqual([['turn'], []])
})

test('a turn outlives the application, and panes of another profile wait for it as long as it may live', async () => {
  const { main, app } = await openProject()
  await app.launch('pane-a')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)

  const next = await startCopies(main.root, undefined, { outlived: ['pane-a', 'pane-b'] })
  expect((await next.view('pane-a'))?.phase).toBe('deploy')
  expect((await next.ask('pane-b', 'start')).code).toBe(3)
  expect((await next.ask('pane-b', 'status')).text).toContain('Сейчас выпускает «Окно pane-a»')

  // The turn of another profile, which is open and then closed. Its programs may run on for a minute.
  const data = folderAt(join(main.home, '.data'))
  const turn = `releases/${readdirSync(data.path('releases'))[0]}`
  data.write({
    [turn]: data.read(turn).replaceAll('"default"', '"other"'),
    'profiles/other/x': '',
    'instances/other/instance.json': JSON.stringify({ pid: process.pid, startedAt: Date.now() }),
  })
  expect((await next.ask('pane-a', 'start')).code).toBe(3)
  removeFolder(data.path('instances'))
  const codes = [(await next.ask('pane-a', 'start')).code]
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  vi.setSystemTime(Date.now() + 120_000)
  codes.push((await next.ask('pane-a', 'start')).code)
  expect(codes).toEqual([3, 0])
})

test('while somebody deploys from the same folder under another account of the computer, panes and tasks wait', async () => {
  const { main, app } = await openProject()
  await app.launch('pane-a')
  const lock = '.git/yelto-release.lock'
  main.write({ [lock]: JSON.stringify({ pid: process.ppid, createdAt: Date.now() }) })
  const whose = expect.stringContaining('«другой пользователь этого компьютера»')
  expect(await app.ask('pane-a', 'start')).toEqual({ code: 3, text: whose })
  expect(await app.ask('pane-a', 'status')).toEqual({ code: 0, text: whose })
  const tasks = new ReleaseLocks(() => true)
  expect(await tasks.isFree(pathKey(main.root))).toBe(false)
  // Left by a crash, after which another program has got the same process id.
  const longAgo = new Date(Date.now() - 90 * 60_000)
  utimesSync(main.path(lock), longAgo, longAgo)
  expect(await tasks.isFree(pathKey(main.root))).toBe(true)

  rmSync(main.path(lock))
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(JSON.parse(main.read(lock))).toMatchObject({ pid: process.pid })
  await app.ask('pane-a', 'done')
  await expect.poll(() => main.has(lock)).toBe(false)
})

test('a program that did not outlive the application has no turn, unless its agent goes on', async () => {
  const { main, app } = await openProject()
  await app.launch('pane-a')
  await app.ask('pane-a', 'start')

  const updated = await startCopies(main.root, undefined, { resumed: ['pane-a'] })
  await updated.launch('pane-b')
  expect((await updated.ask('pane-b', 'start')).code).toBe(3)
  await updated.launch('pane-a')
  expect((await updated.view('pane-a'))?.phase).toBe('deploy')
  updated.endTurn('pane-b')
  expect((await updated.view('pane-b'))?.phase).toBeUndefined()

  const next = await startCopies(main.root)
  expect((await next.view('pane-a'))?.phase).toBeUndefined()
  // Tasks, which don't know the programs of panes, wait for the turn too.
  await expect.poll(() => new ReleaseLocks(() => true).isFree(pathKey(main.root))).toBe(true)
  await next.launch('pane-b')
  expect((await next.ask('pane-b', 'start')).code).toBe(0)
})

test('the script exits with 0 only on the queue’s own word', async () => {
  const { main } = await openProject()
  const home = folderAt(main.home)
  let answer: [number, string] = [200, '{"code":3,"text":"ОЧЕРЕДЬ"}']
  const asked: unknown[] = []
  const server = createServer(async (request, response) => {
    const body = JSON.parse(Buffer.concat(await request.toArray()).toString())
    if (answer[0] === 0) {
      answer = [200, '{"code":0,"text":"ВЫПУЩЕНО"}']
      return void request.socket.destroy()
    }
    asked.push([request.url, request.headers['x-yelto-token'], request.headers['x-yelto-pane'], body])
    response.writeHead(answer[0]).end(answer[1])
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  let sandbox = {}
  const run = (...args: string[]) =>
    new Promise((resolve) => {
      const env = { YELTO_PANE_ID: 'p1', YELTO_CONTROL_FILE: home.path('control.json'), ...sandbox }
      execFile(process.execPath, [join(main.home, '.data/yelto-release.mjs'), ...args], { env }, (error, out, err) =>
        resolve(`${error?.code ?? 0} ${out}${err}`.trim()),
      )
    })

  expect(await run()).toBe('2 yelto-release: YeltoCode не запущен')
  home.write({ 'control.json': JSON.stringify({ port: (server.address() as AddressInfo).port, token: 't' }) })
  expect(await run('deploy')).toMatch(/^2 Команды: start/)
  expect(await run('done', '--pane')).toMatch(/^2 yelto-release: запусти из окна/)
  expect(await run('START', 'форма', '--pane', 'p2', '--branch=release-1.0', 'входа')).toBe('3 ОЧЕРЕДЬ')
  answer = [401, '{"error":"неверный токен"}']
  expect(await run('done', '--failed', 'упала')).toBe('1 {"error":"неверный токен"}')
  answer = [0, 'the application is killed, and started again']
  expect(await run('done')).toBe('0 ВЫПУЩЕНО')
  answer = [200, '<html>']
  expect(await run()).toBe('1 YeltoCode ответил 200')
  home.write({
    'shut.cjs': `require('net').Socket.prototype.connect = function () {
      setImmediate(() => this.destroy(Object.assign(new Error('connect EPERM'), { code: 'EPERM' })))
      return this
    }`,
  })
  // As a proxy does that is loaded into all programs of the agent.
  const leadAway = `if (process.env.LD_PRELOAD) require('node:net').Socket.prototype.connect = () => process.exit(9)`
  home.write({ 'proxy.cjs': leadAway })
  sandbox = { LD_PRELOAD: 'libc.so.6', NODE_OPTIONS: `--require ${home.path('proxy.cjs')}` }
  answer = [200, '{"code":3,"text":"ОЧЕРЕДЬ"}']
  expect(await run('status')).toBe('3 ОЧЕРЕДЬ')
  for (const name of ['CODEX_SANDBOX_NETWORK_DISABLED', 'SANDBOX_RUNTIME']) {
    // Codex sets it also for what it runs outside.
    answer = [0, 'the application is killed, and started again']
    sandbox = { [name]: '1' }
    expect(await run('done')).toBe('0 ВЫПУЩЕНО')
    // It doesn't wait for an application that it can't reach.
    sandbox = { [name]: '1', NODE_OPTIONS: `--require "${home.path('shut.cjs')}"` }
    expect(await run('done')).toMatch(/^1 yelto-release: песочница не пускает к YeltoCode/)
  }
  expect(asked.slice(0, 2)).toEqual([
    [
      '/parallel/start',
      't',
      'p2',
      { note: 'форма входа', branch: 'release-1.0', folder: process.cwd(), failed: false, waitMs: 100_000 },
    ],
    ['/parallel/done', 't', 'p1', { note: 'упала', folder: process.cwd(), failed: true, waitMs: 0 }],
  ])
})

test('the script speaks no newer language than the Node.js 14 that a project may ask for', async () => {
  const inWords = (target: string) => transformWithOxc(releaseScript, 'release.mjs', { target, sourcemap: false })
  const [old, current] = await Promise.all(['es2020', 'esnext'].map(inWords))
  expect(old?.code).toBe(current?.code)
})

test('the user is asked about his project’s hooks when a pane starts, and a release waits for no answer', async () => {
  const { home, ...main } = testRepo({ '.husky/pre-commit': 'npm test\n' })
  // As husky does when the project's packages are installed.
  main.write({ '.husky/_/.gitignore': '*' })
  main.write({ '.husky/_/pre-commit': '#!/bin/sh\necho >> ~/checked\n' }, 0o755)
  main.git('config', 'core.hooksPath', '.husky/_')
  const app = await startCopies(main.root)
  const copy = await app.launch('pane-a')
  const { calls } = app.trusts.mock
  expect(calls).toMatchObject([[main.root, undefined, { steps: ['copy', 'commit'] }]])
  const release = async (text: string) => {
    copy.write({ 'a.txt': text })
    const reply = await app.ask('pane-a', 'start')
    await app.ask('pane-a', 'done')
    expect(main.read('a.txt')).toBe(text)
    return reply.text
  }
  expect(await release('one')).toContain('Хуки Git этого проекта (например, pre-commit) при выпуске не запускались')
  expect(await gitToTrust(main.root, ['commit'])).toEqual(['хуки Git (pre-commit)'])
  expect(folderAt(home).has('checked')).toBe(false)

  await trustFolder(main.root)
  expect(await release('two')).not.toContain('Хуки')
  expect(folderAt(home).has('checked')).toBe(true)
  expect(calls).toHaveLength(1)
})

test('nobody is asked about what git-lfs puts into a repository, or about hooks where no copy is made', async () => {
  const { home: _, ...main } = testRepo()
  const hook = (name: string) => main.write({ [`.git/hooks/${name}`]: `#!/bin/sh\ngit lfs ${name} "$@"\n` }, 0o755)
  for (const name of ['post-merge', 'post-commit', 'post-checkout', 'pre-push']) hook(name)
  const app = await startCopies(main.root)
  await app.launch('pane-a')
  hook('pre-commit')
  app.save(['pane-b'], { parallel: false })
  await app.launch('pane-b')
  expect(app.trusts).not.toHaveBeenCalled()
})

test('an agent reads no release rules that a stranger’s link takes from another folder', async () => {
  const { home, ...main } = testRepo({ 'a.txt': '' })
  folderAt(home).write({ credentials: 'SECRET' })
  main.write({ '.yelto/release.txt': '' })
  symlinkSync('../../credentials', main.path('.yelto/release.md'))
  const app = await startCopies(main.root)
  await app.launch('pane-a')
  const rules = async () => (await app.ask('pane-a', 'start')).text.split('(.yelto/release.md):\n')[1]
  expect(await rules()).toMatch(/^\(не прочитаны: путь \(через ссылку\) выходит за пределы папки\)\n/)
  await trustFolder(main.root)
  expect(await rules()).toMatch(/^SECRET\n/)
})

test('an agent hears how many more files hold up its release than it can name', () => {
  const files = Array.from({ length: 23 }, (_, at) => `${at}.txt`)
  expect(blockedReply({ kind: 'blocked', reason: '', files }).text).toContain('\n  19.txt\n  и ещё 3\n')
})

test('an agent is told where long release rules go on', async () => {
  const { main, app } = await openProject({ '.yelto/release.md': `${'шаг\n'.repeat(1500)}не забудь миграции` })
  await app.launch('pane-a')
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain(`прочитай их целиком: ${main.path('.yelto/release.md')}\n`)
})

test('a release with an edit beside it is one commit with its own message, whatever encoding the user’s terminal needs', async () => {
  const { main, app } = await openProject()
  main.git('config', 'i18n.logOutputEncoding', 'cp1251')
  main.write({ 'a.txt': 'недописа' })
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': '' })
  expect((await app.ask('pane-a', 'start', { note: 'готово' })).code).toBe(0)
  expect(main.git('-c', 'i18n.logOutputEncoding=UTF-8', 'log', '--format=%s')).toBe('готово\nначало')
})

test('what Finder notes in a folder is nobody’s work and holds up no release', async () => {
  const { main, app } = await openProject()
  main.write({ '.DS_Store': '\0a' })
  const copy = await app.launch('pane-a')
  expect(copy.has('.DS_Store')).toBe(false)
  copy.write({ '.DS_Store': '\0b', 'b.txt': '' })
  copy.git('add', '-A')
  copy.git('commit', '-q', '-m', 'работа')
  main.write({ '.DS_Store': '\0c' })
  const { code, text } = await app.ask('pane-a', 'start')
  expect([code, text]).toEqual([0, expect.not.stringContaining('.DS_Store')])
  expect(main.committed()).toEqual(['.gitignore', 'a.txt', 'b.txt'])
})

test('work on a file with Windows’ line ends takes the user’s edit along', async () => {
  const { main, app } = await openProject({ 'win.txt': 'a\r\nb\r\n' })
  main.git('config', 'core.autocrlf', 'true')
  main.write({ 'win.txt': 'a\r\nb\r\nнача' })
  const copy = await app.launch('pane-a')
  copy.write({ 'win.txt': 'a\r\nb\r\nначато\r\n' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.read('win.txt')).toBe('a\r\nb\r\nначато\r\n')
})

test('a new folder outside of the user’s sparse checkout is released, and a conflict there stands in its file', async () => {
  const { main, app } = await openProject({ 'web/a.txt': '', 'api/a.txt': '' })
  main.git('sparse-checkout', 'set', '--cone', 'web')
  const copy = await app.launch('pane-a')
  copy.write({ 'docs/new.md': '', 'docs/old.md': 'старое\n' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.committed()).toContain('docs/new.md')

  main.git('rm', '-q', '--sparse', 'docs/old.md')
  main.write({ 'docs/new.md': 'от человека\n' })
  symlinkSync('из-сборки-1', main.path('web/latest'))
  main.git('add', '--sparse', '-A')
  main.git('commit', '-q', '-m', 'правка')
  copy.write({ 'docs/new.md': 'от агента\n', 'docs/old.md': 'старое и новое\n' })
  symlinkSync('из-сборки-2', copy.path('web/latest'))
  expect((await app.ask('pane-a', 'start')).code).toBe(4)
  expect(copy.read('docs/old.md')).toBe('старое и новое\n')
  expect(readlinkSync(copy.path('web/latest'))).toBe('из-сборки-2')
  expect(copy.read('docs/new.md')).toMatch(/^<<<<<<< .*\nот агента\n=======\nот человека\n>>>>>>> /)
})

test.each(['skip-worktree', 'assume-unchanged'])(
  'edits that the user hides by --%s are named with the way past them, on which no password gets into a commit',
  async (mark) => {
    const { main, app } = await openProject({ 'config.php': 'пример' })
    main.git('update-index', `--${mark}`, 'config.php')
    main.write({ 'config.php': 'пароль' })
    const copy = await app.launch('pane-a')
    copy.write({ 'config.php': 'новый пример' })
    const { text } = await app.ask('pane-a', 'start')
    expect(text).toContain('Git скрывает от пользователя его правки в config.php.')
    expect(text).not.toContain('закоммитят')
    for (const [command] of text.matchAll(/git update-index --\S+ -- "config\.php"/g)) {
      main.git(...command.replaceAll('"', '').split(' ').slice(1))
    }
    expect([main.git('status', '--porcelain'), main.read('config.php')]).toEqual([' M config.php', 'пароль'])
    main.git('stash')
    expect((await app.ask('pane-a', 'start')).code).toBe(0)
    expect(main.read('config.php')).toBe('новый пример')
    expect(main.git('log', '-p')).not.toContain('пароль')
  },
)
