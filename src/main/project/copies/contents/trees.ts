// What git ignores comes into a copy file by file, so that whatever is done to it there stays there. All calls wait for the
// disk: they belong in a thread of their own.
import {
  chmodSync,
  constants,
  copyFileSync,
  cpSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  statfsSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, isAbsolute, join, posix, relative, resolve, sep } from 'node:path'
import { firstBytesOfSync, isInside, moveNewSync } from '#shared/platform'
import { partOf } from '#shared/project/git'
import { copyDatabase, databasesInUse } from './databases.ts'
import {
  type Entry,
  entriesOf,
  installedEntries,
  isForbidden,
  isFull,
  isGone,
  isInUse,
  isOfPackage,
  MOST_LINKED_FILES,
  SAME_FILE_FROM,
  unlessGone,
} from './entries.ts'
import { isBinary, LISTS_SOURCES, MOST_BYTES_WITH_PATHS, movePaths, movePnpLocations, PNP_MAP } from './moved-paths.ts'
import { packagesIn } from './packages.ts'
import { type CopyFiles, copyFiles, copyInParts, type PlainFile } from './plain-files.ts'

const MIB = 1024 * 1024
/** Every pane has them again. */
const MOST_BYTES = { packages: 2048 * MIB, data: 512 * MIB }
const SHARE_OF_FREE_SPACE = 0.2
/** Of what was taken out of one copy to save room: whatever is to run there fails without it. */
const SHARE_FOR_RETURN = 0.9
/** As the disk itself says when nothing is left. */
const NO_ROOM = { code: 'ENOSPC', message: 'на диске мало места' }
/** Some packages are write-protected, and could not be filled here. */
const OWN_FOLDER = 0o700
/** By this the compiler takes outputs for up to date that the copy doesn't have. */
const NOTES_ON_OUTPUTS = /\.tsbuildinfo$/
/** Android's tools compile the packages of React Native inside them: gigabytes, and for the main folder's paths. */
const COMPILED_FOR_ANDROID = /[\\/](?:\.cxx|build[\\/]intermediates)(?:[\\/]|$)/

export interface Tree {
  /** of the folder or file, in the repository */
  path: string
  kind: keyof typeof MOST_BYTES
}

export interface TreesJob {
  /** the main folder */
  repo: string
  copy: string
  trees: readonly Tree[]
  /** where the workspace lies in the repository; missing or empty at the top */
  sub?: string
  /** The copy had its packages before, and they were taken out to save room. */
  isReturn?: boolean
}

export interface BroughtTree extends Tree {
  /** what was installed there at that time */
  packages: string[]
  /** when */
  at: number
}

export interface TreesOutcome {
  brought: BroughtTree[]
  /** too much for every pane to have it again, or not readable */
  leftOut: string[]
  /** The disk may have room for it another time. */
  noRoom: string[]
}

interface Listed extends Tree {
  /** where it lies: elsewhere than its path says when that is a link out of the project */
  root: string
  entries: Entry[]
  bytes: number
}

const isWithin = (folder: string, path: string) => ['', '.', path].includes(folder) || path.startsWith(`${folder}/`)

/** Programs find packages beside them and in the folders above. */
const isOfWorkspace = (sub: string, path: string) => isWithin(sub, path) || isWithin(posix.dirname(path), sub)

const sizeOf = (entries: readonly Entry[]) =>
  entries.reduce((sum, { stats }) => sum + (stats.isFile() ? stats.size : 0), 0)

const isSharedProgram = ({ path, stats }: Entry) =>
  stats.size >= SAME_FILE_FROM && isBinary(firstBytesOfSync(path, 512))

/** On some file systems a copied file takes no room until it is changed. */
function clonesFiles(from: string, beside: string): boolean {
  const trial = `${beside}.clone`
  try {
    copyFileSync(from, trial, constants.COPYFILE_FICLONE_FORCE)
    return true
  } catch {
    return false
  } finally {
    rmSync(trial, { force: true })
  }
}

