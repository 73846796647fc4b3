// What git ignores in a checkout. A copy that goes to another branch keeps the rules that this one never had: else the reports
// and databases of its tests would be new files there, and count as its agent's work.

import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join, posix } from 'node:path'
import { isThere } from '#shared/platform'
import { differences } from './commits.ts'
import type { GitOptions } from './process.ts'
import { gitDirOf } from './repository.ts'
import { gitLine, gitList, runGitBytes } from './runner.ts'

/** Those of the files that the rules of a checkout ignore, and that it doesn't track. */
export async function ignoredAmong(
  checkout: string,
  paths: readonly string[],
  env?: GitOptions['env'],
): Promise<Set<string>> {
  if (paths.length === 0) return new Set()
  // Git ends with a failure when it ignores none of them.
  const args = ['--no-literal-pathspecs', 'check-ignore', '-z', '--stdin']
  return new Set(await gitList(checkout, args, { env, input: paths.join('\0') }).catch(() => []))
}

/** In the folder that git has for the copy. Each .gitignore lies there at its path, as in a checkout. */
const formerRulesOf = async (copy: string) => join(await gitDirOf(copy), 'yelto-former-rules')

/** Those of a copy's new files that the rules of a former branch ignore. */
export async function ignoredBefore(copy: string, paths: readonly string[]): Promise<Set<string>> {
  const rules = await formerRulesOf(copy)
  return (await isThere(rules)) ? ignoredAmong(copy, paths, { GIT_WORK_TREE: rules }) : new Set()
}

/**
 * For a copy that has gone from one commit of the project to another. Whoever has changed a .gitignore on this branch means it.
 * Never rejects: without the rules there are only more new files.
 */
export async function keepRules(copy: string, from: string, to: string, isSameBranch: boolean): Promise<void> {
  if (from === to) return
  try {
    const parted = isSameBranch ? from : await gitLine(copy, ['merge-base', from, to])
    const changed = await differences(copy, parted, to)
    const rules = await formerRulesOf(copy)
    for (const [path, [former]] of await differences(copy, from, to)) {
      if (posix.basename(path) !== '.gitignore') continue
      const kept = join(rules, path)
      if (changed.has(path)) await rm(kept, { force: true })
      else if (former && !(await isThere(kept))) {
        await mkdir(dirname(kept), { recursive: true })
        await writeFile(kept, await runGitBytes(copy, ['cat-file', 'blob', `${from}:${path}`]))
      }
    }
  } catch (error) {
    console.warn(`[git] прежние правила .gitignore не дошли до копии ${copy}:`, error)
  }
}
