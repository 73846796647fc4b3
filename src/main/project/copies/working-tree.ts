import { randomUUID } from 'node:crypto'
import { createReadStream, lstatSync, renameSync, rmSync } from 'node:fs'
import { cp, lstat, mkdir, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { text } from 'node:stream/consumers'
import { changedEntries, commonDirOf, gitDirOf, looseEntries } from '#main/base/git'
import { copyFileAtomic, moveNew, PRIVATE_FOLDER } from '#shared/platform'

export const entryAt = (path: string) => lstat(path).catch(() => undefined)

const LOG_OF_TEX = /^This is [\w-]*TeX/
/** Behind the styles of its report. */
const BY_PYTEST = />pytest-html<\/a>/

const beginningOf = (file: string, end: number) => text(createReadStream(file, { end })).catch(() => '')

/**
 * The checkout has the document as LaTeX has built it there, or the report of a test run. No two builds are alike, and git can't
 * join them.
 */
export async function isBuiltIn(dir: string, path: string): Promise<boolean> {
  const file = join(dir, path)
  if (!/\.(?:pdf|html)$/i.test(path) || !(await entryAt(file))?.isFile()) return false
  if (/html$/i.test(path)) return BY_PYTEST.test(await beginningOf(file, 32_000))
  // Others may write one by this name beside a document that nobody could build again.
  return LOG_OF_TEX.test(await beginningOf(file.replace(/pdf$/i, 'log'), 40))
}

/** Users go on with the work of closed panes and finished tasks in their own editors and terminals too. */
export async function hasChangedSince(copy: string, since: number): Promise<boolean> {
  const files = (await changedEntries(copy)).map(({ path }) => join(copy, path))
  const entries = await Promise.all([join(await gitDirOf(copy), 'logs', 'HEAD'), ...files].map(entryAt))
  return entries.some((entry) => entry && entry.mtimeMs > since)
}

/** Between two disks the original stays. */
export async function moveEntry(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true, mode: PRIVATE_FOLDER })
  const copyTo = (place: string) => cp(from, place, { recursive: true, verbatimSymlinks: true })
  await rename(from, to).catch(async () => {
    if (await entryAt(to)) return copyTo(to)
    // Whole or not at all: in half a copy of a project the other files would count as deleted.
    const part = `${to}.moving`
    try {
      await rm(part, { recursive: true, force: true })
      await copyTo(part)
      await moveNew(part, to)
    } catch (error) {
      await rm(part, { recursive: true, force: true }).catch(() => {}) // the first failure is told
      throw error
    }
  })
}

/** What a working file holds. */
export interface Content {
  bytes: Buffer
  mode: number
  /** for one that is put back */
  savedAt?: Date
  /** when anything about the file has changed last, also where its time was set back since */
  changedAt?: number
}

/** Nothing where no file is. */
export async function contentAt(path: string): Promise<Content | undefined> {
  const entry = await entryAt(path)
  if (!entry?.isFile()) return undefined
  return { bytes: await readFile(path), mode: entry.mode & 0o777, savedAt: entry.mtime, changedAt: entry.ctimeMs }
}

/**
 * Puts one content of a working file in the place of another; without a content there is no file. False when somebody has
 * saved the file since: then it stays as it is.
 */
export async function replaceContent(
  repo: string,
  path: string,
  former: Content | undefined,
  content: Content | undefined,
): Promise<boolean> {
  const file = join(repo, path)
  const temp = join(await commonDirOf(repo), `yelto-edit-${randomUUID()}`)
  try {
    if (content) await writeFile(temp, content.bytes, { mode: content.mode })
    const now = await contentAt(file)
    if (former ? !now?.bytes.equals(former.bytes) : now) return false
    if (content) await mkdir(dirname(file), { recursive: true })
    // From here on without a pause, in which he could save it.
    const entry = lstatSync(file, { throwIfNoEntry: false })
    // Two changes within some milliseconds may have the same time.
    if (entry?.ctimeMs !== now?.changedAt || entry?.size !== now?.bytes.length) return false
    if (!content) {
      rmSync(file, { force: true })
      return true
    }
    try {
      renameSync(temp, file)
    } catch {
      // Git's folder may lie on another disk, and Windows refuses while somebody reads the file.
      await copyFileAtomic(temp, file)
    }
    if (content.savedAt) await utimes(file, content.savedAt, content.savedAt)
    return true
  } finally {
    await rm(temp, { force: true })
  }
}

/** A folder is named only when a rule ignores it as a whole, not when it happens to hold nothing but ignored files. */
export async function ignoredEntries(dir: string): Promise<{ folders: string[]; files: string[] }> {
  const entries = await looseEntries(dir, '--ignored=matching', '--ignore-submodules=all')
  const ignored = entries.filter(({ letters }) => letters === '!!').map(({ path }) => path)
  const isFolder = (path: string) => path.endsWith('/')
  return {
    folders: ignored.filter(isFolder).map((path) => path.slice(0, -1)),
    files: ignored.filter((path) => !isFolder(path)),
  }
}

/** Folders come first: there may be a hundred thousand files that git ignores one by one. */
export async function ignoredPaths(dir: string): Promise<string[]> {
  const { folders, files } = await ignoredEntries(dir)
  return [...folders, ...files]
}
