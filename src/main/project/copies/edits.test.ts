import { chmodSync, existsSync, linkSync, readdirSync, renameSync, rmSync, symlinkSync, utimesSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { expect, test, vi } from 'vitest'
import { commitUnasked, fileToOpen, runGit } from '#main/base/git'
import { cutOffAt, folderAt, initRepo, ODD_NAMES, type TestFolder, testRepo } from '#main/base/git/testing'
import { trustFolder } from '#main/base/trust'
import {
  bringEdits,
  givenFiles,
  hidePrivateIn,
  liftEdits,
  MovedOnError,
  moveBeside,
  newFor,
  noteGiven,
  takeUp,
} from './edits.ts'
import { showSources } from './excludes.ts'
import { copyLocation } from './pane-copy.ts'
import { openProject, startCopies } from './testing.ts'

const LOG = ['log', '--format=%an: %s']

/** A main folder in the middle of an edit, and a pane's copy that begins there. */
async function project(loose: Record<string, string>) {
  const main = testRepo({ 'price.ts': 'a\nb\nc\n', 'other.ts': '1\n', 'gone.ts': '' })
  main.write(loose)
  main.git('rm', '-q', '--cached', 'gone.ts')
  main.git('clean', '-fq', 'gone.ts')
  const before = main.git('status', '--porcelain', '-z')
  const { copy, branch } = copyLocation(main.root, 'p')
  main.git('worktree', 'add', '-q', '-b', branch, copy)
  const place = { repo: main.root, copy, branch }
  await bringEdits(place)
  const own = folderAt(copy)
  const release = async () => {
    await commitUnasked(copy, 'работа')
    await liftEdits(place)
    const commit = own.head()
    const start = { branch: 'main', tip: main.head() }
    return moveBeside(place, start, commit, () => runGit(main.root, ['merge', '-q', '--ff-only', commit]))
  }
  return { main, own, place, before, release }
}

test('a copy begins with the edits of the main folder, of which nothing gets onto the user’s branch', async () => {
  const odd = Object.fromEntries(ODD_NAMES.map((name) => [name, name]))
  const { main, own, place, before, release } = await project({ 'price.ts': 'a\nb\nc\nexport const price = ', ...odd })
  const start = main.head()
  expect([own.read('price.ts'), own.has('gone.ts'), own.git('status', '--porcelain')]).toEqual([
    'a\nb\nc\nexport const price = ',
    false,
    '',
  ])
  expect([main.head(), main.git('status', '--porcelain', '-z')]).toEqual([start, before])

  own.commit({ 'new.ts': 'первое' }, 'первое')
  own.git('commit', '-q', '--allow-empty', '-m', 'пустое')
  own.write({ 'other.ts': '2\n' })
  expect(await release()).toEqual({ inTheWay: [], taken: [] })
  expect(main.git(...LOG).split('\n')).toEqual(['YeltoCode: работа', 'Тест: пустое', 'Тест: первое', 'Тест: начало'])
  expect(main.git('diff', '--name-only', start, 'HEAD').split('\n')).toEqual(['new.ts', 'other.ts'])
  expect([main.read('price.ts'), main.git('status', '--porcelain', '-z')]).toEqual([
    'a\nb\nc\nexport const price = ',
    before,
  ])

  await bringEdits(place)
  expect([own.read('price.ts'), own.has(ODD_NAMES[0]!), own.has('gone.ts')]).toEqual([
    main.read('price.ts'),
    true,
    false,
  ])
  await liftEdits(place)
  expect(own.head()).toBe(main.head())
})

test('a file that the user has just taken out of git, and kept, goes neither from the copy nor from the project', async () => {
  const { main, own, place, release } = await project({ 'price.ts': 'a\nb\nc\nprice = ' })
  main.git('rm', '-q', '--cached', 'other.ts')
  await bringEdits(place)
  expect([own.read('other.ts'), own.git('status', '--porcelain')]).toEqual(['1\n', ''])
  own.write({ 'new.ts': '' })
  expect(await release()).toEqual({ inTheWay: [], taken: [] })
  expect(main.committed()).toContain('other.ts')
})

test('a file on which the agent works stays where the user has put a folder in its place', async () => {
  const { main, own, place } = await project({})
  own.commit({ 'other.ts': 'agent\n' })
  main.git('rm', '-q', 'other.ts')
  main.write({ 'other.ts/a.ts': '', 'loose.ts': '' })
  await bringEdits(place)
  expect([own.read('other.ts'), own.has('loose.ts'), own.git('status', '--porcelain')]).toEqual(['agent\n', true, ''])
})

test.each([
  ['folder in the place of a file', 'lib', 'lib/a.ts'],
  ['file in the place of a folder', 'lib/inner/a.ts', 'lib'],
])('what the agent does in a new %s outlives the release, which waits for the user', async (_what, former, path) => {
  const { main, app } = await openProject({ [former]: 'before\n' })
  rmSync(main.path('lib'), { recursive: true })
  main.write({ [path]: 'user\n' })
  const copy = await app.launch('pane-a')
  copy.write({ [path]: 'user\nagent\n' })
  expect((await app.ask('pane-a', 'start')).text).toMatch(/прямо сейчас правят те же файлы.*\nФайлы:\n {2}lib\n/)
  expect([copy.read(path), main.read(path)]).toEqual(['user\nagent\n', 'user\n'])
})

test('a folder in the place of a link has its own files, also where they are the same as those behind the link', async () => {
  const { main, app } = await openProject({ 'shared/a.ts': 'a\n' })
  for (const link of ['agents', 'users']) symlinkSync('shared', main.path(link))
  main.commit({})
  const replace = (dir: TestFolder, link: string) => {
    rmSync(dir.path(link))
    dir.write({ [`${link}/a.ts`]: 'a\n' })
  }
  replace(main, 'users')
  const copy = await app.launch('pane-a')
  expect([copy.git('status', '--porcelain'), copy.read('users/a.ts')]).toEqual(['', 'a\n'])
  replace(copy, 'agents')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.committed()).toEqual(expect.arrayContaining(['agents/a.ts', 'shared/a.ts', 'users']))

  rmSync(main.path('agents'), { recursive: true })
  symlinkSync('shared', main.path('agents'))
  copy.write({ 'agents/a.ts': 'agent\n' })
  expect((await app.ask('pane-a', 'start')).text).toContain('Файлы:\n  agents/a.ts\n')
  expect(main.read('shared/a.ts')).toBe('a\n')
})

test.each([
  ['within the project', 'store', 'ссылка на месте папки'],
  ['out of it', tmpdir(), 'ссылка наружу'],
])('copies follow a project in which a link %s has taken the place of a folder', async (_where, target, reason) => {
  const { main, app } = await openProject({ 'data/a.csv': '1\n', 'src.ts': 'before\n' })
  const open = await app.launch('pane-a')
  rmSync(main.path('data'), { recursive: true })
  symlinkSync(target, main.path('data'))
  main.write({ 'src.ts': 'loose\n' })
  app.beginTurn('pane-a')
  await vi.waitFor(() => expect(open.read('src.ts')).toBe('loose\n'), 5000)
  const fresh = await app.launch('pane-b')
  expect(fresh.read('src.ts')).toBe('loose\n')
  expect([open, fresh].map((copy) => copy.read('data/a.csv'))).toEqual(['1\n', '1\n'])
  expect(app.notes).toContain(`В копию не вошло: data (${reason}).`)

  fresh.write({ 'new.ts': '' })
  expect((await app.ask('pane-b', 'start')).code).toBe(0)
  expect(main.git('status', '--porcelain')).toBe(' D data/a.csv\n M src.ts\n?? data')
})

test('an agent that moves a folder while a link takes the place of one in it can resolve the conflict and release', async () => {
  const { main, app } = await openProject({ 'docs/x/y.md': 'a\nb\nc\nd\n', 'docs/plan.md': 'план\n' })
  renameSync(main.path('docs/x'), main.path('store'))
  symlinkSync('../store', main.path('docs/x'))
  const copy = await app.launch('pane-a')
  renameSync(copy.path('docs'), copy.path('texts'))
  main.git('add', '.')
  main.git('commit', '-q', '-m', 'своё')
  expect((await app.ask('pane-a', 'start')).code).toBe(4)
  copy.git('add', '.')
  copy.git('commit', '-q', '-m', 'вместе')
  expect([(await app.ask('pane-a', 'start')).code, main.read('texts/plan.md')]).toEqual([0, 'план\n'])
})

test('skills that the user has moved behind a link reach a copy with work, and are none of it', async () => {
  const skill = '.claude/skills/demo/SKILL.md'
  const { main, app } = await openProject({ [skill]: 'before' })
  const copy = await app.launch('pane-a')
  copy.commit({ 'new.ts': '' })
  rmSync(main.path('.claude/skills'), { recursive: true })
  main.write({ '.agents/skills/demo/SKILL.md': 'after' })
  symlinkSync('../.agents/skills', main.path('.claude/skills'))
  await app.changeProject(main.root, ['.claude/skills/new'], async () =>
    main.write({ '.agents/skills/new/SKILL.md': '' }),
  )
  app.beginTurn('pane-a')
  await vi.waitFor(() => expect(copy.read(skill)).toBe('after'), 5000)
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect(main.git('diff', '--name-only', 'HEAD^', 'HEAD')).toBe('new.ts')
})

