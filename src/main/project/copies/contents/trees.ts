// What git ignores comes into a copy file by file, so that whatever is done to it there stays there. All calls wait for the
// disk: they belong in a thread of their own.
import {
  chmodSync,
  closeSync,
  constants,
  copyFileSync,
  cpSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  readSync,
  renameSync,
  rmSync,
  type Stats,
  statfsSync,
  symlinkSync,
  unlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { isInside } from '#shared/platform'
import { isBinary, MOST_BYTES_WITH_PATHS, movePaths } from './moved-paths.ts'
import { packageOf, packagesIn } from './packages.ts'

const MIB = 1024 * 1024
/** The pane's start waits for them. */
const MOST_FILES = 300_000
/** Every pane has them again. */
const MOST_BYTES = { packages: 2048 * MIB, data: 512 * MIB }
const SHARE_OF_FREE_SPACE = 0.2
/** Some packages are write-protected, and could not be filled here. */
const OWN_FOLDER = 0o700
/**
 * Programs of this size come with packages for machine learning, browsers and compilers. Installers put a new file in their
 * place and nobody edits them, so all copies may have the same one.
 */
const SAME_FILE_FROM = 16 * MIB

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
}

interface Entry {
  path: string
  stats: Stats
}

interface Listed extends Tree {
  entries: Entry[]
  bytes: number
}

/** Parents come before what is in them. Fails when there are too many, or when one belongs to another user. */
function entriesOf(path: string): Entry[] {
  const entries: Entry[] = [{ path, stats: lstatSync(path) }]
  // The list grows while it is read.
  for (const { path: folder, stats } of entries) {
    if (!stats.isDirectory()) continue
    for (const name of readdirSync(folder)) {
      const inside = join(folder, name)
      const found = lstatSync(inside, { throwIfNoEntry: false })
      // Such a file leads to a repository elsewhere, whose index the copy would share.
      if (found && (name !== '.git' || found.isDirectory())) entries.push({ path: inside, stats: found })
    }
    if (entries.length > MOST_FILES) throw new Error(`больше ${MOST_FILES} файлов`)
  }
  return entries
}

function isSharedProgram({ path, stats }: Entry): boolean {
  if (stats.size < SAME_FILE_FROM) return false
  const file = openSync(path, 'r')
  try {
    const head = Buffer.alloc(512)
    readSync(file, head)
    return isBinary(head)
  } finally {
    closeSync(file)
  }
}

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

/** Copies the trees of one job. */
class Bringer {
  private readonly move: (content: Buffer) => Buffer
  /** Half a tree waits outside the copy, where neither git nor a program takes it. */
  private readonly part: string
  private readonly outcome: TreesOutcome = { brought: [], leftOut: [] }

  constructor(private readonly job: TreesJob) {
    this.move = movePaths(job.repo, job.copy)
    this.part = `${job.copy}.part`
  }

  run(): TreesOutcome {
    const listed = this.job.trees.flatMap((tree) => this.list(tree) ?? [])
    rmSync(this.part, { recursive: true, force: true })
    mkdirSync(this.part)
    try {
      const room = this.room(listed)
      // Small ones first: one that is too large must not keep out all others.
      for (const tree of listed.sort((one, other) => one.bytes - other.bytes)) {
        room[tree.kind] -= tree.bytes
        if (room[tree.kind] < 0) this.leaveOut(tree, 'слишком много')
        else this.bringOrLeaveOut(tree)
      }
    } finally {
      rmSync(this.part, { recursive: true, force: true })
    }
    return this.outcome
  }

  private list(tree: Tree): Listed | undefined {
    try {
      const entries = entriesOf(join(this.job.repo, tree.path))
      return { ...tree, entries, bytes: this.bytesOf(tree, entries) }
    } catch (error) {
      this.leaveOut(tree, error)
      return undefined
    }
  }

  private leaveOut({ path }: Tree, reason: unknown) {
    const place = join(this.job.copy, path)
    console.warn(`[parallel] ${path} нет в копии ${this.job.copy}:`, reason)
    this.outcome.leftOut.push(path)
    // Of an older version, and into the main folder.
    if (lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink()) unlinkSync(place)
  }

