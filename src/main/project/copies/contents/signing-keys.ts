// The key by which an application is signed for its first release. Stores and phones take no update without it, and nobody can
// make it again.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { safeFile } from '#main/base/git'
import { hiddenIn } from '../excludes.ts'
import { contentAt, replaceContent } from '../working-tree.ts'
import { isOfMissingProject } from './native-projects.ts'
import type { Places } from './tree-calls.ts'

/** Android's tools make the one for trials by themselves. */
const KEYS = /(?:^|\/)(?!debug\.)[^/]+\.(?:jks|keystore|p12|pfx|p8)$/i

/** That of Tauri, by which installed applications know their updates. The public half lies beside it. */
const isKeyForUpdates = (copy: string, path: string) => /\.key$/i.test(path) && existsSync(join(copy, `${path}.pub`))

/** Expo has the passwords of a key there. */
const PASSWORDS = /(?:^|\/)credentials\.json$/i

/**
 * Brings keys that an agent has made to the main folder, unless something is there in their place. `files`: those that only the
 * copy has. Answers which have arrived. Never rejects.
 */
export async function releaseKeys({ repo, copy }: Places, files: readonly string[]): Promise<string[]> {
  const isKey = (path: string) => KEYS.test(path) || isKeyForUpdates(copy, path)
  const keys = files.filter((path) => isKey(path) && !isOfMissingProject(copy, repo, path))
  const wanted = keys.length > 0 ? [...keys, ...files.filter((path) => PASSWORDS.test(path))] : []
  const released: string[] = []
  // What git doesn't ignore there the user would commit.
  for (const path of await hiddenIn(repo, wanted)) {
    try {
      await safeFile(repo, path)
      const key = await contentAt(join(copy, path))
      if (key && (await replaceContent(repo, path, undefined, key))) released.push(path)
    } catch (error) {
      console.warn(`[parallel] ключ ${path} не дошёл до ${repo}:`, error)
    }
  }
  return released
}
