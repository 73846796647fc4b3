// What compilers keep in a copy for their next run: gigabytes for larger projects in Rust and for Android.
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, join, posix } from 'node:path'
import { filesOf, ignoredAmong, removeIgnored } from '#main/base/git'
import { entryAt, hasChangedSince } from '../working-tree.ts'

/** Beside the programs that Cargo has built with a profile, which stay. */
const OF_CARGO = ['.fingerprint', 'build', 'deps', 'incremental']

/** Such as `target/debug` and `target/<platform>/release`. */
async function profilesIn(copy: string, target: string): Promise<string[]> {
  const foldersIn = async (folder: string) => {
    const entries = await readdir(join(copy, folder), { withFileTypes: true }).catch(() => [])
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => `${folder}/${name}`)
  }
  const isProfile = (folder: string) => existsSync(join(copy, folder, '.fingerprint'))
  const folders = await foldersIn(target)
  const inner = await Promise.all(folders.filter((folder) => !isProfile(folder)).map(foldersIn))
  return [...folders, ...inner.flat()].filter(isProfile)
}

/** By the tracked file that tells a build tool of a package. */
async function compiledFor(copy: string, file: string): Promise<string[]> {
  const beside = (name: string) => posix.join(posix.dirname(file), name)
  // A link may lead to what the user's own builds share.
  const isOwn = async (folder: string) => (await entryAt(join(copy, folder)))?.isDirectory()
  if (basename(file) === 'Cargo.toml' && (await isOwn(beside('target')))) {
    const profiles = await profilesIn(copy, beside('target'))
    return profiles.flatMap((profile) => OF_CARGO.map((name) => `${profile}/${name}`))
  }
  if (/^build\.gradle(?:\.kts)?$/.test(basename(file)) && (await isOwn(beside('build')))) {
    return [beside('build/intermediates')]
  }
  return []
}

async function remove(copy: string, unusedSince?: number): Promise<void> {
  const found: string[] = []
  for (const file of await filesOf(copy)) found.push(...(await compiledFor(copy, file)))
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