test('work on what the user has begun takes his edit along, unless he went on with it', async () => {
  const { main, own, release } = await project({ 'price.ts': 'a\nb\nc\nprice = ', 'new.ts': 'начато', 'loose.ts': '' })
  own.write({ 'price.ts': 'a\nb\nc\nprice = 3\n', 'new.ts': 'готово' })
  main.write({ 'price.ts': 'a\nb\nc\nprice = 4' })
  expect(await release()).toMatchObject({ inTheWay: ['price.ts'] })
  expect([main.read('price.ts'), main.read('new.ts')]).toEqual(['a\nb\nc\nprice = 4', 'начато'])

  main.write({ 'price.ts': 'a\nb\nc\nprice = ' })
  const { inTheWay, taken } = await release()
  expect([inTheWay, taken.sort()]).toEqual([[], ['new.ts', 'price.ts']])
  expect([main.read('price.ts'), main.read('new.ts')]).toEqual(['a\nb\nc\nprice = 3\n', 'готово'])
  expect(main.git('status', '--porcelain')).toBe('D  gone.ts\n?? loose.ts')
})

test.each<[string, { name?: string; loose?: string; committed?: string }]>([
  ['he has gone on elsewhere in the file', { loose: 'другая строка' }],
  ['he has committed something else there', { committed: 'другая строка' }],
  ['the agent has renamed the file', { name: 'cost.ts' }],
])('who has dropped an edit hears that an agent’s commits hold it, also when %s', async (_when, now) => {
  const text = (first = 'первая строка', last = '') => `${first}\nвторая строка\nтретья строка\n${last}`
  const { name = 'price.ts', loose, committed } = now
  const { main, app } = await openProject({ 'price.ts': text() })
  main.write({ 'price.ts': text(undefined, 'начато') })
  const copy = await app.launch('pane-a')
  copy.git('mv', '-k', 'price.ts', name)
  copy.write({ [name]: text(undefined, 'начато и готово') })
  main.git('checkout', '-q', 'price.ts')
  if (committed) main.commit({ 'price.ts': text(committed) })
  if (loose) main.write({ 'price.ts': text(loose) })
  utimesSync(main.path('price.ts'), 1e9, 1e9)
  expect((await app.ask('pane-a', 'start')).text).toContain(`теперь они в её коммитах: ${name}. `)
  expect(main.git('show', `HEAD:${name}`)).toContain('начато и готово')
})

test.each([0, 5])('edits in files that an agent removes or renames are kept, as answer %i tells', async (code) => {
  const { main, app } = await openProject({
    'lib/gone.ts': 'a\n',
    'old.ts': 'a\nb\nc\n',
    page: 'a\n',
    'app.conf': 'a\n',
  })
  const edits = { 'lib/gone.ts': 'a\nначато\n', 'old.ts': 'a\nb\nc\nначато\n', page: 'начато\n' }
  main.write({ ...edits, 'app.conf': 'свой\n' })
  const copy = await app.launch('pane-a')
  copy.git('rm', '-q', 'lib/gone.ts')
  copy.git('mv', 'old.ts', 'new.ts')
  rmSync(copy.path('page'))
  copy.write({ 'page/index.ts': '' })
  copy.git('rm', '-q', '--cached', 'app.conf')
  await app.ask('pane-a', 'start', {}, () => false) // the script has given up
  if (code > 0) for (const place of [main, copy]) place.write({ 'busy.ts': place.root })
  const { text, ...answer } = await app.ask('pane-a', 'start')
  expect(answer.code).toBe(code)
  const [, files, folder = ''] = /правки: (.+?)\. У переименованных .* лежат в (.+)\. Скажи ему/.exec(text) ?? []
  expect(files).toBe('lib/gone.ts, old.ts, page')
  expect(Object.keys(edits).map(folderAt(folder).read)).toEqual(Object.values(edits))
  expect(['lib/gone.ts', 'old.ts'].map(main.has)).toEqual([false, false])
  expect([main.read('new.ts'), main.read('app.conf')]).toEqual([edits['old.ts'], 'свой\n'])
})

test('work in another place of a file leaves the line that the user is writing as loose as it was', async () => {
  const { main, own, release } = await project({ 'price.ts': 'a\nb\nc\n\n\nconst price = ' })
  own.commit({ 'price.ts': 'A\nb\nc\n\n\nconst price = ' })
  expect(await release()).toEqual({ inTheWay: [], taken: [] })
  expect([main.git('show', 'HEAD:price.ts'), main.read('price.ts')]).toEqual(['A\nb\nc', 'A\nb\nc\n\n\nconst price = '])
  expect(main.git('status', '--porcelain')).toBe('D  gone.ts\n M price.ts')
})

test('a password that the user has filled in for himself stays loose when an agent writes beside it or puts in another', async () => {
  const secrets = (password: string, more = '') => `#define SECRET_PASS "${password}"\n${more}`
  const { main, app } = await openProject({ 'arduino_secrets.h': secrets('') })
  main.write({ 'arduino_secrets.h': secrets('zimazima') })
  const copy = await app.launch('pane-a')
  const server = '#define MQTT_HOST "home"\n'
  copy.write({ 'arduino_secrets.h': secrets('zimazima', server) })
  await app.ask('pane-a', 'start')
  const committed = () => main.git('show', 'HEAD:arduino_secrets.h')
  expect([committed(), main.read('arduino_secrets.h')]).toEqual([
    secrets('', server).trim(),
    secrets('zimazima', server),
  ])
  copy.write({ 'arduino_secrets.h': secrets('letoleto', server) })
  expect((await app.ask('pane-a', 'start')).text).toContain('мешает выпуску: arduino_secrets.h (внутри ключ')
  expect(committed()).toBe(secrets('', server).trim())
})

