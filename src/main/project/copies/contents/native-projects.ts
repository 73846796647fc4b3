// Projects for Gradle and Xcode. Expo makes them anew from its own settings, in folders that git ignores as a whole.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Places } from './tree-calls.ts'

/** A repository of its own stays together. */
export const isNativeProject = (folder: string): boolean =>
  ['build.gradle', 'build.gradle.kts', 'Podfile'].some((name) => existsSync(join(folder, name))) &&
  !existsSync(join(folder, '.git'))

/** In a folder that holds this file alone Expo would miss all others, and not make them. */
export function isOfMissingProject({ repo, copy }: Places, path: string): boolean {
  const folders = path.split('/').map((_, at, names) => names.slice(0, at).join('/'))
  return folders.some((folder) => folder && !existsSync(join(repo, folder)) && isNativeProject(join(copy, folder)))
}
