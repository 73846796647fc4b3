import { closeSync, lstatSync, openSync, readdirSync, readFileSync, readlinkSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { hasLostName } from '#shared/platform'
import { MOST_BYTES_WITH_PATHS, movePaths, PNP_MAP } from './moved-paths.ts'
import { generatedFolderOf, isEnvironment, packageOf, packagesIn, withoutVersion } from './packages.ts'
import { copyFiles } from './plain-files.ts'
import { bringTrees, type TreesJob } from './trees.ts'

interface Watched {
  /** of a file or folder in the copy */
  path: string
  /** when it was brought into the copy */
  since: number
}

/**
 * The files and links that were made or changed since then. With `hasWholeFolders` a folder with files that can't be named
 * stands for all that it holds.
 */
function changedIn(copy: string, watched: readonly Watched[], hasWholeFolders = false): string[] {
  const changed: string[] = []
  // The list grows while it is read.
  const waiting = [...watched]
  for (const { path, since } of waiting) {
    const place = join(copy, path)
    const entry = lstatSync(place, { throwIfNoEntry: false })
    if (entry?.isDirectory()) {
      const names = readdirSync(place)
      if (hasWholeFolders && names.some((name) => hasLostName(join(place, name)))) changed.push(path)
      else for (const name of names) waiting.push({ path: `${path}/${name}`, since })
    } else if (entry ? Math.floor(entry.ctimeMs) > since : hasLostName(place)) changed.push(path)
  }
  return changed
}

const PIECE = 1024 * 1024

function haveSameContent(...paths: [string, string]): boolean {
  const files = paths.map((path) => openSync(path, 'r')) as [number, number]
  try {
    const [one, other] = [Buffer.alloc(PIECE), Buffer.alloc(PIECE)]
    for (;;) {
      const lengths = [readSync(files[0], one), readSync(files[1], other)]
      if (lengths[0] !== lengths[1] || !one.equals(other)) return false
      if (lengths[0] === 0) return true
    }
  } finally {
    files.forEach(closeSync)
  }
}

export interface Places {
  /** the main folder */
  repo: string
  copy: string
}

/** The changed files that the main folder hasn't got in the same state; with `wanted` only those of such paths. */
function onlyInCopy({ repo, copy }: Places, watched: readonly Watched[], wanted?: RegExp): string[] {
  const back = movePaths(copy, repo)
  const isSame = (path: string) => {
    const places = [join(copy, path), join(repo, path)] as const
    const [own, main] = places.map((place) => lstatSync(place, { throwIfNoEntry: false }))
    if (!own?.isFile() || !main?.isFile()) return false
    try {
      // What a tool generates there may name its own folder.
      if (Math.max(own.size, main.size) <= MOST_BYTES_WITH_PATHS) {
        return back(readFileSync(places[0])).equals(readFileSync(places[1]))
      }
      return own.size === main.size && haveSameContent(...places)
    } catch {
      return false // only the container can read it that has written it
    }
  }
  // Of a folder only some files may be wanted.
  return changedIn(copy, watched, !wanted).filter((path) => (!wanted || wanted.test(path)) && !isSame(path))
}

/** What such a folder has otherwise than that of the main folder: packages with their versions, and generated folders. */
function changedPackages({ repo, copy }: Places, folder: Watched): string[] {
  const back = movePaths(copy, repo)
  const isSame = (path: string) => {
    const places = [join(copy, path), join(repo, path)] as const
    const [own, main] = places.map((place) => lstatSync(place, { throwIfNoEntry: false }))
    if (own?.isSymbolicLink() && main?.isSymbolicLink()) {
      return back(Buffer.from(readlinkSync(places[0]))).toString() === readlinkSync(places[1])
    }
    if (!own?.isFile() || !main?.isFile()) return false
    // Programs and pictures of that size are never edited in place.
    if (own.size > MOST_BYTES_WITH_PATHS) return own.size === main.size
    return back(readFileSync(places[0])).equals(readFileSync(places[1]))
  }
  if (PNP_MAP.test(folder.path) && changedIn(copy, [folder]).length > 0) {
    const main = new Set(packagesIn(join(repo, folder.path)))
    return [...new Set(packagesIn(join(copy, folder.path)))].filter((entry) => !main.has(entry))
  }
  const changed = new Set<string>()
  // With conda Python itself and its libraries lie beside the packages.
  const isOfPython = isEnvironment(join(copy, folder.path))
  for (const path of changedIn(copy, [folder])) {
    const file = path.slice(folder.path.length + 1)
    if (isOfPython && !file.includes('site-packages/')) continue
    const name = packageOf(file) ?? generatedFolderOf(file)
    if (name && !changed.has(name) && !isSame(path)) changed.add(name)
  }
  const versions = new Map(packagesIn(join(copy, folder.path)).map((entry) => [withoutVersion(entry), entry]))
  return [...changed].map((name) => versions.get(name) ?? name).sort()
}

/** All wait for the disk, and may find a hundred thousand files there: a thread does them. */
export const treeCalls = {
  bringTrees: (job: TreesJob) => bringTrees(job, copyFiles),
  changedPackages,
  onlyInCopy,
  /** for each of the folders */
  installedIn: (folders: readonly string[]): string[][] => folders.map(packagesIn),
}
