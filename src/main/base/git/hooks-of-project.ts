// Who takes a project's hooks back from a setting for all projects, or has them from Nix, has `core.hooksPath=.git/hooks` in its
// settings. Git takes that from the top of the working tree. In a worktree `.git` is a file, so no commit there would be checked.
import { lstat, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writeTextAtomic } from '#shared/platform'
import { checkoutAround, type Setting } from './own-settings.ts'
import type { Place } from './place.ts'

const IN_GIT_FOLDER = /^(?:\.[\\/])?\.git[\\/]/
const OF_PRE_COMMIT = '.pre-commit-config.yaml'

/**
 * Without its settings `pre-commit` refuses every commit. Where Nix still has to make them, or has made them as a link, it also
 * installs the hooks anew, and with our setting would only remove them.
 */
async function areReady({ top, hooks }: Place): Promise<boolean> {
  const hook = await readFile(join(hooks, 'pre-commit'), 'latin1').catch(() => '')
  const settings = hook.includes(OF_PRE_COMMIT) && (await lstat(join(top, OF_PRE_COMMIT)).catch(() => undefined))
  return settings === false || settings?.isFile() === true
}

/**
 * Leads git to them, and only in this worktree: laid over the environment, a setting also holds in all other repositories, such
 * as those that tests make. None where git finds the hooks by itself.
 */
export async function hooksOfProject(folder: string): Promise<Setting[]> {
  try {
    const checkout = await checkoutAround(folder)
    if (!checkout || checkout.common === join(checkout.top, '.git')) return []
    if (!IN_GIT_FOLDER.test(checkout.inForce.get('core.hookspath') ?? '')) return []
    if (!(await areReady(checkout))) return []
    const [gitDir, hooks] = [checkout.gitDir, checkout.hooks].map((path) => path.replaceAll('\\', '/')) as [
      string,
      string,
    ]
    const file = join(checkout.gitDir, 'yelto-hooks')
    await writeTextAtomic(file, `[core]\n\thooksPath = ${JSON.stringify(hooks)}\n`)
    return [[`includeIf.gitdir:${gitDir.replace(/[*?[\]]/g, '\\$&')}.path`, file]]
  } catch (error) {
    console.warn(`[git] хуки проекта в ${folder} не найдены:`, error)
    return []
  }
}
