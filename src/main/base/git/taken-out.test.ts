import { cpSync, linkSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runGit } from './runner.ts'
import { bringBackTakenOut, keepTakenOut } from './taken-out.ts'
import { folderAt, testRepo } from './testing.ts'

test('what was only taken out of git stays where others get that, and what was deleted goes', async () => {
  const folders = { 'uploads/a.png': '', 'src/a.ts': '', 'double/a.ts': 'former' }
  const main = testRepo({ 'base.db': 'записи', 'old.ts': '', ...folders })
  const other = folderAt(`${main.root}-other`)
  main.git('worktree', 'add', '-q', '-b', 'other', other.root)
  other.git('rm', '-rq', '--cached', 'base.db', 'uploads')
  other.git('rm', '-rq', 'old.ts', 'double')
  symlinkSync('src', other.path('double'))
  other.commit({ '.gitignore': 'base.db\nuploads/\n' })
  const commit = other.head()
  const { ino } = statSync(main.path('base.db'))

  const merge = (...how: string[]) =>
    keepTakenOut(main.root, { commit, origin: other.root }, () => runGit(main.root, ['merge', ...how]))
  await expect(merge('--ff-only', 'nowhere')).rejects.toThrow()
  await merge('--ff-only', 'other')
  expect([main.has('old.ts'), main.has('uploads/a.png'), main.git('status', '--porcelain')]).toEqual([false, true, ''])
  // The very same file: a server may have it open.
  expect(statSync(main.path('base.db')).ino).toBe(ino)
})

test('a file whose name only changes its case is not taken out of git, on a disk that sees no difference', async () => {
  const main = testRepo({ 'Price.ts': 'a' })
  const other = folderAt(`${main.root}-other`)
  main.git('worktree', 'add', '-q', '-b', 'other', other.root)
  other.git('mv', 'Price.ts', 'price.ts')
  other.commit({ 'price.ts': 'b' })
  linkSync(other.path('price.ts'), other.path('Price.ts')) // one file by both names, as such a disk has it
  const merge = () => runGit(main.root, ['merge', '-q', '--ff-only', 'other'])
  await keepTakenOut(main.root, { commit: other.head(), origin: other.root }, merge)
  expect([main.has('Price.ts'), main.read('price.ts')]).toEqual([false, 'b'])
})

/** A project whose files another worktree has taken out of git. */
function project() {
  const main = testRepo({ 'data/base.db': 'записи', 'uploads/a.png': 'фото' })
  const other = folderAt(`${main.root}-other`)
  main.git('worktree', 'add', '-q', '-b', 'other', other.root)
  other.git('rm', '-rq', '--cached', '.')
  other.commit({ '.gitignore': 'data/\nuploads/\n' })
  const commit = other.head()
  return {
    main,
    keep: (step: () => Promise<unknown>) => keepTakenOut(main.root, { commit, origin: other.root }, step),
    merge: () => runGit(main.root, ['merge', '-q', '--ff-only', commit]),
  }
}

/** What git's folder has kept of the project's files. */
const keptIn = (root: string) =>
  readdirSync(join(root, '.git'), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.parentPath.includes('yelto'))
    .map((entry) => readFileSync(join(entry.parentPath, entry.name), 'utf8'))

test.each([
  ['arrives', ['записи', 'последние', false], ['новая', 'журнал новой']],
  ['fails', ['новая', undefined, true], ['записи', 'последние']],
])('a database that a server begins during a merge that %s replaces none', async (how, there, aside) => {
  const { main, keep, merge } = project()
  const [file, latest, journal] = ['data/base.db', 'data/base.db-wal', 'data/base.db-journal'] as const
  main.write({ [latest]: 'последние' })
  const done = keep(async () => {
    if (how === 'arrives') await merge()
    for (const former of [file, latest]) rmSync(main.path(former), { force: true })
    main.write({ [file]: 'новая', [journal]: 'журнал новой' })
    if (how === 'fails') throw new Error('отказ')
  })
  await (how === 'fails' ? expect(done).rejects.toThrow('отказ') : done)
  const records = main.has(latest) ? main.read(latest) : undefined
  expect([main.read(file), records, main.has(journal)]).toEqual(there)
  expect(keptIn(main.root).sort()).toEqual(aside.sort())
})

test('after a crash in the merge the files are back once the project is opened, each as soon as it has room', async () => {
  const { main, keep, merge } = project()
  const crashed = folderAt(`${main.root}-crashed`)
  await keep(async () => {
    await merge()
    cpSync(main.root, crashed.root, { recursive: true })
  })
  crashed.write({ uploads: 'файл на месте папки' })
  await bringBackTakenOut(crashed.root)
  expect([crashed.read('data/base.db'), keptIn(crashed.root)]).toEqual(['записи', ['фото']])
  rmSync(crashed.path('uploads'))
  await bringBackTakenOut(crashed.root)
  expect([crashed.read('uploads/a.png'), keptIn(crashed.root)]).toEqual(['фото', []])
})
