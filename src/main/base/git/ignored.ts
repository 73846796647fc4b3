// What git ignores in a checkout. A copy that goes to another branch keeps the rules that this one never had: else the reports
// and databases of its tests would be new files there, and count as its agent's work.

import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, join, posix } from 'node:path'
import { isThere } from '#shared/platform'
import { differences } from './commits.ts'
import { GitError, type GitOptions } from './process.ts'
import { placesOf } from './reflog.ts'
import { type BranchTip, gitDirOf } from './repository.ts'
import { gitLineOrEmpty, gitList, runGitBytes } from './runner.ts'
import { behindLinks } from './working-tree.ts'

/** Those of the files that the rules of a checkout ignore, and that it doesn't track. None that lies behind a link there. */
export async function ignoredAmong(
  checkout: string,
  paths: readonly string[],
  env?: GitOptions['env'],
): Promise<Set<string>> {
  if (paths.length === 0) return new Set()
  const args = ['--no-literal-pathspecs', 'check-ignore', '-z', '--stdin']
  try {
    return new Set(await gitList(checkout, args, { env, input: paths.join('\0') }))
  } catch (error) {
    // Git ends with a failure when it ignores none of them.
    if (!(error instanceof GitError && error.stderr.includes('beyond a symbolic link'))) return new Set()
    const linked = await behindLinks(checkout, paths)
    const others = paths.filter((path) => !linked.has(path))
    return linked.size > 0 ? ignoredAmong(checkout, others, env) : new Set()
  }
}

/** By which rules git ignores them, and in which file each stands. */
export async function rulesFor(checkout: string, paths: readonly string[]) {
  if (paths.length === 0) return []
  const args = ['--no-literal-pathspecs', 'check-ignore', '--verbose', '-z', '--stdin']
  // Git ends with a failure when it ignores none of them.
  const fields = await gitList(checkout, args, { input: paths.join('\0') }).catch(() => [])
  const found: { source: string; rule: string; path: string }[] = []
  for (let at = 0; at < fields.length; at += 4) {
    const [source, , rule, path] = fields.slice(at, at + 4) as [string, string, string, string]
    // Git also names the exception by which it doesn't.
    if (!rule.startsWith('!')) found.push({ source, rule, path })
  }
  return found
}

/** In the folder that git has for the copy. Each .gitignore lies there at its path, as in a checkout. */
const formerRulesOf = async (copy: string) => join(await gitDirOf(copy), 'yelto-former-rules')

/** Those of a copy's new files that the rules of a former branch ignore. */
export async function ignoredBefore(copy: string, paths: readonly string[]): Promise<Set<string>> {
  const rules = await formerRulesOf(copy)
  return (await isThere(rules)) ? ignoredAmong(copy, paths, { GIT_WORK_TREE: rules }) : new Set()
}

/**
 * For a copy that goes from a commit of the project to where a branch stands. Called before, so that the rules hold wherever the
 * way there is cut off. Once the copy is there, the answer drops those that this branch means otherwise: whoever has changed a
 * .gitignore on it means it. Neither rejects: without the rules there are only more new files.
 */
export async function keepRules(copy: string, from: string, { branch, tip }: BranchTip): Promise<() => Promise<void>> {
  const replaced: string[] = []
  const keep = async () => {
    const differing = [...(await differences(copy, from, tip))].filter(
      ([path]) => posix.basename(path) === '.gitignore',
    )
    if (differing.length === 0) return
    // An amended branch has not parted from where it stood.
    const isOwn = (await placesOf(copy, branch)).includes(from)
    const parted = isOwn ? from : await gitLineOrEmpty(copy, ['merge-base', from, tip])
    const changed = parted && (await differences(copy, parted, tip))
    const rules = await formerRulesOf(copy)
    for (const [path, [former, coming]] of differing) {
      const kept = join(rules, path)
      // A branch with a history of its own, such as gh-pages, means what it has.
      if (changed ? changed.has(path) : coming) replaced.push(kept)
      else if (former && !(await isThere(kept))) {
        await mkdir(dirname(kept), { recursive: true })
        await writeFile(kept, await runGitBytes(copy, ['cat-file', 'blob', `${from}:${path}`]))
      }
    }
  }
  const warn = (error: unknown) => console.warn(`[git] прежние правила .gitignore не дошли до копии ${copy}:`, error)
  if (from !== tip) await keep().catch(warn)
  return async () => {
    for (const kept of replaced) await rm(kept, { force: true }).catch(warn)
  }
}