test('no release has the password to a server: neither one that an agent writes down, nor the one that he has from the user', async () => {
  const login = 'sshpass -p Qw7kLm92 ssh root@185.22.11.9\n'
  const known = 'PASS=Zx8nRt41\n'
  const { main, app } = await openProject({ 'CLAUDE.md': 'a\nb\nc\n', 'rules.md': '', 'old.sh': known })
  main.write({ 'CLAUDE.md': `a\nb\nc\n${login}`, 'own.sh': login })
  const copy = await app.launch('pane-a')
  expect([copy.read('CLAUDE.md'), copy.read('own.sh')]).toEqual([`a\nb\nc\n${login}`, login])
  copy.write({
    'CLAUDE.md': `A\nb\nc\n${login}`,
    'rules.md': login,
    'deploy.sh': login,
    'old.sh': `HOST=185.22.11.9\n${known}`,
  })
  expect(await app.ask('pane-a', 'start')).toEqual({
    code: 0,
    text: expect.stringMatching(/осталось в твоей копии: deploy\.sh \(внутри ключ.* rules\.md \(внутри ключ/),
  })
  expect([main.git('show', 'HEAD:CLAUDE.md'), main.read('CLAUDE.md')]).toEqual(['A\nb\nc', `A\nb\nc\n${login}`])
  // Git had this one before its address.
  expect(main.git('show', 'HEAD:old.sh')).toContain('HOST=')
  await app.ask('pane-a', 'done')
  for (const path of ['CLAUDE.md', 'own.sh']) {
    const given = copy.read(path)
    copy.write({ [path]: `${given}echo\n` })
    expect((await app.ask('pane-a', 'start')).text).toContain(`мешает выпуску: ${path} (внутри ключ`)
    copy.write({ [path]: given })
  }
  expect(main.git('log', '-p')).not.toContain('Qw7kLm92')
})

test('a file that only the user writes opens as he has it, also when he has gone on since his agent got it', async () => {
  const { main, app } = await openProject()
  main.write({ 'a.txt': 'два', 'смета.csv': '1' })
  const copy = await app.launch('pane-a')
  main.write({ 'a.txt': 'три', 'смета.csv': '2' })
  const opened = () => Promise.all(['a.txt', 'смета.csv'].map((name) => fileToOpen(copy.path(name))))
  expect(await opened()).toEqual([main.path('a.txt'), main.path('смета.csv')])
  copy.write({ 'a.txt': 'агента' })
  expect(await opened()).toEqual([copy.path('a.txt'), main.path('смета.csv')])

  // After a release that was stopped they lie above the agent's work.
  const stopped = await project({ 'price.ts': 'a\n' })
  stopped.own.commit({ 'other.ts': '2\n' })
  await liftEdits(stopped.place)
  await bringEdits(stopped.place)
  expect(await fileToOpen(stopped.own.path('other.ts'))).toBe(stopped.own.path('other.ts'))
})

test('where an agent has built a program, sources of others in a folder of its name are released all the same', async () => {
  const { main, app } = await openProject({ 'go.mod': 'module shop\n', 'cmd/api/main.go': '' })
  const copies = [await app.launch('pane-a'), await app.launch('pane-b')]
  copies[0]!.write({ api: Buffer.from('\x7fELF\x02\0'), 'b.txt': '' })
  await app.ask('pane-a', 'start')
  await app.ask('pane-a', 'done')
  expect(copies[0]!.git('status', '--porcelain')).toBe('')
  copies[1]!.write({ 'api/orders.go': 'package api' })
  await app.ask('pane-b', 'start')
  expect(main.committed()).toContain('api/orders.go')
  // No rule for the program outlives it.
  rmSync(copies[0]!.path('api'))
  await showSources(main.root)
  expect(main.read('.git/info/exclude')).not.toContain('/api')
})

test('of an edit beside the work the user’s next commit still gets what he has chosen, and no more', async () => {
  const { main, own, release } = await project({ 'price.ts': 'a\nb\nc\nвыбрано\n' })
  main.git('add', 'price.ts')
  main.write({ 'price.ts': 'a\nb\nc\nвыбрано\nпишу' })
  utimesSync(main.path('price.ts'), 0, 0)
  own.write({ 'price.ts': own.read('price.ts').replace('a', 'A') })
  expect(await release()).toMatchObject({ inTheWay: [], taken: [] })
  const versions = ['HEAD:price.ts', ':price.ts'].map((version) => main.git('show', version))
  expect([...versions, main.read('price.ts')]).toEqual(['A\nb\nc', 'A\nb\nc\nвыбрано', 'A\nb\nc\nвыбрано\nпишу'])
})

test('a release beside an edit at rest doesn’t pass for the user’s own writing when the next one comes', async () => {
  const lines = (...changed: [string, string][]) =>
    changed.reduce((text, [a, b]) => text.replace(a, b), 'a\nb\nc\nd\ne\nf\n')
  const { main, app } = await openProject({ 'price.ts': lines() })
  const [first, second] = [await app.launch('pane-a'), await app.launch('pane-b')]
  main.write({ 'price.ts': lines(['f', 'моё']) })
  utimesSync(main.path('price.ts'), 1, 1)
  first.write({ 'price.ts': lines(['a', 'A']) })
  second.write({ 'price.ts': lines(['c', 'C']) })
  for (const pane of ['pane-a', 'pane-b']) {
    expect((await app.ask(pane, 'start')).text).toContain('ГОТОВО')
    await app.ask(pane, 'done')
  }
  expect(main.read('price.ts')).toBe(lines(['a', 'A'], ['c', 'C'], ['f', 'моё']))
  // Now he is at it himself.
  main.write({ 'price.ts': `${main.read('price.ts')}пишу` })
  first.write({ 'price.ts': lines(['a', 'AA']) })
  expect((await app.ask('pane-a', 'start')).text).toContain('прямо сейчас правят те же файлы')
})

test('a release that git refuses leaves the user’s files and his next commit as they were', async () => {
  const { main, own, release } = await project({ 'price.ts': 'a\nb\nc\nвыбрано\n', 'new.ts': 'моё' })
  main.git('add', 'price.ts')
  main.write({ notes: 'мои' })
  utimesSync(main.path('price.ts'), 0, 0)
  own.write({ 'price.ts': 'A\nb\nc\nвыбрано\n', 'new.ts': 'агента', 'notes/a.md': '' })
  const state = () => [main.head(), main.git('diff', '--cached'), main.read('price.ts'), main.read('new.ts')]
  const before = state()
  await expect(release()).rejects.toThrow()
  expect(state()).toEqual(before)
})

test('a release in whose midst git was cut off leaves nothing of itself in the project', async () => {
  const { main, own, place, before } = await project({ 'price.ts': 'a\nb\nc\nmine\n' })
  own.commit({ 'new.ts': '', 'other.ts': '2\n', 'price.ts': 'A\nb\nc\nmine\n', 'z.ts': 'z\n' })
  await liftEdits(place)
  await trustFolder(main.root)
  cutOffAt(main, 'z.ts')
  const commit = own.head()
  const move = () => runGit(main.root, ['merge', '-q', '--ff-only', commit])
  const moved = moveBeside(place, { branch: 'main', tip: main.head() }, commit, move)
  await expect(moved).rejects.toThrow('smudge filter')
  expect([main.git('status', '--porcelain', '-z'), main.read('price.ts')]).toEqual([before, 'a\nb\nc\nmine\n'])
})

test('a line that the user saves while the work arrives stays, and nothing else has changed', async () => {
  const { main, own, place } = await project({ 'other.ts': '1\nmine\n', 'price.ts': 'a\nb\nc\nmine\n' })
  own.commit({ 'other.ts': '1\nmine\nagent\n', 'price.ts': 'A\nb\nc\nmine\n' })
  await liftEdits(place)
  const before = [main.git('diff', '--cached'), main.read('price.ts')]
  await trustFolder(main.root)
  // The first file is saved while the second one is looked at.
  const save = `echo later >> '${main.path('other.ts')}'`
  main.write({ '.git/info/attributes': 'price.ts filter=late\n' })
  main.git('config', 'filter.late.clean', `case "$GIT_INDEX_FILE" in *yelto-index*) ${save};; esac; cat`)
  const commit = own.head()
  const move = () => runGit(main.root, ['merge', '-q', '--ff-only', commit])
  const moved = moveBeside(place, { branch: 'main', tip: main.head() }, commit, move)
  await expect(moved).rejects.toThrow(MovedOnError)
  expect(main.read('other.ts')).toMatch(/^1\nmine\n(?:later\n)+$/)
  expect([main.git('diff', '--cached'), main.read('price.ts')]).toEqual(before)
})

test.each([
  ['what he has chosen', []],
  ['all', ['-a']],
])('the user commits %s right before his branch moves: his next commit takes nothing back', async (_, how) => {
  const { main, own, place } = await project({ 'price.ts': 'a\nb\nc\nmine\n' })
  main.git('add', 'price.ts')
  own.commit({ 'price.ts': 'A\nb\nc\nmine\n' })
  await liftEdits(place)
  const commit = own.head()
  const moved = moveBeside(place, { branch: 'main', tip: main.head() }, commit, () => {
    main.git('commit', '-q', ...how, '-m', 'его')
    return runGit(main.root, ['merge', '-q', '--ff-only', commit])
  })
  await expect(moved).rejects.toThrow(MovedOnError)
  expect([main.read('price.ts'), main.git('diff', '--cached')]).toEqual(['A\nb\nc\nmine\n', ''])
})

test('what the user does while a hook of the merge runs stays as he has left it', async () => {
  const { main, own, place } = await project({ 'price.ts': 'a\nb\nc\nmine\n' })
  main.git('add', 'price.ts')
  main.write({ 'price.ts': 'a\nb\nc\nmine\nlater\n' })
  utimesSync(main.path('price.ts'), 0, 0)
  own.commit({ 'price.ts': 'A\nb\nc\nmine\n' })
  await liftEdits(place)
  const commit = own.head()
  await moveBeside(place, { branch: 'main', tip: main.head() }, commit, async () => {
    await runGit(main.root, ['merge', '-q', '--ff-only', commit])
    main.git('commit', '-q', '-a', '-m', 'его')
  })
  expect([main.read('price.ts'), main.git('status', '--porcelain')]).toEqual(['A\nb\nc\nmine\nlater\n', ''])
})

test('work that has reached a branch which the user has just begun doesn’t count as released to his former one', async () => {
  const { main, own, place } = await project({})
  const commit = own.commit({ 'new.ts': '' }, 'работа') ?? own.head()
  const moved = moveBeside(place, { branch: 'main', tip: main.head() }, commit, () => {
    main.git('switch', '-q', '-c', 'fix')
    return runGit(main.root, ['merge', '-q', '--ff-only', commit])
  })
  await expect(moved).rejects.toThrow(MovedOnError)
})

test('what an agent commits while its copy is taken to the project’s last commit stays on its branch', async () => {
  const { main, own, place } = await project({ 'price.ts': 'a\nb\nc\nmine\n' })
  const stood = own.head()
  main.commit({ 'other.ts': '2\n' })
  own.commit({ 'new.ts': '' }, 'уже работает')
  const edits = await newFor(place, main.head())
  await takeUp(place, main.head(), stood, edits!)
  expect([own.git('log', '-1', '--format=%s'), own.has('new.ts')]).toEqual(['уже работает', true])
})

/** In its copy the agent saves this file each time when git writes the large one there. */
async function savesMeanwhile({ main, own }: Record<'main' | 'own', TestFolder>, file: string) {
  await trustFolder(main.root)
  main.write({ '.git/info/attributes': 'art.bin filter=slow\n' })
  main.git('config', 'filter.slow.smudge', `echo agent >> '${own.path(file)}'; cat`)
}

test('what an agent saves while large files come into its copy stays, and those come only once', async () => {
  const all = await project({})
  const { main, own, place } = all
  await savesMeanwhile(all, 'price.ts')
  main.write({ 'art.bin': 'x'.repeat(200_000), 'price.ts': 'a\nb\nc\nmine\n' })
  const follow = async () => takeUp(place, main.head(), own.head(), (await newFor(place, main.head()))!)
  await expect(follow()).rejects.toThrow('price.ts')
  expect([own.read('price.ts'), own.git('status', '--porcelain')]).toEqual(['a\nb\nc\nagent\n', ' M price.ts'])

  own.git('checkout', 'price.ts')
  await follow()
  main.commit({ 'other.ts': '2\n' })
  await follow()
  expect([own.read('price.ts'), own.read('other.ts')]).toEqual(['a\nb\nc\nmine\n', '2\n'])
  await liftEdits(place)
  expect(own.head()).toBe(main.head())
})

test('what the user changes for his agents while large files come into a copy is no work of its agent', async () => {
  const { main, own, place } = await project({})
  await trustFolder(main.root)
  main.write({ '.git/info/attributes': 'art.bin filter=slow\n' })
  const smudge = `touch '${main.path('../begun')}'; until [ -e '${main.path('../noted')}' ]; do sleep 0.05; done; cat`
  main.git('config', 'filter.slow.smudge', smudge)
  main.write({ 'art.bin': 'x'.repeat(200_000) })
  const following = takeUp(place, main.head(), own.head(), (await newFor(place, main.head()))!)
  await vi.waitFor(() => expect(main.has('../begun')).toBe(true), 20_000)
  for (const folder of [main, own]) folder.write({ 'other.ts': 'skill' })
  await noteGiven(place, ['other.ts'])
  main.write({ '../noted': '' })
  await following
  own.commit({ 'new.ts': '' }, 'работа')
  await liftEdits(place)
  expect(own.git('diff', '--name-only', main.head(), 'HEAD')).toBe('new.ts')
})

test('an executable script that was written into a copy, and that the user has taken back since, is no work of its agent', async () => {
  const { main, own, place } = await project({})
  for (const folder of [main, own]) {
    folder.write({ 'other.ts': 'hook' })
    chmodSync(folder.path('other.ts'), 0o755)
  }
  await noteGiven(place, ['other.ts'])
  main.git('checkout', '-q', 'other.ts')
  expect(await givenFiles(place)).toEqual([{ path: 'other.ts', isTracked: true, isOutdated: true }])
})

const NEW_NAMES = ['art.bin', 'new/art.bin']

test.each(NEW_NAMES)('a large file that the user renames to %s is never in a copy twice', async (name) => {
  const { main, own, place } = await project({})
  main.commit({ 'Art.bin': 'x'.repeat(200_000), 'new/a.txt': '' })
  const follow = async () => takeUp(place, main.head(), own.head(), (await newFor(place, main.head()))!)
  await follow()
  main.git('mv', 'Art.bin', name)
  main.commit({ 'price.ts': '' })
  await follow()
  const pictures = ['HEAD', 'HEAD@{1}', 'HEAD@{2}'].map((commit) =>
    own.git('ls-tree', '-r', '--name-only', commit, 'Art.bin', name),
  )
  expect(pictures).toEqual([name, name, 'Art.bin'])
})

test('a submodule that stands elsewhere in the main folder is no edit for a copy that follows it', async () => {
  const { main, own, place } = await project({})
  const lib = initRepo(main.path('lib'), { 'a.c': '' })
  main.git('add', 'lib')
  main.git('commit', '-q', '-m', 'lib')
  lib.commit({ 'b.c': '' })
  await takeUp(place, main.head(), own.head(), (await newFor(place, main.head()))!)
  expect(own.git('rev-parse', 'HEAD:lib')).toBe(main.git('rev-parse', 'HEAD:lib'))
  expect(await newFor(place, main.head())).toBeUndefined()
})

test('git reads a large new picture once, and again when it is another one or stored in another way', async () => {
  const { main, own, place } = await project({})
  await trustFolder(main.root)
  const store = (clean: string, filter = 'art') => {
    main.write({ '.git/info/attributes': `art.bin filter=${filter}\n` })
    const note = `case "$GIT_INDEX_FILE" in *yelto-index*) echo >> '${main.path('../read')}';; esac`
    main.git('config', `filter.${filter}.clean`, `${note}; ${clean}`)
  }
  const reads = () => main.read('../read').length
  const draw = (size: number) => {
    main.write({ 'art.bin': 'x'.repeat(size) })
    // Of what was saved within the same second git is not sure.
    utimesSync(main.path('art.bin'), 0, 0)
  }
  const follow = async () => {
    const wanted = await newFor(place, main.head())
    if (wanted) await takeUp(place, main.head(), own.head(), wanted)
    return [!!wanted, reads(), own.git('cat-file', '-s', 'HEAD:art.bin')]
  }
  store('cat')
  draw(200_000)
  expect(await follow()).toEqual([true, 1, '200000'])
  expect(await follow()).toEqual([false, 1, '200000'])
  main.write({ 'price.ts': 'mine' })
  expect(await follow()).toEqual([true, 1, '200000'])
  draw(200_001)
  expect(await follow()).toEqual([true, 2, '200001'])
  store('head -c 9', 'short')
  expect(await follow()).toEqual([true, 3, '9'])

  const id = own.git('rev-parse', 'HEAD:art.bin')
  rmSync(main.path(`.git/objects/${id.slice(0, 2)}/${id.slice(2)}`))
  expect(await follow()).toEqual([false, 4, '9'])
})

test('an agent that saves a file while its copy gets what the user has pulled releases just that beside it', async () => {
  const { main, app } = await openProject({ 'b.txt': 'one\ntwo\nthree\n' })
  const own = await app.launch('pane-a')
  main.commit({ 'a.txt': '', 'art.bin': 'x'.repeat(200_000), 'b.txt': 'ONE\ntwo\nthree\n' })
  await savesMeanwhile({ main, own }, 'b.txt')
  app.beginTurn('pane-a')
  await vi.waitFor(() => expect(own.has('art.bin')).toBe(true), 20_000)
  expect((await app.ask('pane-a', 'start', { note: 'работа' })).code).toBe(0)
  expect([main.read('a.txt'), main.read('b.txt')]).toEqual(['', 'ONE\ntwo\nthree\nagent\n'])
  expect(main.git('log', '-1', '--format=', '--name-only', '--grep=работа')).toBe('b.txt')
})

test('an edit that the copy was never given stays loose too, once nobody writes in the file', async () => {
  const { main, own, release } = await project({ 'loose.ts': '' })
  own.commit({ 'price.ts': 'A\nb\nc\n', 'other.ts': '2\n' })
  main.write({ 'price.ts': 'a\nb\nc\nmine\n', 'other.ts': '3\n' })
  expect((await release()).inTheWay.sort()).toEqual(['other.ts', 'price.ts'])
  utimesSync(main.path('price.ts'), 0, 0)
  utimesSync(main.path('other.ts'), 0, 0)
  expect(await release()).toEqual({ inTheWay: ['other.ts'], taken: [] })
  expect(main.read('price.ts')).toBe('a\nb\nc\nmine\n')
  main.git('checkout', 'other.ts')
  expect(await release()).toEqual({ inTheWay: [], taken: [] })
  expect([main.git('show', 'HEAD:price.ts'), main.read('price.ts')]).toEqual(['A\nb\nc', 'A\nb\nc\nmine\n'])
})

test('a file whose name only changes its case arrives on a disk that sees no difference', async () => {
  const { main, own, release } = await project({})
  own.git('mv', 'price.ts', 'Price.ts')
  own.commit({ 'Price.ts': 'A\nb\nc\n' })
  main.git('config', 'core.ignoreCase', 'true')
  linkSync(main.path('price.ts'), main.path('Price.ts')) // one file by both names, as such a disk has it
  expect(await release()).toEqual({ inTheWay: [], taken: [] })
  expect(main.read('Price.ts')).toBe('A\nb\nc\n')
})

test.each<[string, (own: ReturnType<typeof folderAt>, main: ReturnType<typeof folderAt>) => void, string[]]>([
  ['amends the first commit', (own) => own.git('commit', '-q', '-a', '--amend', '-m', 'своё'), ['своё', 'начало']],
  [
    'rebases onto a branch that moved',
    (own, main) => {
      own.git('commit', '-q', '-a', '-m', 'своё')
      main.git('commit', '-q', '--only', '-m', 'чужое', 'other.ts')
      own.git('rebase', '-q', 'main')
    },
    ['своё', 'чужое', 'начало'],
  ],
  [
    'merges the branch with the same edit, committed by now',
    (own, main) => {
      own.git('commit', '-q', '-a', '-m', 'своё')
      main.git('commit', '-q', '--only', '-m', 'цена', 'price.ts')
      own.git('merge', '-q', '--no-edit', 'main')
    },
    ["Merge branch 'main' into yelto/pane-516b9783fca5", 'цена', 'своё', 'начало'],
  ],
])('only the work is released when the agent %s', async (_what, work, subjects) => {
  const { main, own, release } = await project({ 'price.ts': 'половина', 'other.ts': '1\n2\n' })
  own.write({ 'gone.ts': 'снова' })
  own.git('add', '-A')
  work(own, main)
  const onMain = subjects.includes('цена') ? 'половина' : 'a\nb\nc'
  expect((await release()).inTheWay).toEqual([])
  expect(main.git('log', '--topo-order', '--format=%s').split('\n').sort()).toEqual(subjects.sort())
  expect([main.git('show', 'HEAD:price.ts'), main.read('price.ts')]).toEqual([onMain, 'половина'])
  expect(existsSync(own.path('.git'))).toBe(true)
})

test('a signed commit of a colleague that the agent has merged stays the same', async () => {
  const { main, own, release } = await project({ 'price.ts': 'a\nb\nc\nmine\n' })
  own.git('switch', '-q', '--detach', 'main')
  own.commit({ 'price.ts': 'A\nb\nc\n' }, 'коллега')
  const signature = '\ngpgsig -----BEGIN PGP SIGNATURE-----\n -----END PGP SIGNATURE-----\n\n'
  own.write({ signed: own.git('cat-file', 'commit', 'HEAD').replace('\n\n', signature) })
  const theirs = own.git('hash-object', '-t', 'commit', '-w', 'signed')
  own.git('clean', '-fq')
  own.git('switch', '-q', '-')
  own.git('merge', '-q', '--no-edit', theirs)
  expect(await release()).toEqual({ inTheWay: [], taken: [] })
  expect([main.git('merge-base', theirs, 'HEAD'), main.read('price.ts')]).toEqual([theirs, 'A\nb\nc\nmine\n'])
})

test('work on a large file that the user has changed too is released', async () => {
  const data = 'строка большой записной книжки\n'.repeat(320_000)
  const { main, own, release } = await project({ 'price.ts': data })
  own.write({ 'price.ts': `${data}агент\n` })
  expect(await release()).toEqual({ inTheWay: [], taken: ['price.ts'] })
  expect(main.read('price.ts').endsWith('книжки\nагент\n')).toBe(true)
})

test('a conflict stays as the agent has resolved it, where he had built on an edit that the user has committed since', async () => {
  const { main, app } = await openProject({ 'f.txt': 'one\ntwo\n' })
  main.write({ 'f.txt': 'one\nuser\ntwo\n' })
  const copy = await app.launch('pane-a')
  copy.write({ 'f.txt': 'one\nuser\nagent\ntwo\n' })
  main.commit({ 'f.txt': 'one\nmore\nuser\ntwo\n' })
  expect((await app.ask('pane-a', 'start')).code).toBe(4)

  const resolved = 'one\nuser\nagent\nmore\ntwo\n'
  copy.commit({ 'f.txt': resolved })
  copy.commit({ 'g.txt': '' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.read('f.txt'), main.git('status', '--porcelain')]).toEqual([resolved, ''])
})

test.each<[string, (main: TestFolder) => unknown]>([
  [
    'with what a colleague has sent since',
    (main) => {
      main.git('commit', '-q', '-am', 'правка')
      main.git('clone', '-q', main.root, '../colleague')
      const colleague = folderAt(main.path('../colleague'))
      colleague.commit({ 'new.txt': '' })
      main.git('fetch', '-q', colleague.root, 'main:topic')
    },
  ],
  [
    'on another branch',
    (main) => {
      main.git('switch', '-q', '-c', 'topic')
      main.commit({ 'new.txt': '' })
      main.git('switch', '-q', 'main')
    },
  ],
  [
    'as a server has squashed it',
    (main) => {
      main.git('stash')
      const server = folderAt(main.path('../server'))
      main.git('worktree', 'add', '-q', '-b', 'topic', server.root)
      server.commit({ 'a.txt': 'one\nмоё\ntwo\nthree\n', 'new.txt': '' }, 'правка (#1)')
    },
  ],
])('an edit that the user has committed stays when his agent merges it %s', async (_, commit) => {
  const { main, app } = await openProject()
  main.write({ 'a.txt': 'one\nмоё\ntwo\nthree\n' })
  const copy = await app.launch('pane-a')
  commit(main)
  copy.git('merge', '-q', 'topic')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.read('a.txt'), main.has('new.txt')]).toEqual(['one\nмоё\ntwo\nthree\n', true])
  expect(main.git('status', '--porcelain')).toBe('')
})

