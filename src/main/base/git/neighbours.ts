// A project may name folders beside it, as `"lib": "file:../lib"` does. Its worktrees lie one folder deeper, and have links
// to them there.
import { readdir, symlink } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { TEXT_GREP } from './process.ts'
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
