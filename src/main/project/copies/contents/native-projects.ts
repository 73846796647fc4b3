// Projects for Gradle and Xcode. Expo makes them anew from its own settings, in folders that git ignores as a whole.
import { existsSync } from 'node:fs'
import { join, posix } from 'node:path'

/** A repository of its own stays together. */
export const isNativeProject = (folder: string): boolean =>
  ['build.gradle', 'build.gradle.kts', 'Podfile'].some((name) => existsSync(join(folder, name))) &&
  !existsSync(join(folder, '.git'))

/** In a folder that holds this file of `from` alone Expo would miss all others, and not make them. */
export function isOfMissingProject(from: string, to: string, path: string): boolean {
  const folders = path.split('/').map((_, at, names) => names.slice(0, at).join('/'))
  return folders.some((folder) => folder && !existsSync(join(to, folder)) && isNativeProject(join(from, folder)))
}

/**
 * React Native's Pods are built of sources that their installation has made in the folder for outputs. No build makes them anew.
 */
export function sourcesOfPods(repo: string, path: string): string[] {
  const sources = `${path}/generated`
  const isThere = () => [`${posix.dirname(path)}/Podfile`, sources].every((each) => existsSync(join(repo, each)))
  return posix.basename(path) === 'build' && isThere() ? [sources] : []
}