test.each(['', 'rebased '])('an edit stays loose when the user has looked at his agent’s %sbranch', async (rebased) => {
  const { main, app } = await openProject()
  main.write({ 'a.txt': 'one\nмоё\ntwo\nthree\n' })
  const copy = await app.launch('pane-a')
  copy.commit({ 'new.txt': '' })
  main.git('stash')
  if (rebased) {
    main.commit({ 'other.txt': '' })
    copy.git('rebase', '-q', 'main')
  }
  main.git('switch', '-q', '--detach', copy.head())
  main.git('switch', '-q', 'main')
  main.git('stash', 'pop')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.has('new.txt'), main.git('status', '--porcelain')]).toEqual([true, ' M a.txt'])
})

test.each<[step: string, (main: TestFolder) => unknown]>([
  [
    'merge',
    (main) => {
      main.git('clone', '-q', main.root, '../colleague')
      const colleague = folderAt(main.path('../colleague'))
      colleague.commit({ 'new.txt': '' })
      main.git('fetch', '-q', colleague.root, 'main:server')
    },
  ],
  [
    'rebase',
    (main) => {
      main.commit({ 'new.txt': '' })
      main.git('branch', 'server')
    },
  ],
])(
  'what is released stays beside an edit when its agent goes to a server’s older branch by git %s',
  async (step, send) => {
    const { main, app } = await openProject({ 'f.txt': '1\n2\n3\n4\n' })
    const copy = await app.launch('pane-a')
    copy.commit({ 'f.txt': 'работа\n1\n2\n3\n4\n' })
    send(main)
    main.write({ 'f.txt': '1\n2\n3\n4\nмоё\n' })
    utimesSync(main.path('f.txt'), 0, 0)
    expect((await app.ask('pane-a', 'start')).code).toBe(0)
    copy.git(step, '-q', 'server')
    expect((await app.ask('pane-a', 'start')).code).toBe(0)
    expect([main.read('f.txt'), main.has('new.txt')]).toEqual(['работа\n1\n2\n3\n4\nмоё\n', true])
    expect(main.git('status', '--porcelain')).toBe(' M f.txt')
  },
)

