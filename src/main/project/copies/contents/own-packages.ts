// Which installed packages only a copy has. All others can go from there and come back.
import { basename, join } from 'node:path'
import { removeIgnored } from '#main/base/git'
import { replaceableIn, watched } from './brought.ts'
import { arePackages, ignoredIn, isKeptOutside, neededIn } from './listing.ts'
import { isEnvironment, isFilledByBuilds } from './packages.ts'
import type { TreeCalls } from './thread.ts'
import type { Places } from './tree-calls.ts'

export interface NewPackages {
  /** in the repository */
  folder: string
  /** with their versions */
  packages: string[]
}

/** Installed in the copy and not in the main folder. */
export async function newPackages(
  calls: TreeCalls,
  { repo, copy }: Places,
  ignored: readonly string[],
): Promise<NewPackages[]> {
  const isToInstall = (path: string) => !isFilledByBuilds(path) && !isKeptOutside({ repo, copy }, path)
  const folders = ignored.filter((path) => arePackages(copy, path) && isToInstall(path))
  const found: NewPackages[] = []
  for (const folder of await watched(copy, folders)) {
    const packages = await calls.changedPackages({ repo, copy }, folder)
    if (packages.length > 0) found.push({ folder: folder.path, packages })
  }
  return found
}

/**
 * Takes the installed packages out of a copy if the main folder can restore all of them. Answers whether they are gone: all or
 * none, since one folder of them may consist of links to another.
 */
export async function removePackages(calls: TreeCalls, { repo, copy }: Places): Promise<boolean> {
  // Users and agents keep files of their own in folders such as `vendor`.
  const isOfInstaller = (path: string) => basename(path) === 'node_modules' || isEnvironment(join(copy, path))
  const folders = (await ignoredIn(copy)).filter(isOfInstaller)
  const installed = await calls.installedIn(folders.map((path) => join(copy, path)))
  const filled = folders.filter((_, at) => installed[at]?.length)
  const replaceable = await replaceableIn(calls, { repo, copy }, (await neededIn({ repo, copy })).trees)
  if (filled.length === 0 || !filled.every((path) => replaceable.has(path))) return false
  if ((await newPackages(calls, { repo, copy }, folders)).length > 0) return false
  await removeIgnored(repo, copy, filled)
  return true
}
