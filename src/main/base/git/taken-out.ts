import { randomUUID } from 'node:crypto'
import { copyFile, link, lstat, mkdir, readdir, rename, rm } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { copyFileAtomic, namesIn, PRIVATE_FOLDER } from '#shared/platform'
import { differences } from './commits.ts'
import { BESIDE_DATABASE, RECORDS } from './databases.ts'
import { withGitTurn } from './git-turn.ts'
import { discardDirOf, gitDirOf, lastCommitOf } from './repository.ts'
import { safeFile } from './revisions.ts'
import { gitLineOrEmpty } from './runner.ts'
import { isSameIn } from './unasked.ts'

/** There may be tens of thousands: packages are taken out of git too. */
const FILES_AT_ONCE = 100
/** Folders in git's own: each is named after the commit to which a step goes, and has the files by their paths. */
const KEPT = /^yelto-kept-([0-9a-f]+)\.(.+)$/
const PARTS = ['', ...BESIDE_DATABASE]

async function forAll<T>(all: readonly T[], work: (each: T) => Promise<unknown>): Promise<void> {
  for (let at = 0; at < all.length; at += FILES_AT_ONCE) {
    await Promise.all(all.slice(at, at + FILES_AT_ONCE).map(work))
  }
}

const entryAt = (path: string) => lstat(path).catch(() => undefined)

async function hasFile(checkout: string, path: string): Promise<boolean> {
  const file = await safeFile(checkout, path).catch(() => undefined)
  return file !== undefined && (await entryAt(file))?.isFile() === true
}

/** A disk that sees no difference between upper and lower case has a file by its former name too. */
async function isOneFile(path: string, other: string): Promise<boolean> {
  const [one, two] = await Promise.all([path, other].map(entryAt))
  return one !== undefined && one.ino === two?.ino && one.dev === two.dev
}

/**
 * Runs a step of git that takes a folder to this commit, and keeps the files there that the commit has taken out of git alone,
 * such as a database: `origin`, where it was made, still has them. Git would delete them. Call it in the repository's turn.
 */
export async function keepTakenOut<T>(
  dir: string,
  { commit, origin }: { commit: string; origin: string },
  step: () => Promise<T>,
): Promise<T> {
  const coming = [...(await differences(dir, await lastCommitOf(dir), commit))]
  const added = new Map(coming.flatMap(([path, [from]]) => (from ? [] : [[path.toLowerCase(), path] as const])))
  /** By a link, through which the same path leads to another file. */
  const isReplaced = (path: string): boolean => {
    const folder = dirname(path)
    return folder !== '.' && (added.has(folder.toLowerCase()) || isReplaced(folder))
  }
  const gone = coming.flatMap(([path, [, to]]) => (to || isReplaced(path) ? [] : [path]))
  const paths = new Set<string>()
  await forAll(gone, async (path) => {
    if (!(await hasFile(origin, path)) || !(await hasFile(dir, path))) return
    const renamed = added.get(path.toLowerCase())
    if (renamed && (await isOneFile(join(origin, path), join(origin, renamed)))) return
    paths.add(path)
    for (const part of RECORDS) if (await hasFile(dir, path + part)) paths.add(path + part)
  })
  if (paths.size === 0) return step()
  const spares = join(await gitDirOf(dir), `yelto-kept-${commit}.${randomUUID()}`)
  try {
    await forAll([...paths], async (path) => {
      const [file, spare] = [join(dir, path), join(spares, path)]
      await mkdir(dirname(spare), { recursive: true, mode: PRIVATE_FOLDER })
      // The same file under a second name: whoever has it open goes on in it.
      await link(file, spare).catch(() => copyFile(file, spare))
    })
    return await step()
  } finally {
    await bringBack(dir).catch((error: unknown) => console.warn(`[git] файлы, убранные из git, в ${spares}:`, error))
  }
}

/** For a project that is opened: the application may have been killed in such a step. */
export async function bringBackTakenOut(root: string): Promise<void> {
  const isCutOff = namesIn(await gitDirOf(root)).some((name) => KEPT.test(name))
  if (isCutOff) await withGitTurn(root, bringBack)
}

async function bringBack(dir: string): Promise<void> {
  const gitDir = await gitDirOf(dir)
  for (const name of namesIn(gitDir)) {
    const [, commit, id = ''] = KEPT.exec(name) ?? []
    if (!commit) continue
    const spares = join(gitDir, name)
    const aside = join(await discardDirOf(dir), id)
    const hasArrived = (await gitLineOrEmpty(dir, ['merge-base', commit, 'HEAD'])) === commit
    const entries = await readdir(spares, { recursive: true, withFileTypes: true })
    const files = entries.flatMap((entry) =>
      entry.isDirectory() ? [] : [relative(spares, join(entry.parentPath, entry.name))],
    )
    const parts = new Set(files.flatMap((path) => RECORDS.map((part) => path + part)))
    let isEmpty = true
    await forAll(files, async (path) => {
      if (parts.has(path)) return
      await bringBackFile({ dir, spares, aside, hasArrived }, path).catch((error: unknown) => {
        isEmpty = false
        console.warn(`[git] ${path}, убранный из git, остался в ${spares}:`, error)
      })
    })
    if (isEmpty) await rm(spares, { recursive: true, force: true })
  }
}

interface Kept {
  dir: string
  spares: string
  /** where the other one of two different files goes */
  aside: string
  hasArrived: boolean
}

async function bringBackFile({ dir, spares, aside, hasArrived }: Kept, path: string): Promise<void> {
  const [file, spare] = [await safeFile(dir, path), join(spares, path)]
  const [now, kept] = await Promise.all([file, spare].map(entryAt))
  // Git has left it alone. Some network disks number no files.
  if (now?.ino && now.ino === kept?.ino && now.dev === kept.dev) return
  if (now && !(await isSameIn(spares, dir, path))) {
    // A server that runs on, or a hook of the merge, has begun a new database meanwhile.
    const other = join(aside, path)
    console.warn(`[git] вместо ${path} за время слияния появился другой файл; один из них теперь в ${other}`)
    if (!hasArrived) return moveAll(spare, other)
    await moveAll(file, other)
  }
  await moveAll(spare, file)
}

async function moveAll(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true })
  for (const part of PARTS) {
    const [old, place] = [from + part, to + part]
    if (await entryAt(old)) await rename(old, place).catch(() => copyFileAtomic(old, place))
  }
}
