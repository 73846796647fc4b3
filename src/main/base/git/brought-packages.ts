import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { foldersOfCheckout } from '#main/base/trust'
import { gitList } from './runner.ts'

const PACKAGES = 'node_modules'

/**
 * Whether packages came with the repository, and not by an installation of the user's. OpenCode 1 runs some of them, such as
 * "esprima", in whatever folder it starts and whatever it is asked there.
 */
export async function broughtPackages(folder: string): Promise<string[]> {
  for (const place of await foldersOfCheckout(folder)) {
    if (!existsSync(join(place, PACKAGES))) continue
    // No repository has brought any.
    const tracked = await gitList(place, ['ls-files', '-z', '--', PACKAGES]).catch(() => [])
    if (tracked.length > 0) return [PACKAGES]
  }
  return []
}