test('released work that the user only takes back by hand stays committed when its agent merges an older state', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  main.git('branch', 'server')
  copy.commit({ 'a.txt': 'one\nработа\ntwo\nthree\n', 'new.txt': '' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  const server = folderAt(main.path('../server'))
  main.git('worktree', 'add', '-q', server.root, 'server')
  server.commit({ 'other.txt': '' })
  main.write({ 'a.txt': 'one\ntwo\nthree\n' })
  rmSync(main.path('new.txt'))
  copy.commit({ 'more.txt': '' })
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  copy.git('merge', '-q', 'server')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.has('other.txt'), main.git('status', '--porcelain')]).toEqual([true, ' M a.txt\n D new.txt'])
})

test('an edit stays loose when an agent merges work with which another one has squashed it', async () => {
  const { main, app } = await openProject()
  main.write({ 'a.txt': 'one\nмоё\ntwo\nthree\n' })
  const [copy, other] = [await app.launch('pane-a'), await app.launch('pane-b')]
  other.commit({ 'new.txt': '' })
  other.git('reset', '-q', '--soft', 'main')
  other.git('commit', '-q', '-m', 'всё')
  copy.commit({ 'more.txt': '' })
  copy.git('merge', '-q', other.head())
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.has('new.txt'), main.git('status', '--porcelain')]).toEqual([true, ' M a.txt'])
})

test('an edit that the user has committed stays when an agent merges what another one has released on it', async () => {
  const { main, app } = await openProject()
  main.write({ 'a.txt': 'one\nмоё\ntwo\nthree\n' })
  const copy = await app.launch('pane-a')
  copy.commit({ 'more.txt': '' })
  main.git('switch', '-q', '-c', 'topic')
  main.git('commit', '-q', '-a', '-m', 'его')
  const other = await app.launch('pane-b')
  other.commit({ 'new.txt': '' })
  expect((await app.ask('pane-b', 'start')).code).toBe(0)
  await app.ask('pane-b', 'done')
  main.git('switch', '-q', 'main')
  copy.git('merge', '-q', 'topic')
  expect((await app.ask('pane-a', 'start')).code).toBe(0)
  expect([main.read('a.txt'), main.has('new.txt')]).toEqual(['one\nмоё\ntwo\nthree\n', true])
})

test.each(['', 'работа'])(
  'a line that is edited again after its commit stays loose beside the work "%s" on a server’s older branch',
  async (work) => {
    const lines = 'one\n2\n3\n4\nfive\n'
    const { main, app } = await openProject({ 'f.txt': lines })
    main.git('branch', 'server')
    const copy = await app.launch('pane-a')
    main.commit({ 'f.txt': lines.replace('one', 'моё') })
    main.write({ 'f.txt': lines.replace('one', 'моё снова') })
    utimesSync(main.path('f.txt'), 0, 0)
    copy.git('switch', '-q', '-c', 'topic', 'server')
    copy.commit({ 'new.txt': '' })
    main.git('branch', '-f', 'server', copy.head())
    copy.git('switch', '-q', '-')
    copy.git('merge', '-q', 'server')
    expect((await app.ask('pane-a', 'start')).code).toBe(0)
    copy.git('rebase', '-q', 'server')
    if (work) copy.commit({ 'f.txt': copy.read('f.txt').replace('five', work) })
    expect((await app.ask('pane-a', 'start')).code).toBe(0)
    expect(main.git('show', 'HEAD:f.txt')).toBe(
      lines
        .replace('one', 'моё')
        .replace('five', work || 'five')
        .trim(),
    )
    expect(main.git('status', '--porcelain')).toBe(' M f.txt')
  },
)

