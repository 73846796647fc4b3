import { readFileSync, writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { runGit } from '#main/base/git'
import { folderAt, testRepo } from '#main/base/git/testing'
import { openDatabase } from '#main/programs/sessions'
import { hidePrivateIn, moveBesideUnknown } from './edits.ts'
import { openProject } from './testing.ts'

/** What a server has left that was killed after it had written these records. */
function serve(file: string, mode: string, ...records: string[]) {
  writeFileSync(file, '', { flag: 'a' })
  const database = openDatabase(file)
  database.pragma(`journal_mode = ${mode}`)
  database.exec('CREATE TABLE IF NOT EXISTS tasks (title TEXT)')
  for (const record of records) database.prepare('INSERT INTO tasks VALUES (?)').run(record)
  const parts = mode === 'WAL' ? ['', '-wal', '-shm'] : ['']
  const left = parts.map((part) => [file + part, readFileSync(file + part)] as const)
  database.close()
  for (const [path, content] of left) writeFileSync(path, content)
}

/** As an application finds them that is started now and ended properly. */
function recordsIn(file: string) {
  const database = openDatabase(file)
  try {
    return database.prepare('SELECT title FROM tasks').pluck().all()
  } finally {
    database.close()
  }
}

test.each([
  ['ignored', 'WAL'],
  ['ignored, and added by force', 'WAL'],
  ['new', 'WAL'],
  ['new', 'DELETE'],
  ['tracked', 'WAL'],
  ['tracked with what lies beside it', 'WAL'],
  ['tracked', 'DELETE'],
])('the user keeps his records when an agent has tried its server on its own: %s, %s', async (how, mode) => {
  const isTracked = how.startsWith('tracked')
  const { main, app } = await openProject({ '.gitignore': how.startsWith('ignored') ? '*.db\n' : '' })
  const file = main.path('shop.db')
  serve(file, mode, 'первая')
  if (how === 'tracked') recordsIn(file)
  if (isTracked) {
    main.git('add', '-A')
    main.git('commit', '-qm', 'база')
  }
  serve(file, mode, 'вторая')
  const copy = await app.launch('pane-a')
  // Else it would be missing in what he commits and sends.
  if (how === 'new') expect(main.git('status', '--porcelain', '--', 'shop*')).toBe('?? shop.db')
  const twin = copy.path('shop.db')
  expect(recordsIn(twin)).toEqual(['первая', 'вторая'])

  serve(twin, mode, 'проба')
  copy.write({ 'a.txt': 'работа' })
  copy.git('add', '-A')
  if (how.endsWith('force')) copy.git('add', '-f', 'shop.db-wal', 'shop.db-shm')
  copy.git('commit', '-qm', 'работа')
  const { code, text } = await app.ask('pane-a', 'start')
  expect(text).toContain('остались прежними, с записями пользователя: shop.db.')
  expect([code, main.read('a.txt'), recordsIn(file)]).toEqual([0, 'работа', ['первая', 'вторая']])

  // What he writes from now on damages that of the copy no more.
  serve(file, mode, 'третья')
  await app.launch('pane-a')
  expect(recordsIn(twin).slice(0, 2)).toEqual(['первая', 'вторая'])
  expect(recordsIn(file)).toEqual(['первая', 'вторая', 'третья'])
})

test.each(['new', 'tracked'])('the user keeps his DuckDB when an agent has run dbt on its own: %s', async (how) => {
  // It begins with a checksum.
  const databaseWith = (records: string) => `\x01\x02\x03\x04\x05\x06\x07\x08DUCK${records}`
  const { main, app } = await openProject()
  if (how === 'tracked') main.commit({ 'dev.duckdb': databaseWith('первая') })
  const own = { 'dev.duckdb': databaseWith('первая, вторая'), 'dev.duckdb.wal': 'третья' }
  main.write(own)
  const copy = await app.launch('pane-a')
  const readAll = ({ read }: Pick<typeof main, 'read'>) => Object.keys(own).map(read)
  expect(readAll(copy)).toEqual(Object.values(own))

  copy.write({ 'dev.duckdb': databaseWith('проба'), 'dev.duckdb.wal': 'ещё проба', 'a.txt': 'работа' })
  copy.git('add', '-A')
  copy.git('commit', '-qm', 'работа')
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain('остались прежними, с записями пользователя: dev.duckdb.')
  expect([main.read('a.txt'), ...readAll(main)]).toEqual(['работа', ...Object.values(own)])
})

test('an agent works with the login to Telegram that the user has saved, and git gets neither that nor its own', async () => {
  const { main, app } = await openProject()
  const file = main.path('anon.session')
  serve(file, 'DELETE', 'вход')
  const copy = await app.launch('pane-a')
  expect(recordsIn(copy.path('anon.session'))).toEqual(['вход'])

  serve(copy.path('anon.session'), 'DELETE', 'чаты')
  serve(copy.path('bot.session'), 'DELETE', 'вход бота')
  copy.write({ 'parser.py': 'работа' })
  const { text } = await app.ask('pane-a', 'start')
  expect(text).toContain('с записями пользователя: anon.session.')
  expect(text).toContain('bot.session')
  expect([main.committed(), recordsIn(file)]).toEqual([['.gitignore', 'a.txt', 'parser.py'], ['вход']])
  copy.git('add', '-A')
  expect(copy.git('diff', '--cached', '--name-only')).toBe('')
})

test('the database of a task takes no other’s place while records of the user’s lie beside that', async () => {
  const main = testRepo({ 'a.txt': '' })
  const file = main.path('shop.db')
  serve(file, 'WAL', 'первая')
  recordsIn(file)
  main.git('add', 'shop.db')
  main.git('commit', '-qm', 'база')
  await hidePrivateIn(main.root)
  const task = folderAt(`${main.root}-task`)
  main.git('worktree', 'add', '-q', task.root)
  serve(task.path('shop.db'), 'WAL', 'проба')
  recordsIn(task.path('shop.db'))
  task.commit({ 'a.txt': 'работа' })

  serve(file, 'WAL', 'вторая')
  expect(main.git('status', '--porcelain')).toBe('')
  const commit = task.head()
  await moveBesideUnknown({ repo: main.root, copy: task.root }, commit, () =>
    runGit(main.root, ['merge', '-q', '--ff-only', commit]),
  )
  expect([main.head(), main.read('a.txt'), recordsIn(file)]).toEqual([commit, 'работа', ['первая', 'вторая']])
})
