import { lstat, realpath } from 'node:fs/promises'
import { dirname } from 'node:path'
import { commonDirOf, gitLine, gitLineOrEmpty, listWorktrees, runGit, worktreesDirOf } from '#main/base/git'
import { pathKey, sha256 } from '#shared/platform'
import type { CandidateCleanup, OrphanCandidate } from '#shared/team/tasks'
import { isCandidatePath, retainedRefOf } from './candidates.ts'
import { withGitTurn } from './git-turn.ts'

const REMOVABLE = 'Чистая временная копия. Коммит будет сохранён отдельной ссылкой Git.'

async function requireOwnPlace(path: string): Promise<void> {
  const moved = (await lstat(path)).isSymbolicLink() || pathKey(await realpath(path)) !== pathKey(path)
  if (moved) throw new Error(`${path} leads elsewhere`)
}

/** Why the files of the copy must stay; throws for a copy that can't be inspected. */
async function filesToKeep(copy: string): Promise<string> {
  if (await runGit(copy, ['ls-files', '-u'])) return 'Сохранён конфликт слияния. Сначала разберите его вручную.'
  const status = await runGit(copy, ['status', '--porcelain', '--untracked-files=all'])
  return status.trim() && 'Есть изменённые или неотслеживаемые файлы. Очистка запрещена.'
}

async function candidatesIn(repo: string, protectedPaths: readonly string[]): Promise<OrphanCandidate[]> {
  const folder = worktreesDirOf(repo)
  const used = new Set(protectedPaths.map(pathKey))
  const { ok, items, error } = await listWorktrees(repo)
  if (!ok) throw new Error(error)
  const orphans: OrphanCandidate[] = []
  for (const { path, head = '', detached, branch, locked } of items) {
    if (!isCandidatePath(path) || pathKey(dirname(path)) !== pathKey(folder) || used.has(pathKey(path))) continue
    let commit = head
    let reason = ''
    if (!detached || branch || locked) reason = 'Рабочая копия не является свободным detached-кандидатом'
    try {
      await requireOwnPlace(folder)
      await requireOwnPlace(path)
      if ((await commonDirOf(repo)) !== (await commonDirOf(path))) throw new Error('another repository')
      reason ||= await filesToKeep(path)
      commit = await gitLine(path, ['rev-parse', '--verify', 'HEAD'])
    } catch {
      reason = 'Путь отсутствует, перенаправлен или не прошёл проверку Git. Автоочистка запрещена.'
    }
    const shown = JSON.stringify({ repo: pathKey(repo), path: pathKey(path), commit, reason })
    const digest = sha256(shown)
    orphans.push({ path, commit, digest, removable: !reason, reason: reason || REMOVABLE })
  }
  return orphans
}

/** Candidate copies that no task refers to, such as those that a merge conflict left behind. */
export const inspectOrphanCandidates = (root: string, protectedPaths: readonly string[]): Promise<OrphanCandidate[]> =>
  withGitTurn(root, (repo) => candidatesIn(repo, protectedPaths))

export const cleanupOrphanCandidate = (
  root: string,
  path: string,
  digest: string,
  protectedPaths: readonly string[],
): Promise<CandidateCleanup> =>
  withGitTurn(root, async (repo) => {
    const found = (await candidatesIn(repo, protectedPaths)).find((each) => pathKey(each.path) === pathKey(path))
    if (!found?.removable || found.digest !== digest) {
      throw new Error('Кандидат изменился, используется задачей или содержит файлы. Просмотрите список снова.')
    }
    const { commit } = found
    const retainedRef = retainedRefOf(found.path)
    const before = await gitLineOrEmpty(repo, ['rev-parse', '--verify', '-q', retainedRef])
    if (before && before !== commit) throw new Error('Ссылка восстановления уже занята другим коммитом')
    // Git refuses both steps when ref or copy have changed since.
    await runGit(repo, ['update-ref', retainedRef, commit, before || '0'.repeat(commit.length)])
    await runGit(repo, ['worktree', 'remove', '--', found.path], { long: true })
    return { retainedRef, commit }
  })