/**
 * Copies of an older version have a link to a folder with one more link for each of the main folder's packages. What the
 * agent has installed there is no link.
 */
function takeFromShelf(link: string, packages: string) {
  const shelf = resolve(dirname(link), readlinkSync(link))
  if (!shelf.includes(`${sep}yelto-shared${sep}`)) return
  for (const entry of readdirSync(shelf, { withFileTypes: true })) {
    if (entry.isSymbolicLink()) continue
    const place = join(packages, entry.name)
    rmSync(place, { recursive: true, force: true })
    cpSync(join(shelf, entry.name), place, { recursive: true, verbatimSymlinks: true })
  }
}

/**
 * Whether each copy can have the large programs to itself, too. Windows neither replaces nor removes one that runs, by whichever
 * of its names: the user's server would stop the agent's installer, and the other way round.
 */
function fitsWhole(listed: readonly Listed[], free: number): boolean {
  const packages = listed.filter(({ kind }) => kind === 'packages')
  return sizeOf(packages.flatMap(({ entries }) => entries)) <= Math.min(free, MOST_BYTES.packages)
}

/** Copies the trees of one job. */
class Bringer {
  private readonly move: (content: Buffer) => Buffer
  /** Half a tree waits outside the copy, where neither git nor a program takes it. */
  private readonly part: string
  private readonly brought: Listed[] = []
  private readonly leftOut = new Set<string>()
  private readonly noRoom: string[] = []
  private hasClones = false
  /** Some disks can only hold so many files, however small. */
  private mostFiles = Number.POSITIVE_INFINITY
  private sharesPrograms = true

  constructor(
    private readonly job: TreesJob,
    private readonly inThread: CopyFiles,
  ) {
    this.move = movePaths(job.repo, job.copy)
    this.part = partOf(job.copy)
  }

  async run(): Promise<TreesOutcome> {
    const listed = this.job.trees.flatMap((tree) => this.list(tree) ?? [])
    rmSync(this.part, { recursive: true, force: true })
    mkdirSync(this.part)
    try {
      const room = this.roomFor(listed)
      const share = this.job.isReturn ? SHARE_FOR_RETURN : SHARE_OF_FREE_SPACE
      const free = room * share
      let files = 0
      this.sharesPrograms = process.platform !== 'win32' || !fitsWhole(listed, room * SHARE_OF_FREE_SPACE)
      const taken = { packages: 0, data: 0 }
      const isNeighbours = ({ path }: Tree) => Number(!isOfWorkspace(this.job.sub ?? '', path))
      // Of the workspace's own and of its neighbours' the small ones first: one that is too large must not keep out all others.
      for (const tree of listed.sort(
        (one, other) => isNeighbours(one) - isNeighbours(other) || one.bytes - other.bytes,
      )) {
        const bytes = taken[tree.kind] + tree.bytes
        if (!this.hasClones && bytes > MOST_BYTES[tree.kind]) this.leaveOut(tree, 'слишком много')
        else if (bytes > free || files + tree.entries.length > this.mostFiles * share) this.leaveOut(tree, NO_ROOM)
        else {
          taken[tree.kind] = bytes
          files += tree.entries.length
          await this.bringOrLeaveOut(tree)
        }
      }
    } finally {
      rmSync(this.part, { recursive: true, force: true })
    }
    this.bringDatabases()
    const brought = this.brought.map((tree) => this.recordOf(tree))
    return { brought, leftOut: [...this.leftOut], noRoom: this.noRoom }
  }

  /** Packages may be links to those of another folder, so that all have to be there. */
  private recordOf({ path, kind }: Listed): BroughtTree {
    return { path, kind, packages: kind === 'packages' ? packagesIn(join(this.job.copy, path)) : [], at: Date.now() }
  }

