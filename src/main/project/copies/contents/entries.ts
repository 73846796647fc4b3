// The files of a folder that is to be copied, while other programs may work in it.
import { lstatSync, readdirSync, type Stats } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { packageOf } from './packages.ts'

/** The pane's start waits for them. */
const MOST_FILES = 300_000
/** Links often lead to a slow disk with far more than a copy may have. */
export const MOST_LINKED_FILES = 10_000
/**
 * Programs of this size come with packages for machine learning, browsers and compilers. Installers put a new file in their
 * place and nobody edits them, so all copies may have the same one.
 */
export const SAME_FILE_FROM = 16 * 1024 * 1024
/** An installer that has written nothing for so long is done. */
const INSTALLED_AFTER_MS = 1000
const LONGEST_INSTALL_MS = 60_000
const POLL_MS = 250
/** Each holds files. Npm makes all of them before it begins to download. */
const PACKAGE_FOLDER = /[\\/]node_modules[\\/](?:@[^\\/]+[\\/])?[^@\\/][^\\/]*$/

export interface Entry {
  path: string
  stats: Stats
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? ''
export const isGone = (error: unknown): boolean => codeOf(error) === 'ENOENT'
/** A folder could not be moved, as where a program works in it. */
export const isInUse = (error: unknown): boolean => (error as NodeJS.ErrnoException).syscall === 'rename'
export const isFull = (error: unknown): boolean => /^(?:ENOSPC|EDQUOT)$/.test(codeOf(error))
export const isForbidden = (error: unknown) => /^(?:EACCES|EPERM)$/.test(codeOf(error))

/** Does something with a file or folder that its program may remove meanwhile. */
export function unlessGone<T>(use: () => T): T | undefined {
  try {
    return use()
  } catch (error) {
    if (isGone(error)) return undefined
    throw error
  }
}

/**
 * `.git` as a file leads to a repository elsewhere, whose index the copy would share. By the number of a process an agent would
 * take the user's server for its own, and end it. Older versions of Nx, and those in Lerna, note their daemon among the packages.
 */
const OF_MAIN_FOLDER = /^\.git$|\.pid$|^server-process\.json$/
/** Lies in the folder of a PostgreSQL at work, of which a copy would be damaged. An empty one would pass for a new database. */
const OF_POSTGRES = 'postmaster.pid'

/** Parents come before what is in them. Fails when there are too many. `forbidden` is told what only others may read. */
export function entriesOf(path: string, forbidden: (path: string) => void, most = MOST_FILES): Entry[] {
  const entries: Entry[] = [{ path, stats: lstatSync(path) }]
  const namesIn = (folder: string) => {
    try {
      return unlessGone(() => readdirSync(folder)) ?? []
    } catch (error) {
      if (folder === path || !isForbidden(error)) throw error
      forbidden(folder)
      return []
    }
  }
  const databases = new Set<string>()
  // The list grows while it is read.
  for (const { path: folder, stats } of entries) {
    if (!stats.isDirectory()) continue
    const names = namesIn(folder)
    if (names.includes(OF_POSTGRES)) {
      databases.add(folder)
      continue
    }
    for (const name of names) {
      const inside = join(folder, name)
      const found = lstatSync(inside, { throwIfNoEntry: false })
      if (found && (found.isDirectory() || !OF_MAIN_FOLDER.test(name))) entries.push({ path: inside, stats: found })
    }
    if (entries.length > most) throw new Error(`больше ${most} файлов`)
  }
  return entries.filter((entry) => !databases.has(entry.path))
}

/** In a folder of dependencies. */
export const isOfPackage = (root: string, path: string): boolean =>
  packageOf(relative(root, path).replaceAll(sep, '/')) !== undefined

/** Somebody is installing packages in the folder `root`. */
function isInstalling(root: string, entries: readonly Entry[]): boolean {
  const filled = new Set(entries.flatMap(({ path, stats }) => (stats.isDirectory() ? [] : dirname(path))))
  let last = 0
  let isUnfilled = false
  for (const { path, stats } of entries) {
    // Copies have the same large files, and whoever makes one leaves a mark in them.
    if (path === root || stats.size >= SAME_FILE_FROM || !isOfPackage(root, path)) continue
    last = Math.max(last, stats.ctimeMs)
    isUnfilled ||= stats.isDirectory() && !filled.has(path) && PACKAGE_FOLDER.test(path)
  }
  return Date.now() - last < (isUnfilled ? LONGEST_INSTALL_MS : INSTALLED_AFTER_MS)
}

const pause = (ms: number) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)

/** With all packages, when somebody is just installing them: half of them would be of no use. */
export function installedEntries(root: string, forbidden: (path: string) => void): Entry[] {
  for (const end = Date.now() + LONGEST_INSTALL_MS; Date.now() < end; pause(POLL_MS)) {
    // An installer that begins anew removes the whole folder first.
    const entries = unlessGone(() => entriesOf(root, forbidden))
    if (entries && !isInstalling(root, entries)) return entries
  }
  return entriesOf(root, forbidden)
}
