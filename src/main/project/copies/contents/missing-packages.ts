import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { neededIn } from './listing.ts'
import type { TreeCalls } from './thread.ts'

/**
 * For a checkout that nobody prepares otherwise: what brings it the installed packages of another one of the same project.
 * Nothing when it lacks none.
 */
export async function missingPackages(
  calls: TreeCalls,
  repo: string,
  copy: string,
): Promise<(() => Promise<unknown>) | undefined> {
  const { trees: needed } = await neededIn({ repo, copy })
  const trees = needed.filter(({ kind, path }) => kind === 'packages' && !existsSync(join(copy, path)))
  return trees.length > 0 ? () => calls.bringTrees({ repo, copy, trees }) : undefined
}
