// What was brought into a copy, beside its commits.
import { readlink } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { databaseOf } from '#main/base/git'
import { listOrEmpty, objectOrEmpty, onlyTexts } from '#shared/base'
import { areSameFiles, atomicJsonFile, isInside } from '#shared/platform'
import type { PaneCopy } from '../pane-copy.ts'
import { ownFolderOf } from '../reattachment.ts'
import { entryAt } from '../working-tree.ts'
import { hasStore, withoutVersion } from './packages.ts'
import type { TreeCalls } from './thread.ts'
import type { Places } from './tree-calls.ts'
import type { BroughtTree, Tree, TreesOutcome } from './trees.ts'

/** To read a larger database twice takes seconds, each time that a pane starts. */
const MOST_COMPARED_BYTES = 256 * 1024 * 1024

/** Kept in the folder that git has for the copy, and removed with it. */
interface BroughtFile {
  trees: BroughtTree[]
  /** too much for every copy to have it again */
  leftOut: string[]
  /** for want of room on the disk, when something was brought last */
  noRoom: string[]
  /** The folder from which the copy gets its packages back when they were taken out to save room. */
  restoredFrom?: string
  /**
   * When a pane or a command was last started there, or was still open. Tasks also run in a process that knows no panes, and
   * that one takes out packages too.
   */
  usedAt?: number
}

const normalize = (stored: unknown): BroughtFile => {
  const { trees, leftOut, noRoom, restoredFrom, usedAt } = objectOrEmpty(stored)
  const isTree = (tree: unknown) => typeof objectOrEmpty(tree).path === 'string'
  return {
    trees: listOrEmpty(trees).filter(isTree) as BroughtTree[],
    leftOut: onlyTexts(leftOut),
    noRoom: onlyTexts(noRoom),
    ...(typeof restoredFrom === 'string' && { restoredFrom }),
    ...(typeof usedAt === 'number' && { usedAt }),
  }
}

const fileOf = async (copy: string) =>
  atomicJsonFile<BroughtFile>(join(await ownFolderOf(copy), 'yelto-contents.json'), {
    fallback: () => normalize(undefined),
    normalize,
    backup: false,
  })

export const broughtInto = async (copy: string): Promise<BroughtFile> => (await fileOf(copy)).load()

export async function noteBrought(copy: string, { brought, leftOut, noRoom }: TreesOutcome): Promise<void> {
  const file = await fileOf(copy)
  const before = await file.load()
  const fresh = new Set(brought.map(({ path }) => path))
  // An older version left whole folders out of which parts come now.
  const hasCome = (path: string) => brought.some((tree) => tree.path === path || tree.path.startsWith(`${path}/`))
  await file.write({
    ...before,
    trees: [...before.trees.filter(({ path }) => !fresh.has(path)), ...brought],
    leftOut: [...new Set([...before.leftOut.filter((path) => !hasCome(path)), ...leftOut])],
    noRoom,
  })
}

export async function noteInCopy(copy: string, news: Pick<BroughtFile, 'restoredFrom' | 'usedAt'>): Promise<void> {
  const file = await fileOf(copy)
  await file.write({ ...(await file.load()), ...news })
}

/**
 * When each of these ignored files and folders was brought into the copy, by itself or with the folder around it: never for what
 * was made there.
 */
export async function watched(copy: string, paths: readonly string[]) {
  const { trees } = await broughtInto(copy)
  const since = new Map(trees.map(({ path, at }) => [path, at]))
  const around = (path: string): number => since.get(path) ?? (path.includes('/') ? around(posix.dirname(path)) : 0)
  return paths.map((path) => ({ path, since: around(path) }))
}

/** Folders of packages that belong together, with what is installed in each. */
interface Installation {
  trees: BroughtTree[]
  /** when they were brought */
  before: string[][]
  /** in the main folder now */
  main: string[][]
  /** in the copy now */
  own: string[][]
}

/** Older versions noted the project's own packages with their versions too. */
function notedOf({ packages }: BroughtTree, own: readonly string[]): string[] {
  const present = new Set(own)
  return packages.map((entry) => (present.has(withoutVersion(entry)) ? withoutVersion(entry) : entry)).sort()
}

/** Stands for Yarn's map and for what it has unpacked beside it. All else stands for itself. */
const lockOf = (path: string) => path.replace(/(?<=^|\/)(?:\.yarn(?:\/.+)?|\.pnp\.[^/]+)$/, 'yarn.lock')