  private bringOrLeaveOut(tree: Listed) {
    const { path, kind } = tree
    try {
      this.bring(tree)
      const packages = kind === 'packages' ? packagesIn(join(this.job.copy, path)) : []
      this.outcome.brought.push({ path, kind, packages, at: Date.now() })
    } catch (error) {
      this.leaveOut(tree, error)
      rmSync(join(this.part, 'tree'), { recursive: true, force: true })
    }
  }

  private bytesOf({ kind }: Tree, entries: readonly Entry[]): number {
    const own = entries.filter(({ stats }) => stats.isFile() && (kind === 'data' || stats.size < SAME_FILE_FROM))
    return own.reduce((sum, { stats }) => sum + stats.size, 0)
  }

  private room(listed: readonly Listed[]): Record<Tree['kind'], number> {
    const file = listed.flatMap(({ entries }) => entries).find(({ stats }) => stats.isFile())
    if (file && clonesFiles(file.path, join(this.part, 'file'))) {
      return { packages: Number.POSITIVE_INFINITY, data: Number.POSITIVE_INFINITY }
    }
    const { bavail, bsize } = statfsSync(this.part)
    const free = bavail * bsize * SHARE_OF_FREE_SPACE
    return { packages: Math.min(MOST_BYTES.packages, free), data: Math.min(MOST_BYTES.data, free) }
  }

  private bring({ path, kind, entries }: Listed) {
    const { repo, copy } = this.job
    const [source, target] = [join(repo, path), join(copy, path)]
    const half = join(this.part, 'tree')
    for (const entry of entries) {
      const place = join(half, relative(source, entry.path))
      if (entry.stats.isDirectory()) mkdirSync(place, { mode: entry.stats.mode | OWN_FOLDER })
      else if (entry.stats.isSymbolicLink()) this.link(entry.path, place, kind)
      else if (entry.stats.isFile()) this.copyFile(entry, place, { kind, root: source })
    }
    mkdirSync(dirname(target), { recursive: true })
    const old = join(this.part, 'old')
    const present = lstatSync(target, { throwIfNoEntry: false })
    if (present?.isSymbolicLink()) {
      takeFromShelf(target, half)
      unlinkSync(target)
    } else if (present) renameSync(target, old)
    renameSync(half, target)
    rmSync(old, { recursive: true, force: true })
  }

  /** What lies in the project has its counterpart in the copy. All else stays where it is, and data doesn't lead there. */
  private link(from: string, place: string, kind: Tree['kind']) {
    const { repo, copy } = this.job
    const named = readlinkSync(from)
    const target = resolve(dirname(from), named)
    const isOwn = isInside(repo, target)
    if (!isOwn && kind === 'data') return
    if (isOwn && !isAbsolute(named)) return symlinkSync(named, place)
    symlinkSync(isOwn ? join(copy, relative(repo, target)) : target, place, 'junction')
  }

  /** `root`: of the tree. */
  private copyFile(entry: Entry, place: string, { kind, root }: { kind: Tree['kind']; root: string }) {
    const { path, stats } = entry
    if (kind === 'packages' && isSharedProgram(entry)) {
      try {
        return linkSync(path, place)
      } catch {
        // On another disk it is copied like all others.
      }
    }
    const isPackage = kind === 'packages' && packageOf(relative(root, path).replaceAll(sep, '/')) !== undefined
    const content = stats.size <= MOST_BYTES_WITH_PATHS && !isPackage ? readFileSync(path) : undefined
    const moved = content && this.move(content)
    if (moved && moved !== content) {
      // With the time of now: Python takes a compiled file only for a source that is as old as when it was compiled.
      writeFileSync(place, moved)
      return chmodSync(place, stats.mode)
    }
    copyFileSync(path, place, constants.COPYFILE_FICLONE)
    utimesSync(place, stats.atime, stats.mtime)
  }
}

export const bringTrees = (job: TreesJob): TreesOutcome => new Bringer(job).run()
