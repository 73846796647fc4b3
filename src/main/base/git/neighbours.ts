// A project may name folders beside it, as `"lib": "file:../lib"` does. Its worktrees lie one folder deeper, and have links
// to them there.
import { readdir, symlink } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { isInside, namesIn } from '#shared/platform'
import { TEXT_GREP } from './process.ts'
import { worktreesDirsOf } from './repository.ts'
import { gitLineOrEmpty } from './runner.ts'

const escaped = (name: string) => name.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')

/**
 * The folders beside the repository to which some file of the worktree leads, whether by `../` from its top or not. Projects
 * of .NET write `..\`.
 */
async function neighboursOf(repo: string, worktree: string): Promise<string[]> {
  const entries = await readdir(dirname(repo), { withFileTypes: true })
  const folders = entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
  const names = folders
    .map(({ name }) => name)
    .filter((name) => ![repo, dirname(worktree)].map((path) => basename(path)).includes(name))
  if (names.length === 0) return []
  const pattern = `\\.\\.[/\\\\](${names.map(escaped).join('|')})([^[:alnum:]_.-]|$)`
  const found = (await gitLineOrEmpty(worktree, [...TEXT_GREP, '--no-color', '-ohE', '-e', pattern])).split('\n')
  // The user may have told git to begin each with the number of its line.
  const named = new Set(found.map((way) => way.replace(/^.*?\.\.[/\\]/, '')))
  return names.filter((name) => [...named].some((way) => way === name || way.slice(0, -1) === name))
}

/** Never rejects: most projects build without them. */
export async function linkNeighbours(repo: string, worktree: string): Promise<void> {
  try {
    for (const name of await neighboursOf(repo, worktree)) {
      const link = symlink(join(dirname(repo), name), join(dirname(worktree), name), 'junction')
      await link.catch(() => {}) // another worktree has made it
    }
  } catch (error) {
    console.warn(`[git] копия ${worktree} без папок рядом с проектом:`, error)
  }
}

/**
 * Also found in the folders above a project: Claude Code obeys what a customer's says, Node.js takes packages from there, and
 * without their rules formatters would write each file anew.
 */
const FOUND_ABOVE = ['CLAUDE.md', 'CLAUDE.local.md', 'node_modules', '.editorconfig', '.clang-format', '.clang-tidy']

/** Worktrees in our own data have other folders above them. Those repeat the project's path, so each gets links to what it has. */
export async function linkFoundAbove(repo: string, worktree: string): Promise<void> {
  const [, away] = worktreesDirsOf(repo)
  if (dirname(worktree) !== away) return
  let [from, to] = [dirname(resolve(repo)), dirname(away)]
  while (!isInside(from, worktree) && dirname(from) !== from) {
    for (const name of namesIn(from).filter((name) => FOUND_ABOVE.includes(name))) {
      const kind = name === 'node_modules' ? 'junction' : 'file'
      await symlink(join(from, name), join(to, name), kind).catch(() => {}) // it is there, or Windows forbids links to files
    }
    ;[from, to] = [dirname(from), dirname(to)]
  }
}