/** With a map for other versions than the project's files name, Yarn runs nothing. */
export async function isOfSameLock({ repo, copy }: Places, path: string): Promise<boolean> {
  const lock = lockOf(path)
  return lock === path || areSameFiles(join(repo, lock), join(copy, lock))
}

export async function installationsIn(
  calls: TreeCalls,
  { repo, copy }: Places,
  brought: readonly BroughtTree[],
): Promise<Installation[]> {
  const packages = brought.filter(({ kind }) => kind === 'packages')
  if (packages.length === 0) return []
  const installed = await calls.installedIn(packages.flatMap(({ path }) => [join(repo, path), join(copy, path)]))
  // With pnpm and Bun all packages of a project are links into one of these folders.
  const stores = packages.filter(({ path }) => hasStore(join(repo, path)))
  const homes = stores.map(({ path }) => posix.dirname(path))
  const homeOf = (path: string) =>
    posix.basename(path) === 'node_modules' && homes.find((home) => home === '.' || path.startsWith(`${home}/`))
  const found = new Map<string, Installation>()
  for (const [at, tree] of packages.entries()) {
    const [main = [], own = []] = installed.slice(at * 2)
    if (main.length === 0) continue
    const key = homeOf(tree.path) || lockOf(tree.path)
    const { trees, ...lists } = found.get(key) ?? { trees: [], before: [], main: [], own: [] }
    found.set(key, {
      trees: [...trees, tree],
      before: [...lists.before, notedOf(tree, own)],
      main: [...lists.main, main],
      own: [...lists.own, own],
    })
  }
  return [...found.values()]
}

const isUntouched = ({ before, main, own }: Installation) =>
  // Also when both have got the same since, so that the copy follows the main folder again.
  isDeepStrictEqual(own, before) || isDeepStrictEqual(own, main)

/** The folders of packages that the copy would be given again if it lacked them. */
export async function replaceableIn(calls: TreeCalls, places: Places, needed: readonly Tree[]): Promise<Set<string>> {
  const { trees, leftOut } = await broughtInto(places.copy)
  const untouched = (await installationsIn(calls, places, trees)).filter(isUntouched)
  const paths = new Set(untouched.flatMap((installation) => installation.trees.map(({ path }) => path)))
  return new Set(needed.map(({ path }) => path).filter((path) => paths.has(path) && !leftOut.includes(path)))
}

/**
 * Packages that nobody has touched in the copy, and that have changed in the main folder since they were brought. Where they
 * were too much once, they would be again each time.
 */
async function outdated(calls: TreeCalls, places: Places, { trees: brought, leftOut }: BroughtFile): Promise<Tree[]> {
  const found: Tree[] = []
  for (const installation of await installationsIn(calls, places, brought)) {
    const { trees, before, main } = installation
    if (isDeepStrictEqual(main, before) || trees.some(({ path }) => leftOut.includes(path))) continue
    if (isUntouched(installation) && (await isOfSameLock(places, trees[0]?.path ?? ''))) found.push(...trees)
  }
  return found
}

/** What the copy lacks of the needed, and when it follows the main folder, what has changed there since and not in the copy. */
export async function lackingIn(
  calls: TreeCalls,
  { repo, copy, links = [] }: Places & Partial<Pick<PaneCopy, 'links'>>,
  needed: readonly Tree[],
  isFollowing = true,
): Promise<Tree[]> {
  const brought = await broughtInto(copy)
  const { trees, leftOut } = brought
  const known = new Set([...leftOut, ...trees.filter(({ kind }) => kind === 'data').map(({ path }) => path)])
  const missing: Tree[] = []
  for (const tree of needed) {
    const place = join(copy, tree.path)
    const present = await entryAt(place)
    // An older version has made links into the main folder.
    const isOldLink = present?.isSymbolicLink() && (links.includes(place) || isInside(repo, await readlink(place)))
    const isKnown = known.has(tree.path) && databaseOf(tree.path) === tree.path
    if (isOldLink || (!present && !isKnown)) missing.push(tree)
  }
  const coming = new Set(missing.map(({ path }) => path))
  const isSameInBoth = async (database: string) => {
    const [own, twin] = [join(copy, database), join(repo, database)]
    return ((await entryAt(own))?.size ?? 0) <= MOST_COMPARED_BYTES && (await areSameFiles(own, twin))
  }
  const fitting: Tree[] = []
  for (const tree of missing) {
    const database = databaseOf(tree.path)
    // Beside another database than the one to which it belongs it would damage that.
    if (coming.has(database) || (await isSameInBoth(database))) fitting.push(tree)
  }
  return isFollowing ? [...fitting, ...(await outdated(calls, { repo, copy }, brought))] : fitting
}