test('the user hears of an edit that comes back with the work, since the agent has built on it', async () => {
  const { main, app } = await openProject({ 'f.txt': 'one\ntwo\n', 'g.txt': 'one\ntwo\nthree\n' })
  main.write({ 'f.txt': 'one\nuser\ntwo\n', 'g.txt': 'user\none\ntwo\nthree\n' })
  const copy = await app.launch('pane-a')
  copy.write({ 'f.txt': 'one\nuser\nagent\ntwo\n', 'g.txt': 'user\none\ntwo\nthree\nagent\n' })
  main.git('checkout', '-q', '.')
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain('теперь они в её коммитах: f.txt.')
  expect(main.read('g.txt')).toBe('one\ntwo\nthree\nagent\n')
})

test.each<[string, (main: TestFolder, copy: TestFolder) => void, (main: TestFolder, copy: TestFolder) => void]>([
  ['a hook has refused it', (main) => main.hook('pre-commit', 'test -e ok'), (_main, copy) => copy.write({ ok: '' })],
  [
    'another file was in the way',
    (main, copy) => {
      main.write({ 'b.txt': 'user\n' })
      copy.write({ 'b.txt': 'agent\n' })
    },
    (main) => main.git('checkout', '--', 'b.txt'),
  ],
  [
    'another branch was chosen, and the user has dropped his edit since',
    (main) => main.git('switch', '-q', '-c', 'other'),
    (main) => {
      main.git('switch', '-q', 'main')
      main.git('checkout', '--', 'a.txt')
    },
  ],
])('a release is repeated with the edit on which the agent has built: %s', async (_why, hinder, free) => {
  const { main, app } = await openProject({ 'b.txt': 'b\n' })
  main.write({ 'a.txt': 'one\nTWO\nthree\n' })
  const copy = await app.launch('pane-a')
  copy.write({ 'a.txt': 'one\nTWO and more\nthree\n' })
  hinder(main, copy)
  expect((await app.ask('pane-a', 'start')).code).toBeGreaterThan(0)
  free(main, copy)
  expect((await app.ask('pane-a', 'start')).text).toContain('теперь они в её коммитах: a.txt')
  expect([main.read('a.txt'), main.git('diff', 'HEAD')]).toEqual(['one\nTWO and more\nthree\n', ''])
})

test.each<[string, (main: TestFolder, copy: TestFolder) => void, number]>([
  [
    'resolves a conflict',
    (main, copy) => {
      copy.write({ 'b.txt': 'agent\n' })
      main.write({ 'b.txt': 'user\n' })
      main.git('commit', '-q', '-m', 'b', '--', 'b.txt')
    },
    4,
  ],
  ['has begun a branch of his own', (_main, copy) => copy.git('switch', '-q', '-c', 'pull-request', 'main'), 0],
])('an agent that %s without the user’s edit does not write over it', async (_what, begin, code) => {
  const { main, app } = await openProject({ 'b.txt': 'b\n' })
  main.write({ 'a.txt': 'user\ntwo\nthree\n' })
  const copy = await app.launch('pane-a')
  begin(main, copy)
  if (code) expect((await app.ask('pane-a', 'start')).code).toBe(code)
  expect(copy.read('a.txt')).toBe('one\ntwo\nthree\n')
  copy.commit({ 'a.txt': 'agent\ntwo\nthree\n', 'b.txt': 'both\n' })
  const { text } = await app.ask('pane-a', 'start')
  expect([text, main.read('a.txt')]).toEqual([expect.stringContaining('правят те же файлы'), 'user\ntwo\nthree\n'])
})

test.each<[string, string, (main: TestFolder) => void, (copy: TestFolder) => void]>([
  [
    'a line that he has added',
    'a.txt',
    (main) => main.write({ 'a.txt': 'one\ndebug\ntwo\nthree\nmine\n' }),
    (copy) => copy.write({ 'a.txt': 'one\ntwo\nthree\nmine\n' }),
  ],
  [
    'a new file',
    'draft.txt',
    (main) => main.write({ 'draft.txt': 'draft\n' }),
    (copy) => rmSync(copy.path('draft.txt')),
  ],
  ['a deletion', 'a.txt', (main) => rmSync(main.path('a.txt')), (copy) => copy.write({ 'a.txt': 'one\ntwo\nthree\n' })],
])('the user’s loose edits stay his, and an agent that has undone one hears that: %s', async (_, path, edit, undo) => {
  const { main, app } = await openProject()
  main.hook('pre-commit', 'test -e ok')
  edit(main)
  const stateIn = (folder: TestFolder) => folder.has(path) && folder.read(path)
  const before = stateIn(main)
  const copy = await app.launch('pane-a')
  undo(copy)
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain(`выпуск не отменяет: ${path}.`)
  expect(text).toContain('отличается от того, что был в копии')
  expect(text).not.toContain('твоя работа уже')
  expect([stateIn(main), stateIn(copy)]).toEqual([before, before])

  undo(copy)
  copy.write({ 'b.txt': '' })
  const refused = await app.ask('pane-a', 'start')
  expect(refused).toEqual({ code: 1, text: expect.stringContaining(`выпуск не отменяет: ${path}.`) })
})

type App = Awaited<ReturnType<typeof openProject>>['app']

test.each<[string, (main: TestFolder, copy: TestFolder, app: App) => unknown]>([
  [
    'the user has undone it too',
    (main, copy) => {
      copy.write({ 'a.txt': 'one\ntwo\nthree\n' })
      main.git('checkout', '-q', '.')
    },
  ],
  [
    'the user has undone it too, and the agent has worked on the file',
    (main, copy) => {
      copy.write({ 'a.txt': 'one\ntwo\nthree\nagent\n' })
      main.git('checkout', '-q', '.')
    },
  ],
  [
    'the user has installed a skill beside it',
    (main, _copy, app) =>
      app.changeProject(main.root, ['.claude/skills/demo'], async () =>
        main.write({ '.claude/skills/demo/SKILL.md': '' }),
      ),
  ],
  [
    'the user has gone on with it, and the agent has merged his commit',
    (main, copy) => {
      main.commit({ 'a.txt': 'user\none\ntwo\nthree\nmore\n' })
      copy.git('merge', '-q', '--no-edit', 'main')
    },
  ],
  ['the agent has begun a branch without it', (_main, copy) => copy.git('switch', '-q', '-c', 'own', 'main')],
])('an agent hears of no edit left undone when %s', async (_, proceed) => {
  const { main, app } = await openProject()
  main.write({ 'a.txt': 'user\none\ntwo\nthree\n' })
  const copy = await app.launch('pane-a')
  await proceed(main, copy, app)
  copy.write({ 'b.txt': '' })
  const { code, text } = await app.ask('pane-a', 'start')
  expect([code, text]).toEqual([0, expect.not.stringContaining('не отменяет')])
})

test('an agent that has resolved a conflict without the user’s edits hears that they are not checked', async () => {
  const { main, app } = await openProject({ 'b.txt': 'b\n' })
  main.write({ 'a.txt': 'user\none\ntwo\nthree\n' })
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': 'agent\n' })
  main.write({ 'b.txt': 'user\n' })
  main.git('commit', '-q', '-m', 'b', '--', 'b.txt')
  expect((await app.ask('pane-a', 'start')).code).toBe(4)
  copy.commit({ 'b.txt': 'both\n' })
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain('отличается от того, что был в копии')
})

test.each<[string, string, string, (main: TestFolder, copy: TestFolder, app: App) => unknown]>([
  [
    'is to check again without an edit that the user has dropped',
    'отличается от того, что был в копии',
    'helper.ts',
    (main) => rmSync(main.path('helper.ts')),
  ],
  [
    'has checked its work beside the user’s edit of the same file',
    'ровно то, что ты проверил',
    'a.txt',
    (_main, copy) => copy.write({ 'a.txt': 'user\none\ntwo\nthree\nagent\n' }),
  ],
  [
    'has checked its work with a skill that was installed later',
    'ровно то, что ты проверил',
    '',
    (main, _copy, app) =>
      app.changeProject(main.root, ['.claude/skills/demo'], async () =>
        main.write({ '.claude/skills/demo/SKILL.md': '' }),
      ),
  ],
  [
    'has checked its work when the project’s hook only formats it',
    'ровно то, что ты проверил',
    'a.txt',
    (main) => main.hook('pre-commit', 'echo >> b.txt; git add b.txt'),
  ],
])('an agent %s', async (_, told, edited, proceed) => {
  const { main, app } = await openProject()
  if (edited) main.write({ [edited]: 'user\none\ntwo\nthree\n' })
  const copy = await app.launch('pane-a')
  await proceed(main, copy, app)
  copy.write({ 'b.txt': '' })
  expect(await app.ask('pane-a', 'start')).toEqual({ code: 0, text: expect.stringContaining(told) })
})

