// What compilers keep in a copy for their next run: gigabytes for larger projects in Rust and C++, and for Android.
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, join, posix, relative, sep } from 'node:path'
import { filesOf, ignoredAmong, removeIgnored } from '#main/base/git'
import { readOptional } from '#main/base/platform'
import { entryAt, hasChangedSince, ignoredPaths } from '../working-tree.ts'
import { builtByDotnet, isBinOfDotnet } from './dotnet.ts'
import { arePackages, filesAt } from './listing.ts'

/** Beside the programs that Cargo has built with a profile, which stay. */
const OF_CARGO = ['.fingerprint', 'build', 'deps', 'incremental']

/** A link may lead to what the user's own builds share. */
const isOwn = async (copy: string, folder: string) => (await entryAt(join(copy, folder)))?.isDirectory() === true

async function foldersIn(copy: string, folder: string): Promise<string[]> {
  const entries = await readdir(join(copy, folder), { withFileTypes: true }).catch(() => [])
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => `${folder}/${name}`)
}

/** Such as `target/debug` and `target/<platform>/release`. */
async function profilesIn(copy: string, target: string): Promise<string[]> {
  const isProfile = (folder: string) => existsSync(join(copy, folder, '.fingerprint'))
  const folders = await foldersIn(copy, target)
  const inner = await Promise.all(
    folders.filter((folder) => !isProfile(folder)).map((folder) => foldersIn(copy, folder)),
  )
  return [...folders, ...inner.flat()].filter(isProfile)
}

/** Such as `build`, `build/debug` and `out/build/<preset>`: CMake is told where to build. */
async function cmakeFoldersIn(copy: string, folder: string, levels = 2): Promise<string[]> {
  if (!(await isOwn(copy, folder))) return []
  if (existsSync(join(copy, folder, 'CMakeCache.txt'))) return [folder]
  const inner = levels > 0 ? await foldersIn(copy, folder) : []
  return (await Promise.all(inner.map((each) => cmakeFoldersIn(copy, each, levels - 1)))).flat()
}

/** Beside the programs: packages that CMake has fetched, and the objects of each target. */
async function compiledByCmake(copy: string, folder: string): Promise<string[]> {
  const packages = ['_deps', 'vcpkg_installed'].map((name) => `${folder}/${name}`)
  const targets = (await readOptional(join(copy, folder, 'CMakeFiles/TargetDirectories.txt'))) ?? ''
  const objects = targets.split(/\r?\n/).map((place) => relative(copy, place).replaceAll(sep, '/'))
  const isInside = (path: string) =>
    path.startsWith(`${folder}/`) && !packages.some((place) => path.startsWith(`${place}/`))
  // Without this one CMake writes anew what `make` needs beside the objects. Ninja has none.
  return [...packages, ...objects.filter(isInside), `${folder}/CMakeFiles/Makefile.cmake`]
}

/**
 * The notes in `obj` stay: they tell what .NET has built. A program lies among all its packages, and so does each part of it. In
 * the copy of a check the user may still try it.
 */
async function compiledByDotnet(copy: string, folder: string, isUnused: boolean): Promise<string[]> {
  const [obj, bin] = [posix.join(folder, 'obj'), posix.join(folder, 'bin')]
  if (!isBinOfDotnet(join(copy, bin)) || !(await isOwn(copy, obj))) return []
  const found = await foldersIn(copy, obj)
  if (!isUnused || !(await isOwn(copy, bin))) return found
  const isBuilt = builtByDotnet(copy, [bin])
  for (const file of await filesAt(copy, `${bin}/Debug`)) if (await isBuilt(file)) found.push(file)
  return found
}

/** By the tracked file that tells a build tool of a package. */
async function compiledFor(copy: string, file: string, isUnused: boolean): Promise<string[]> {
  const beside = (name: string) => posix.join(posix.dirname(file), name)
  if (basename(file) === 'Cargo.toml' && (await isOwn(copy, beside('target')))) {
    const profiles = await profilesIn(copy, beside('target'))
    return profiles.flatMap((profile) => OF_CARGO.map((name) => `${profile}/${name}`))
  }
  if (/^build\.gradle(?:\.kts)?$/.test(basename(file)) && (await isOwn(copy, beside('build')))) {
    return [beside('build/intermediates')]
  }
  if (/\.(?:cs|fs|vb)proj$/i.test(file)) return compiledByDotnet(copy, posix.dirname(file), isUnused)
  return []
}

async function remove(copy: string, unusedSince?: number): Promise<void> {
  const found: string[] = []
  const files = await filesOf(copy)
  for (const file of files) found.push(...(await compiledFor(copy, file, unusedSince !== undefined)))
  if (files.some((file) => basename(file) === 'CMakeLists.txt')) {
    const ignored = (await ignoredPaths(copy)).filter((path) => !arePackages(copy, path))
    const folders = await Promise.all(ignored.map((path) => cmakeFoldersIn(copy, path)))
    for (const folder of folders.flat()) found.push(...(await compiledByCmake(copy, folder)))
  }
  const ignored = await ignoredAmong(
    copy,
    found.filter((path) => existsSync(join(copy, path))),
  )
  if (ignored.size === 0 || (unusedSince && (await hasChangedSince(copy, unusedSince)))) return
  await removeIgnored(copy, copy, [...ignored])
}

/**
 * The next build makes it anew. Programs, reports and whatever else lies beside it stay, and so does all of it where somebody
 * has worked since `unusedSince`: he may just be building. Never rejects: with it the copy only takes more room.
 */
export const removeCompiled = (copy: string, unusedSince?: number): Promise<void> =>
  remove(copy, unusedSince).catch((error) => console.warn(`[copies] what was compiled stays in ${copy}:`, error))
