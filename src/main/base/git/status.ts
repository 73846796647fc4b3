import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { isThere } from '#shared/platform'
import type { GitLogEntry, GitOperation, GitStatusSnapshot } from '#shared/project/git'
import { buildsIn } from './builds.ts'
import { riskForStatus } from './guard.ts'
import { mergeChanges, parseNumstat, parsePorcelainV2 } from './porcelain.ts'
import { gitDirOf, prefixOf, projectTopOrNone, tableIn } from './repository.ts'
import { gitRevision } from './revisions.ts'
import { briefFailure, gitLineOrEmpty, runGit } from './runner.ts'
import { isPrivateFile } from './unasked.ts'

export const READ = { timeoutMs: 30_000 }
const MOST_COMMITS = 500
const FILES_IN_A_STEP = 2000
/** Left alone, a diff writes the index anew, and the lock that it takes for that fails an agent's own git. */
const NUMSTAT = ['-c', 'diff.autoRefreshIndex=false', 'diff', '--numstat', '-z']

export const errText = (error: unknown): string => briefFailure(error, 3, 300)

const refusal = (risky: readonly string[]) =>
  `В .git/config проекта есть команды (${risky.slice(0, 3).join(', ')}): автоматический статус отключён. ` +
  'Проверьте файл или задайте YELTO_GIT_TRUST_LOCAL=1.'

/** By what git leaves in its folder meanwhile, or in its table of references. A rebase also picks commits, so it comes first. */
const TRACES: readonly (readonly [trace: string, operation: GitOperation])[] = [
  ['rebase-merge', 'rebase'],
  ['rebase-apply', 'rebase'],
  ['MERGE_HEAD', 'merge'],
  ['REVERT_HEAD', 'revert'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
]

/** What was begun with git in a working tree and is not finished: files may hold both sides of a conflict, or be of another time. */
export async function operationIn(repo: string): Promise<GitOperation | undefined> {
  const gitDir = await gitDirOf(repo)
  const isInTable = await isThere(tableIn(gitDir))
  const isLeft = async (trace: string) =>
    (await isThere(join(gitDir, trace))) ||
    (isInTable && trace.endsWith('_HEAD') && !!(await gitLineOrEmpty(repo, ['rev-parse', '--verify', '-q', trace])))
  const found = await Promise.all(TRACES.map(([trace]) => isLeft(trace)))
  return TRACES[found.indexOf(true)]?.[1]
}

/**
 * With several commits to pick or to revert, git goes on only when told to, also once the user has committed the present one. It
 * leaves its list behind when he resets his folder instead: so this only tells him, and keeps nobody waiting.
 */
async function begunIn(repo: string): Promise<GitOperation | undefined> {
  const operation = await operationIn(repo)
  if (operation === 'merge' || operation === 'rebase') return operation
  const list = await readFile(join(await gitDirOf(repo), 'sequencer', 'todo'), 'utf8').catch(() => '')
  const [present = '', next] = list.split('\n').filter((line) => /^(?:pick|revert) /.test(line))
  if (!next) return operation
  return present.startsWith('pick') ? 'cherry-picks' : 'reverts'
}

async function readStatus(root: string, toplevel: string, withSubmodules: boolean) {
  const before = await gitRevision(toplevel)
  // Without the submodules' own changes git starts nothing in them.
  const limits = withSubmodules ? [] : ['--ignore-submodules=dirty']
  const [status, unstaged] = await Promise.all([
    runGit(toplevel, ['status', '--porcelain=v2', '-z', '--branch', '--untracked-files=all', ...limits], READ),
    runGit(toplevel, [...NUMSTAT, ...limits], READ),
  ])
  const { head, entries, ...branch } = parsePorcelainV2(status)
  const isAnyStaged = entries.some(({ letters }) => !/^[.?]/.test(letters))
  const staged = isAnyStaged ? await runGit(toplevel, [...NUMSTAT, ...limits, '--cached'], READ) : ''
  const [after, prefix, gitDir, operation] = await Promise.all([
    gitRevision(toplevel),
    prefixOf(root),
    gitDirOf(toplevel),
    begunIn(toplevel),
  ])
  // Without an ignore file the list holds all of node_modules: keys have their turn between its steps.
  await pause(0)
  const files = mergeChanges(entries, parseNumstat(unstaged), parseNumstat(staged))
  const builtPlace = buildsIn(toplevel)
  for (const [at, file] of files.entries()) {
    if (at % FILES_IN_A_STEP === 0) await pause(0)
    if (file.status === 'untracked' && (await isPrivateFile(toplevel, file.path, builtPlace))) file.isPrivate = true
  }
  return {
    ...branch,
    branch: head ?? (branch.hasCommits ? 'HEAD' : '(initial)'),
    gitDir,
    ...(operation && { operation }),
    prefix,
    files,
    ...(before === after && { revision: before }),
  }
}

/** Never rejects. */
export async function gitStatus(folder: string): Promise<GitStatusSnapshot> {
  const root = folder.trim()
  const snapshot: GitStatusSnapshot = { root, repo: false, hasCommits: false, files: [], ts: Date.now() }
  if (!root) return { ...snapshot, error: 'папка не задана' }
  try {
    const toplevel = await projectTopOrNone(root)
    if (!toplevel) return snapshot
    Object.assign(snapshot, { repo: true, toplevel })
    const { keys, inSubmodules } = await riskForStatus(root)
    return {
      ...snapshot,
      ...(keys.length > 0
        ? { error: refusal(keys), needsTrust: true as const }
        : await readStatus(root, toplevel, !inSubmodules)),
    }
  } catch (error) {
    return { ...snapshot, error: errText(error) }
  }
}

/** Newest first; none when they cannot be read. */
export async function gitLog(root: string, limit: number): Promise<GitLogEntry[]> {
  const count = Math.max(1, Math.min(MOST_COMMITS, Math.trunc(limit) || 30))
  const args = ['log', '--no-show-signature', '-n', String(count), '--format=%H%x1f%h%x1f%an%x1f%at%x1f%s%x1e']
  const output = await runGit(root.trim(), args, READ).catch(() => '')
  return output.split('\x1e').flatMap((record) => {
    const [hash, short = '', author = '', seconds, subject = ''] = record.trimStart().split('\x1f')
    return hash ? [{ hash, short, author, ts: Number(seconds) * 1000 || 0, subject: subject.trim() }] : []
  })
}