test.each<[string, number, (main: TestFolder) => void]>([
  ['work of others is in conflict with its own', 4, (main) => main.commit({ 'b.txt': 'user\n' })],
  [
    'work of others has come, and the user edits a file of its own',
    5,
    (main) => {
      main.commit({ 'd.txt': '' })
      main.write({ 'b.txt': 'user\n' })
    },
  ],
  [
    'the user has taken back a commit, and edits a file of its own',
    5,
    (main) => {
      main.git('reset', '-q', '--hard', 'HEAD^')
      main.write({ 'b.txt': 'user\n' })
    },
  ],
  [
    'the user has dropped an edit, and edits a file of its own',
    5,
    (main) => {
      rmSync(main.path('helper.ts'))
      main.write({ 'b.txt': 'user\n' })
    },
  ],
])('an agent is to check its copy before it tries again when %s', async (_, code, proceed) => {
  const { main, app } = await openProject({ 'b.txt': 'b\n' })
  main.commit({ 'c.txt': '' })
  main.write({ 'helper.ts': '' })
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': 'agent\n' })
  proceed(main)
  const refused = await app.ask('pane-a', 'start')
  expect(refused).toEqual({ code, text: expect.stringContaining('перед следующим start прогони в ней проверки') })
  if (code === 5) expect((await app.ask('pane-a', 'start')).text).not.toContain('прогони в ней')
})

test.each(['released', 'in conflict'])(
  'an agent that tags a version in its copy hears, when that is %s, which tags would publish the user’s edits',
  async (state) => {
    const { main, app } = await openProject()
    main.git('tag', 'v1')
    main.write({ 'half.txt': 'не дописано' })
    const copy = await app.launch('pane-a')
    copy.commit({ 'a.txt': '2\n' }, 'версия 2')
    copy.git('tag', '-a', 'v2', '-m', 'версия 2')
    copy.git('tag', 'latest')
    if (state === 'in conflict') main.commit({ 'a.txt': 'моё\n' })
    const { code, text } = await app.ask('pane-a', 'start')
    expect([code, text]).toEqual([state === 'released' ? 0 : 4, expect.stringContaining('Метки latest, v2 ты')])
    if (code > 0) return
    for (const tag of ['v2', 'latest']) main.git('tag', '-f', tag)
    copy.commit({ 'b.txt': '' })
    expect((await app.ask('pane-a', 'start')).text).not.toContain('Метки')
  },
)

test('an agent that has missed the answer to a release hears with the next one that others’ work has come', async () => {
  const { main, app } = await openProject()
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': '' })
  main.commit({ 'c.txt': '' }, 'чужое')
  await app.ask('pane-a', 'start', {}, () => false)
  const next = await startCopies(main.root)
  next.running.add('pane-a')
  const { text } = await next.ask('pane-a', 'start')
  expect(text).toContain('пришли выпуски других окон (1): чужое')
  expect((await next.ask('pane-a', 'start')).text).toContain('ровно то, что ты проверил')
})

test('an agent hears before it deploys that others have added migrations beside its own, until they are joined', async () => {
  const { main, app } = await openProject({ 'bot/versions/1_users.py': '' })
  const [first, second] = [await app.launch('pane-a'), await app.launch('pane-b')]
  const next = "down_revision = '1'\n"
  first.write({ 'bot/versions/2_payments.py': next, 'shop/migrations/0002_a.py': 'class Migration(M):\n' })
  second.write({ 'bot/versions/2_referrals.py': next })
  expect((await app.ask('pane-a', 'start')).text).not.toContain('миграции')
  await app.ask('pane-a', 'done')
  expect((await app.ask('pane-b', 'start')).text).toContain('добавили миграции в bot/versions. ')
  second.write({ 'bot/versions/3_merge.py': next })
  expect((await app.ask('pane-b', 'start')).text).not.toContain('миграции')
  expect(main.has('bot/versions/3_merge.py')).toBe(true)
})

test('an agent whose release stops at a conflict hears of others’ migrations, and what to keep out of the merge', async () => {
  const journal = 'db/meta/_journal.json' // of Drizzle
  const { app } = await openProject({ 'shop/models.py': 'name\n', [journal]: '[]' })
  const [first, second] = [await app.launch('pane-a'), await app.launch('pane-b')]
  const next = 'class Migration(M):\n'
  first.write({ 'shop/models.py': 'name, price\n', 'shop/migrations/0002_price.py': next, [journal]: '[1]' })
  second.write({ 'shop/models.py': 'name, stock\n', 'shop/migrations/0002_stock.py': next, [journal]: '[2]' })
  await app.ask('pane-a', 'start')
  await app.ask('pane-a', 'done')
  const { text } = await app.ask('pane-b', 'start')
  expect(text).toContain('КОНФЛИКТ')
  expect(text).toContain('добавили миграции в shop/migrations. ')
  expect(text).toContain('создай заново (drizzle-kit generate)')
  expect(text).toContain('правки в других местах закоммить отдельно')
})

test('an agent hears of the user’s new edits that came after a hook had refused its work', async () => {
  const { main, app } = await openProject()
  main.hook('pre-commit', 'test -e ok')
  const copy = await app.launch('pane-a')
  copy.write({ 'b.txt': '' })
  main.write({ 'a.txt': 'user\n' })
  expect((await app.ask('pane-a', 'start')).code).toBe(1)
  copy.write({ ok: '' })
  expect((await app.ask('pane-a', 'start')).text).toContain('отличается от того, что был в копии')
})

test('an agent whose work needs the user’s loose file hears that a push leaves it out, also where a hook has missed it', async () => {
  const { main, app } = await openProject()
  main.hook('pre-commit', 'test ! -e cart.js || test -e price.js')
  main.write({ 'price.js': '' })
  const copy = await app.launch('pane-a')
  copy.write({ 'cart.js': 'import "./price.js"' })
  const refused = await app.ask('pane-a', 'start')
  expect(refused).toEqual({
    code: 1,
    text: expect.stringMatching(/\(price\.js\).*закоммить её в копии/),
  })
  copy.git('add', 'cart.js')
  copy.git('commit', '-q', '-m', 'корзина')
  const { text } = await app.ask('pane-a', 'start')
  expect(main.committed()).not.toContain('price.js')
  expect(text).toMatch(/: price\.js\. .*В push их не будет/)
  expect(text).not.toContain('сразу сборка и выкатка')

  main.commit({ 'price.js': '' })
  const next = await app.ask('pane-a', 'start')
  expect(next).toEqual({ code: 0, text: expect.not.stringContaining('В push их не будет') })
})

test('hooks check an agent’s work with what the user has committed since, of the edits on which it stands', async () => {
  const { main, app } = await openProject()
  main.hook('pre-commit', 'test ! -e cart.js || test -e price.js')
  main.write({ 'price.js': '', 'loose.js': '' })
  const copy = await app.launch('pane-a')
  copy.commit({ 'own.js': '' }, 'своё')
  copy.write({ 'cart.js': 'import "./price.js"' })
  main.git('add', 'price.js')
  main.git('commit', '-q', '-m', 'цена')
  expect(await app.ask('pane-a', 'start', { note: 'корзина' })).toMatchObject({ code: 0 })
  expect(main.git('log', '--format=%s').split('\n')).toEqual(['корзина', 'своё', 'цена', 'начало'])
  expect(main.git('status', '--porcelain')).toBe('?? loose.js')
})

test('an agent whose work can’t be put onto these commits hears what the hooks have missed', async () => {
  const { main, app } = await openProject()
  main.hook('pre-commit', 'test ! -e cart.js || test -e price.js')
  main.write({ 'price.js': '' })
  const copy = await app.launch('pane-a')
  copy.write({ 'a.txt': 'агент', 'cart.js': 'import "./price.js"' })
  main.commit({ 'price.js': '', 'a.txt': 'пользователь' }, 'цена')
  expect((await app.ask('pane-a', 'start')).text).toContain('без новых коммитов ветки main')
  copy.git('commit', '-q', '--no-verify', '-m', 'корзина')
  expect(() => copy.git('merge', '-q', 'main')).toThrow()
  copy.commit({ 'a.txt': 'оба' }, 'слияние')
  expect(await app.ask('pane-a', 'start')).toMatchObject({ code: 0 })
  expect(main.committed()).toEqual(expect.arrayContaining(['cart.js', 'price.js']))
})

test('git offers no packages that are installed later, unless the project has some in its history', async () => {
  const main = testRepo({ 'app.js': '', 'cases/node_modules/one/index.js': '' })
  await hidePrivateIn(main.root)
  main.write({ 'cases/node_modules/two/index.js': '', 'lib/.venv/pyvenv.cfg': '', 'lib/app.py': '' })
  main.git('add', '-A')
  expect(main.git('diff', '--cached', '--name-only').split('\n')).toEqual([
    'cases/node_modules/two/index.js',
    'lib/app.py',
  ])
})

test.each([
  ['Hugo', 'hugo.toml', 'public'],
  ['Eleventy', '.eleventy.js', '_site'],
])(
  'the pages that %s has built are nobody’s work, also in a project without a .gitignore',
  async (_, settings, built) => {
    const { main, app } = await openProject({ '.gitignore': '', [settings]: '' })
    const page = `${built}/index.html`
    main.write({ [page]: 'прежняя', 'about.md': 'правка' })
    const copy = await app.launch('pane-a')
    expect([copy.has(page), copy.read('about.md')]).toEqual([false, 'правка'])
    copy.write({ [page]: 'агента', 'new.md': '' })
    copy.git('add', '-A')
    main.write({ [page]: 'новая' })
    const { code, text } = await app.ask('pane-a', 'start')
    expect([code, text.includes('не вошло')]).toEqual([0, false])
    expect([main.read(page), main.has('new.md'), main.git('ls-files', built)]).toEqual(['новая', true, ''])
    // Also between the steps in which the list of ignored files is written anew.
    await showSources(main.root)
    expect(main.git('status', '--porcelain', built)).toBe('')
    expect(copy.git('status', '--porcelain')).toBe('')
  },
)

