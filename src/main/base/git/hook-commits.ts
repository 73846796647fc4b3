import { join } from 'node:path'
import { isThere } from '#shared/platform'
import { whenUnlocked } from './git-turn.ts'
import { hooksDirOf } from './hooks.ts'
import { GitError } from './process.ts'
import { gitLine, gitLineOrEmpty, gitList, runGit } from './runner.ts'
import { runAsAuthor, SAFE_WRITE } from './working-tree.ts'

/** What lint-staged says before it puts back the edits of a commit that it refuses. */
const PUTS_BACK = /Reverting to original state because of errors/

/** `before`: the edits as `git stash create` has kept them. */
async function putBack(repo: string, before: string) {
  const [now, then] = (await gitLine(repo, ['rev-parse', 'HEAD', `${before}^`])).split('\n')
  // Somebody else has committed here since, and that would be taken back.
  if (now !== then) return
  const differing = ['diff', '--name-only', '--no-renames', '--ignore-submodules=all', '-z']
  const edited = await gitList(repo, [...differing, 'HEAD', before])
  const changed = new Set(await gitList(repo, [...differing, before]))
  // Where any of them is as it was, they are back, and the rest has been written since.
  if (edited.length === 0 || edited.some((path) => !changed.has(path))) return
  // Where all that was staged still is, they are back too, and somebody has written to each of these files since.
  const staged = new Set(await gitList(repo, [...differing, '--cached', 'HEAD']))
  if ((await gitList(repo, [...differing, 'HEAD', `${before}^2`])).every((path) => staged.has(path))) return
  console.warn(`[git] lint-staged подменил правки в ${repo}, они возвращаются из ${before}`)
  const restore = [...SAFE_WRITE, 'restore', '--staged']
  await runGit(repo, [...restore, '--worktree', `--source=${before}`, '--', '.'], { long: true })
  await runGit(repo, [...restore, `--source=${before}^2`, '--', '.'])
}

/**
 * For a commit with the project's hooks. Lint-staged before 15.3 resets the folder when a check fails, and then applies its
 * newest entry in the stash, which all worktrees share. If another one has begun a commit meanwhile, that holds the other's
 * edits: then the folder gets its own again.
 */
export async function keepingEdits<T>(repo: string, commit: () => Promise<T>): Promise<T> {
  const isChecked = await isThere(join(await hooksDirOf(repo), 'pre-commit'))
  const before = isChecked ? await gitLineOrEmpty(repo, ['stash', 'create']) : ''
  try {
    return await commit()
  } catch (error) {
    const mayDiffer = before && error instanceof GitError && PUTS_BACK.test(error.stderr)
    if (mayDiffer) await whenUnlocked(() => putBack(repo, before))
    throw error
  }
}

/** Makes a commit of the application's own. */
export const commitAsAuthor = (dir: string, args: readonly string[]): Promise<string> =>
  keepingEdits(dir, () => runAsAuthor(dir, args))

/** The project's hooks have refused the commit, and not git itself. */
export const isRefusedByHook = (error: unknown): boolean => error instanceof GitError && !/^fatal: /m.test(error.stderr)