  private list(tree: Tree): Listed | undefined {
    try {
      const root = this.rootOf(tree)
      const forbidden = (path: string) => this.forbid({ ...tree, root }, path)
      const most = root === join(this.job.repo, tree.path) ? undefined : MOST_LINKED_FILES
      const entries =
        tree.kind === 'packages'
          ? installedEntries(root, forbidden).filter(({ path }) => !COMPILED_FOR_ANDROID.test(relative(root, path)))
          : entriesOf(root, forbidden, most)
      return { ...tree, root, entries, bytes: this.bytesOf(tree, entries) }
    } catch (error) {
      this.leaveOut(tree, error)
      return undefined
    }
  }

  /** As a link out of the project it would lead to what the main folder uses, so the copy gets what it leads to. */
  private rootOf({ path }: Tree): string {
    const place = join(this.job.repo, path)
    if (!lstatSync(place).isSymbolicLink()) return place
    const target = realpathSync(place)
    return isInside(realpathSync(this.job.repo), target) ? place : target
  }

  /** Containers keep files that only they may read. */
  private forbid({ path, root }: Pick<Listed, 'path' | 'root'>, place: string) {
    this.leftOut.add(join(path, relative(root, place)).replaceAll(sep, '/'))
  }

  private leaveOut({ path }: Tree, reason: unknown) {
    const place = join(this.job.copy, path)
    console.warn(`[parallel] ${path} нет в копии ${this.job.copy}:`, reason)
    // What is gone or in use only for a while is brought another time.
    if (isFull(reason)) this.noRoom.push(path)
    else if (!isGone(reason) && !isInUse(reason)) this.leftOut.add(path)
    // Of an older version, and into the main folder.
    if (lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink()) unlinkSync(place)
  }

  private async bringOrLeaveOut(tree: Listed) {
    try {
      await this.bring(tree)
      this.brought.push(tree)
    } catch (error) {
      this.leaveOut(tree, error)
      rmSync(join(this.part, 'tree'), { recursive: true, force: true })
    }
  }

  private bytesOf({ kind }: Tree, entries: readonly Entry[]): number {
    return sizeOf(kind === 'data' ? entries : entries.filter(({ stats }) => stats.size < SAME_FILE_FROM))
  }

  private roomFor(listed: readonly Listed[]): number {
    const files = listed.flatMap(({ entries }) => entries).filter(({ stats }) => stats.isFile())
    const [file] = files
    // What lies on another disk is written out in full.
    const isOneDisk = files.every(({ stats }) => stats.dev === file?.stats.dev)
    this.hasClones = !!file && isOneDisk && clonesFiles(file.path, join(this.part, 'file'))
    if (this.hasClones) return Number.POSITIVE_INFINITY
    const { bavail, bsize, files: places, ffree } = statfsSync(this.part)
    // Others tell of none. Folders shared with a virtual machine name a free number that is made up, and no smaller than all.
    if (ffree < places) this.mostFiles = ffree
    return bavail * bsize
  }

  private async bring(tree: Listed) {
    const { path, root, entries } = tree
    const target = join(this.job.copy, path)
    const half = join(this.part, 'tree')
    const old = join(this.part, 'old')
    if (process.platform === 'win32' && lstatSync(target, { throwIfNoEntry: false })?.isDirectory()) {
      // Windows moves no folder in which a program has files open. That is better known before all files are copied.
      renameSync(target, old)
      moveNewSync(old, target)
    }
    const ofRoot = movePaths(root, target)
    const move = (content: Buffer) => ofRoot(this.move(content))
    const plain: PlainFile[] = []
    for (const entry of entries) {
      const place = join(half, relative(root, entry.path))
      if (entry.stats.isDirectory()) mkdirSync(place, { mode: entry.stats.mode | OWN_FOLDER })
      else if (entry.stats.isSymbolicLink()) unlessGone(() => this.link(entry.path, place, tree))
      else if (entry.stats.isFile() && !unlessGone(() => this.adapt(entry, place, tree, move))) {
        const { atime, mtime } = entry.stats
        plain.push({ from: entry.path, to: place, atime, mtime })
      }
    }
    const forbidden = this.hasClones ? copyFiles(plain) : await copyInParts(plain, this.inThread)
    for (const file of forbidden) this.forbid(tree, file)
    lstatSync(half) // a file may be gone by now: then the copy keeps what it has
    lstatSync(this.job.copy) // and so may the copy itself, which must not come back as a mere folder
    mkdirSync(dirname(target), { recursive: true })
    const present = lstatSync(target, { throwIfNoEntry: false })
    if (present?.isSymbolicLink()) {
      takeFromShelf(target, half)
      unlinkSync(target)
    } else if (present) renameSync(target, old)
    moveNewSync(half, target)
    rmSync(old, { recursive: true, force: true })
  }