test('sources in a folder that only Hugo would build are brought and released as any others', async () => {
  const { main, app } = await openProject({ '.gitignore': '' })
  main.write({ 'public/logo.svg': 'правка' })
  const copy = await app.launch('pane-a')
  expect(copy.read('public/logo.svg')).toBe('правка')
  copy.write({ 'public/icon.svg': '' })
  await app.ask('pane-a', 'start')
  expect(main.git('ls-files', 'public')).toBe('public/icon.svg')
})

test('git offers what is new in public again, once the project has left Hugo or the user commits his built site', async () => {
  const { root, git, write, path } = testRepo({ 'hugo.toml': '' })
  const offered = async () => {
    await showSources(root)
    await hidePrivateIn(root)
    return git('status', '--porcelain', '-uall', 'public')
  }
  write({ 'public/a.html': '' })
  expect(await offered()).toBe('')
  git('add', '-f', 'public/a.html')
  write({ 'public/b.html': '' })
  expect(await offered()).toBe('A  public/a.html\n?? public/b.html')
  git('rm', '-q', '--cached', 'public/a.html')
  expect(await offered()).toBe('')
  rmSync(path('hugo.toml'))
  expect(await offered()).toBe('?? public/a.html\n?? public/b.html')
})

test('an agent that moves a site away from Hugo has sources in public, once it has taken out the rule for it', async () => {
  const { app } = await openProject({ '.gitignore': 'public/', 'hugo.toml': '' })
  const copy = await app.launch('pane-a')
  copy.write({ '.gitignore': '', 'public/logo.svg': '' })
  expect(copy.git('status', '--porcelain', 'public')).toBe('?? public/')
})

test('git offers nothing that .NET has built, also in a project without a .gitignore', async () => {
  const { main, app } = await openProject({ '.gitignore': '', 'api/Api.csproj': '' })
  main.write({ 'api/bin/Debug/Api.dll': '', 'api/obj/project.assets.json': '', '.vs/a.suo': '' })
  main.write({ 'tools/bin/run.sh': '' })
  const copy = await app.launch('pane-a')
  expect(copy.has('api/obj')).toBe(false)
  copy.write({ 'api/bin/Debug/Api.dll': 'новая', 'web/Web.fsproj': '', 'web/obj/project.assets.json': '' })
  expect((await app.ask('pane-a', 'start')).text).not.toContain('не вошло')
  await app.launch('pane-b')
  expect(copy.git('status', '--porcelain', 'web')).toBe('')
  main.git('add', '-A')
  expect(main.git('diff', '--cached', '--name-only').split('\n')).toEqual(['deps/keep.txt', 'tools/bin/run.sh'])
  expect(main.committed()).toEqual(['.gitignore', 'a.txt', 'api/Api.csproj', 'web/Web.fsproj'])
})

test('what an agent has built with CMake is no work, reaches no branch and goes with its copy', async () => {
  const { main, app } = await openProject({ 'CMakeLists.txt': '' })
  main.write({ 'build-gcc/CMakeCache.txt': '', 'build-gcc/app': 'его' })
  const copy = await app.launch('pane-a')
  expect(copy.has('build-gcc')).toBe(false)
  copy.write({ 'build-asan/CMakeCache.txt': '', 'build-asan/app': '' })
  expect(await app.unreleased('pane-a')).toEqual([])
  await app.launch('pane-b')
  expect(copy.git('status', '--porcelain')).toBe('')
  copy.write({ 'main.cpp': '' })
  expect((await app.ask('pane-a', 'start')).text).not.toContain('build')
  expect([main.has('main.cpp'), main.has('build-asan')]).toEqual([true, false])
  await app.closeAll()
  expect([copy.has('.'), folderAt(main.home).has('trash'), main.read('build-gcc/app')]).toEqual([false, false, 'его'])
  // The folder may have sources one day.
  main.write({ 'build-asan/options.cmake': '' })
  await app.launch('pane-c')
  expect(main.git('status', '--porcelain')).toBe('?? build-asan/')
})

test('new sources stay work wherever CMake has built, and git goes on showing them', async () => {
  const { main, app } = await openProject({ 'core/a.cpp': '', 'linux/package.sh': '' })
  const copy = await app.launch('pane-a')
  copy.write({ 'CMakeFiles/core.dir/link.txt': '', 'linux/CMakeCache.txt': '', 'linux/CMakeFiles/a.o': '' })
  expect(await app.unreleased('pane-a')).toEqual([])
  copy.write({ 'core/b.cpp': '', 'linux/sign.sh': '' })
  symlinkSync('build/compile_commands.json', copy.path('compile_commands.json'))
  expect(await app.unreleased('pane-a')).toEqual([{ paneId: 'pane-a', amount: { files: 3, commits: 0 } }])
  await app.closeAll()
  expect(copy.git('status', '--porcelain').split('\n')).toEqual([
    '?? compile_commands.json',
    '?? core/b.cpp',
    '?? linux/sign.sh',
  ])
  expect(main.has('core/b.cpp')).toBe(false)
})

const cell = (source: string, run?: number) => ({
  cell_type: 'code',
  execution_count: run ?? null,
  outputs: run ? [{ output_type: 'stream', text: [`итог ${run}`] }] : [],
  source: [source],
})
const notebook = (...cells: object[]) => `${JSON.stringify({ cells, nbformat: 4 }, null, 1)}\n`

test.each(['committed', 'loose'])(
  'what a filter keeps out of git stays in the user’s files: his own changes are %s',
  async (edits) => {
    const { main, own, release } = await project({})
    await trustFolder(main.root)
    const strip = `let text = ''
process.stdin.on('data', (part) => (text += part)).on('end', () => {
  const notebook = JSON.parse(text)
  for (const cell of notebook.cells) Object.assign(cell, { outputs: [], execution_count: null })
  process.stdout.write(JSON.stringify(notebook, null, 1) + '\\n')
})`
    main.write({ '.git/strip.cjs': strip, '.git/info/attributes': '*.ipynb filter=strip\n*.conf filter=own\n' })
    main.git('config', 'filter.strip.clean', `'${process.execPath}' '${main.path('.git/strip.cjs')}'`)
    main.git('config', 'filter.own.clean', "sed '/# моё$/d'")
    const conf = 'host = a\npassword = 1 # моё\nport = 1\n'
    main.commit({ 'old.ipynb': notebook(cell('x', 7), cell('y', 8)) })
    main.commit({ 'train.ipynb': notebook(cell('a', 1), cell('fit(x, 1)', 2), cell('c', 3)), 'app.conf': conf })
    const looks = notebook(cell('df = load()', 1), cell('df.head()', 2), cell('df.head()', 3), cell('plot(df)', 4))
    main.commit({ 'looks.ipynb': looks })
    own.git('reset', '-q', '--hard', 'main')
    if (edits === 'loose') {
      main.write({ 'train.ipynb': notebook(cell('A', 1), cell('fit(x, 1)', 2), cell('c', 3)) })
      utimesSync(main.path('train.ipynb'), 1, 1)
    }
    const first = edits === 'loose' ? 'A' : 'a'
    own.commit({
      'train.ipynb': notebook(cell('a'), cell('новая'), cell('fit(x, 9)'), cell('c')),
      'looks.ipynb': notebook(
        cell('df = load()'),
        cell('df.head()'),
        cell('clean(df)'),
        cell('df.head()'),
        cell('plot(df)'),
      ),
      'app.conf': 'host = b\nport = 1\n',
    })
    // The agent has run what it could, and the last cell only before it had changed another one.
    own.write({
      'train.ipynb': notebook(cell('a', 11), cell('новая', 12), cell('fit(x, 9)'), cell('c', 14)),
      'looks.ipynb': notebook(
        ...[cell('df = load()', 21), cell('df.head()', 22), cell('clean(df)', 23), cell('df.head()', 24)],
        cell('plot(df)', 9),
      ),
      'notes/.keep': '',
    })
    own.git('mv', 'old.ipynb', 'notes/new.ipynb')

    expect((await release()).inTheWay).toEqual([])
    expect(main.read('train.ipynb')).toBe(
      notebook(cell(first, 1), cell('новая', 12), cell('fit(x, 9)', 2), cell('c', 3)),
    )
    expect(main.read('looks.ipynb')).toBe(
      notebook(
        ...[cell('df = load()', 1), cell('df.head()', 2), cell('clean(df)', 23), cell('df.head()', 24)],
        cell('plot(df)', 4),
      ),
    )
    const kept = folderAt(main.path('.git/yelto-discard'))
    const [name = ''] = readdirSync(kept.root)
    expect([readdirSync(kept.path(name)), kept.read(`${name}/looks.ipynb`)]).toEqual([['looks.ipynb'], looks])
    expect(main.read('app.conf')).toBe(conf.replace('host = a', 'host = b'))
    expect([main.has('old.ipynb'), main.read('notes/new.ipynb')]).toEqual([false, notebook(cell('x', 7), cell('y', 8))])
    expect(main.git('status', '--porcelain').trim()).toBe(edits === 'loose' ? 'M train.ipynb' : '')
  },
)
