import type { ChangedFile, CommitRange, CommittedChanges, FileStatus, GitDiffRecord } from '#shared/project/git'
import { BINARY_LINE, clipDiff } from './diff.ts'
import { readableText } from './encodings.ts'
import { TEXT_DIFF_ARGS } from './hunks.ts'
import { parseNumstat, STATUS_OF } from './porcelain.ts'
import { topLevelOrNone } from './repository.ts'
import { repoPath } from './revisions.ts'
import { gitLine, gitLineOrEmpty, gitList, runGit, runGitBytes } from './runner.ts'
import { errText, READ } from './status.ts'

const COMMIT = /^[0-9a-f]{40,64}$/
const COMPARE = ['diff', '--find-renames', '--no-ext-diff', '--no-textconv', '--no-relative', '-z']

/** Both ends as commits. The first commit of all is compared with nothing. */
async function endsOf(repo: string, { from, to }: CommitRange): Promise<[from: string, to: string]> {
  if (!COMMIT.test(to) || (from !== undefined && !COMMIT.test(from))) throw new Error('Некорректный коммит')
  const before = from ?? (await gitLineOrEmpty(repo, ['rev-parse', '-q', '--verify', `${to}^1`]))
  return [before || (await gitLine(repo, ['hash-object', '-t', 'tree', '--stdin'])), to]
}

async function repoOf(root: string): Promise<string> {
  const repo = await topLevelOrNone(root.trim())
  if (!repo) throw new Error('не git-репозиторий')
  return repo
}

function readNames(records: readonly string[]): ChangedFile[] {
  const files: ChangedFile[] = []
  const rest = records.values()
  for (const letters of rest) {
    const status: FileStatus = STATUS_OF[letters.charAt(0)] ?? 'modified'
    const renamedFrom = status === 'renamed' || status === 'copied' ? rest.next().value : undefined
    const path = rest.next().value ?? ''
    files.push({ path, status, staged: false, unstaged: false, ...(renamedFrom && { renamedFrom }) })
  }
  return files
}

/** Never rejects. */
export async function committedChanges(root: string, range: CommitRange): Promise<CommittedChanges> {
  try {
    const repo = await repoOf(root)
    const ends = await endsOf(repo, range)
    const [names, numstat] = await Promise.all([
      gitList(repo, [...COMPARE, '--name-status', ...ends], READ),
      runGit(repo, [...COMPARE, '--numstat', ...ends], READ),
    ])
    const counts = parseNumstat(numstat)
    return { files: readNames(names).map((file) => ({ ...file, ...counts.get(file.path) })) }
  } catch (error) {
    return { files: [], error: errText(error) }
  }
}

/** Never rejects. */
export async function committedDiff(
  root: string,
  range: CommitRange,
  paths: readonly string[],
): Promise<GitDiffRecord> {
  const record: GitDiffRecord = { ok: false, path: paths[0] ?? '', staged: false, diff: '' }
  try {
    const repo = await repoOf(root)
    const ends = await endsOf(repo, range)
    const args = [...TEXT_DIFF_ARGS, '--find-renames', ...ends, '--', ...paths.map(repoPath)]
    const text = readableText(await runGitBytes(repo, args, READ))
    return { ...record, ok: true, ...clipDiff(text), binary: BINARY_LINE.test(text) }
  } catch (error) {
    return { ...record, error: errText(error) }
  }
}