  /** What lies in the project has its counterpart in the copy. All else stays where it is, and data doesn't lead there. */
  private link(from: string, place: string, { path, kind, root }: Listed) {
    const { repo, copy } = this.job
    const named = readlinkSync(from)
    const target = resolve(dirname(from), named)
    const [home, counterpart] = isInside(root, target) ? [root, join(copy, path)] : [repo, copy]
    const isOwn = isInside(home, target)
    if (!isOwn && kind === 'data') return
    if (isOwn && !isAbsolute(named)) return symlinkSync(named, place)
    symlinkSync(isOwn ? join(counterpart, relative(home, target)) : target, place, 'junction')
  }

  /** Answers whether the file is done with, and not to be copied as it is. */
  private adapt(entry: Entry, place: string, tree: Listed, move: (content: Buffer) => Buffer): boolean {
    const { path, stats } = entry
    const isPackage = tree.kind === 'packages' && isOfPackage(tree.root, path)
    if (tree.kind === 'packages') {
      if (!isPackage && NOTES_ON_OUTPUTS.test(path)) return true
      if (this.sharesPrograms && isSharedProgram(entry) && this.linkFile(path, place)) return true
    }
    try {
      const moved = isPackage ? undefined : this.movedContent(entry, tree, move)
      if (!moved) return false
      // With the time of now: Python takes a compiled file only for a source that is as old as when it was compiled.
      writeFileSync(place, moved)
      chmodSync(place, stats.mode)
    } catch (error) {
      if (path === tree.root || !isForbidden(error)) throw error
      this.forbid(tree, path)
    }
    return true
  }

  /** On another disk it is copied like all others. */
  private linkFile(path: string, place: string): boolean {
    try {
      linkSync(path, place)
      return true
    } catch {
      return false
    }
  }

  /** Nothing when the file names no place in the project. */
  private movedContent({ path, stats }: Entry, tree: Listed, move: (content: Buffer) => Buffer): Buffer | undefined {
    if (PNP_MAP.test(tree.path)) {
      return movePnpLocations(readFileSync(path), dirname(path), dirname(join(this.job.copy, tree.path)))
    }
    if (stats.size > MOST_BYTES_WITH_PATHS && !LISTS_SOURCES.test(path)) return undefined
    const content = readFileSync(path)
    const moved = move(content)
    return moved === content ? undefined : moved
  }

  /** Those in which a program has written meanwhile are brought again, as they are at one moment. */
  private bringDatabases() {
    const data = this.brought.filter(({ kind }) => kind === 'data')
    const places = new Map(
      data.flatMap(({ path, root, entries }) =>
        entries.map((entry) => [entry.path, join(this.job.copy, path, relative(root, entry.path))] as const),
      ),
    )
    for (const path of databasesInUse(data.flatMap(({ entries }) => entries))) {
      const place = places.get(path)
      if (!place) continue
      try {
        copyDatabase(path, place)
      } catch (error) {
        rmSync(place, { force: true })
        this.leaveOut({ path: relative(this.job.copy, place).replaceAll(sep, '/'), kind: 'data' }, error)
      }
    }
  }
}

/** `inThread` copies files beside others that are copied at the same time. */
export const bringTrees = (job: TreesJob, inThread: CopyFiles): Promise<TreesOutcome> =>
  new Bringer(job, inThread).run()
