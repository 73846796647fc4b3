// What of a copy's work is new: not yet carried over into the project. Users reset, rebase and squash, so what was
// carried over may stand in the project under another name, or have been taken out of it again.
import {
  authorIn,
  authorshipOf,
  type BranchTip,
  branchOf,
  commitAt,
  committedDiff,
  followsOther,
  gitLine,
  gitLineOrEmpty,
  gitList,
  headOf,
  lastCommitOf,
  placesOf,
  reflogOf,
  runGit,
} from '#main/base/git'
import { sha256 } from '#shared/platform'
import { parseUnifiedDiff } from '#shared/project/diff'
import type { CommitRange } from '#shared/project/git'
import { editsWithin } from './edits.ts'
import { OF_COPY, type PaneCopy } from './pane-copy.ts'

/** Each costs a step of git or two. */
const MOST_COMPARED = 30
/** They tell enough of a commit, and no command line may name many more on Windows. */
const MOST_FILES_COMPARED = 100

export interface NewWork {
  /** oldest first */
  commits: string[]
  /** the last state that copy and project had in common; empty when they never had one */
  since: string
  /** No other commits lie between that state and the copy. */
  isStraight: boolean
}

const lines = (text: string) => text.split('\n').filter(Boolean)

async function commitsBeyond(copy: string, head: string, known: readonly string[]): Promise<NewWork> {
  const order = ['--topo-order', '--reverse', '--boundary', '--ignore-missing']
  const input = [head, ...known.map((commit) => `^${commit}`), ''].join('\n')
  const listed = lines(await runGit(copy, ['rev-list', ...order, '--stdin'], { input }))
  const commits = listed.filter((commit) => !commit.startsWith('-'))
  const [first = '', ...others] = listed.filter((commit) => commit.startsWith('-')).map((commit) => commit.slice(1))
  const isStraight = others.length === 0
  if (commits.length === 0) return { commits, since: head, isStraight: true }
  // The latest of them, unless something else was merged into the copy.
  const since = isStraight ? first : await gitLineOrEmpty(copy, ['merge-base', head, first, ...others])
  return { commits, since, isStraight }
}

/**
 * For each of the commits, whether one of the branches has its changes under another name: one by one, as after a rebase, or
 * squashed into one, as pull requests often are. Git compares them by their text.
 */
async function presentIn(
  copy: string,
  branches: readonly string[],
  { commits, since }: Pick<NewWork, 'commits' | 'since'>,
): Promise<boolean[]> {
  const moved = since ? branches.filter((branch) => branch !== since) : []
  const isAhead = moved.length > 0 && (await gitLine(copy, ['rev-list', '-n', '1', ...moved, `^${since}`, '--']))
  if (!isAhead) return commits.map(() => false)
  const { identity } = await authorIn(copy)
  // As old as the work: with the present time each look would leave other objects in the user's repository.
  const log = ['log', '--no-show-signature', '-n', '1', '--format=@%ct +0000', ...commits.slice(-1), '--']
  const date = await gitLine(copy, log)
  const env = { GIT_AUTHOR_DATE: date, GIT_COMMITTER_DATE: date }
  const make = async (tree: string, parents: readonly string[]) => {
    const links = parents.flatMap((parent) => ['-p', parent])
    return (await runGit(copy, [...identity, 'commit-tree', `${tree}^{tree}`, ...links, '-m', '-'], { env })).trim()
  }
  const squashed: string[] = []
  for (const commit of commits.slice(-MOST_COMPARED)) {
    const isAlone = (await commitAt(copy, commit)).parents.join() === since
    squashed.push(isAlone ? commit : await make(commit, [since]))
  }
  const all = commits.join() === squashed.join() ? commits[0]! : await make(since, [...commits.slice(-1), ...squashed])
  const marks = new Set<string>()
  for (const branch of branches) {
    const marked = ['--cherry-mark', '--right-only', '--no-merges', `${branch}...${all}`]
    for (const line of lines(await runGit(copy, ['rev-list', ...marked, '--']))) marks.add(line)
  }
  const upTo = commits.length - squashed.length + squashed.findLastIndex((commit) => marks.has(`=${commit}`))
  const isSquashed = squashed.some((commit) => marks.has(`=${commit}`))
  return commits.map((commit, at) => (isSquashed && at <= upTo) || marks.has(`=${commit}`))
}

/**
 * As long as it is the same, nobody has brought the copy's commits into the project or to a server. Branches of other panes
 * don't count: their agents commit all day.
 */
export async function placesOfWork({ repo, copy }: PaneCopy): Promise<string> {
  const list = ['for-each-ref', '--format=%(objectname) %(refname)', 'refs/heads', 'refs/remotes']
  const branches = lines(await runGit(repo, list)).filter((line) => !line.includes(` refs/heads/${OF_COPY}`))
  return sha256([await branchOf(repo), await headOf(repo), await lastCommitOf(copy), ...branches].join('\n'))
}

/** Whether the agent has only come upon this commit, as on the branch of a stranger's pull request, and not made it here. */
export async function isOnlyFound(copy: string, commit: string): Promise<boolean> {
  const places = (await reflogOf(copy, 'HEAD')).filter((place) => place.commit === commit)
  return places.length > 0 && places.every(({ said }) => said.startsWith('checkout: moving '))
}

/** Of the project, with the places of the branch that the copy's work was begun for. */
async function knownCommits(paneCopy: PaneCopy) {
  const { repo, base, cameFrom, lastRelease } = paneCopy
  const current = await headOf(repo)
  const places = await placesOf(repo, await begunFor(paneCopy))
  const known = [current, ...places, base, cameFrom, lastRelease?.commit].filter((commit) => !!commit) as string[]
  return { current, places, known }
}

/** Whether one of these heads of the copy has a commit that neither the project nor the other head ever had. */
export async function hasMore(paneCopy: PaneCopy, head: string, other: string): Promise<boolean> {
  const { known } = await knownCommits(paneCopy)
  const { commits } = await commitsBeyond(paneCopy.copy, head, [...known, other].filter(Boolean))
  const edits = await editsWithin(paneCopy)
  return commits.some((commit) => !edits.has(commit))
}

/** What servers have of a branch, as far as git knows. */
const serversOf = async (copy: string, branch: string) =>
  lines(await gitLineOrEmpty(copy, ['for-each-ref', '--format=%(objectname)', `refs/remotes/*/${branch}`]))

/**
 * What servers have, as far as git knows: all their branches, and the one that the copy's present branch follows. But not the
 * branches of copies, which an agent may have sent by itself: the user knows nothing of them.
 */
async function onServers(copy: string) {
  const current = await branchOf(copy)
  const isFollowing = !current.startsWith(OF_COPY) && (await followsOther(copy, current))
  const [all, followed] = await Promise.all([
    gitLineOrEmpty(copy, ['for-each-ref', '--format=%(objectname) %(refname)', 'refs/remotes']),
    isFollowing ? gitLineOrEmpty(copy, ['rev-parse', '--verify', '-q', '@{upstream}']) : '',
  ])
  const known = lines(all).filter((line) => !line.includes(`/${OF_COPY}`))
  return { all: known.map((line) => line.slice(0, line.indexOf(' '))), followed }
}

/**
 * What of the copy's last commit, or of another one of it, is new in the project, whose branch is the one that the work was begun for.
 * `serversCount`: what a server has, such as a pull request, isn't new either; `inTarget`: only what it has in that branch,
 * and the user gets with his next pull.
 */
export async function newWork(
  paneCopy: PaneCopy,
  given?: string,
  serversCount: boolean | 'inTarget' = false,
): Promise<NewWork> {
  const { copy } = paneCopy
  const head = given ?? (await lastCommitOf(copy))
  const { current, places, known } = await knownCommits(paneCopy)
  if (known.includes(head)) return { commits: [], since: head, isStraight: true }
  const inTarget = serversCount === 'inTarget' ? await serversOf(copy, await begunFor(paneCopy)) : []
  const servers = serversCount === true ? await onServers(copy) : { all: inTarget, followed: '' }
  const edits = await editsWithin(paneCopy)
  const workBeyond = async (commits: readonly string[]) => {
    const { commits: all, since, isStraight } = await commitsBeyond(copy, head, [...commits, ...servers.all])
    // Nobody has squashed the user's loose edits together with the agent's commits, which stand on them.
    const start = all[0] && edits.has(all[0]) ? all[0] : since
    const own = all.filter((commit) => !edits.has(commit))
    return { commits: own, since, start, isStraight: isStraight && own.length === all.length }
  }
  const found = await workBeyond(known)
  if (found.commits.length === 0) return found
  // Many begin each branch at the server's, and never bring the former one up to date again.
  const tips = new Set([places[0] ?? current, current, servers.followed].filter(Boolean))
  const present = await presentIn(copy, [...tips], { ...found, since: found.start })
  const firstNew = present.indexOf(false)
  const last = found.commits.at(firstNew < 0 ? -1 : firstNew - 1)
  return firstNew === 0 || !last ? found : workBeyond([...known, last])
}

/** The lines that are changed in these files, each with its sign; none where git knows no lines. Of very many only the first. */
async function changedLines(copy: string, range: CommitRange, paths: readonly string[]) {
  const { ok, diff, truncated = !ok } = await committedDiff(copy, range, paths)
  const lines = parseUnifiedDiff(diff).flatMap(({ hunks }) => hunks.flatMap((hunk) => hunk.lines))
  const changed = lines.filter(({ type, text }) => (type === 'add' || type === 'del') && text.trim())
  return { lines: new Set(changed.map(({ type, text }) => `${type} ${text}`)), truncated }
}

/** Which of these commits releases have brought onto the branch, by git's journal of it: the others are the user's own. */
async function releasedOf(repo: string, branch: string, commits: readonly string[]): Promise<Set<string>> {
  const places = await reflogOf(repo, `refs/heads/${branch}`)
  const released = new Set<string>()
  for (const [at, { commit, said }] of places.entries()) {
    const before = places[at + 1]?.commit
    if (!before || !said.startsWith(`merge ${commit}:`) || !commits.includes(commit)) continue
    const brought = await gitLineOrEmpty(repo, ['rev-list', `${before}..${commit}`, '--'])
    for (const commit of lines(brought)) released.add(commit)
  }
  return released
}

/**
 * Subjects of what releases have brought onto the branch up to the commit `since`, and its tip has no more, under another name
 * either.
 */
export async function takenOut(
  { repo, copy }: PaneCopy,
  { branch: name, tip: branch }: BranchTip,
  since: string,
): Promise<string[]> {
  const earlier = since ? await commitsBeyond(copy, since, [branch]) : { commits: [], since }
  if (earlier.commits.length === 0) return []
  const released = await releasedOf(repo, name, earlier.commits)
  if (released.size === 0) return []
  const parted = await gitLineOrEmpty(copy, ['merge-base', since, branch])
  // Git has only the end of the branch's history, as after `git fetch --depth 1`, or that was begun anew: nobody can tell.
  if (!parted) return []
  const present = await presentIn(copy, [branch], earlier)
  const made = await authorshipOf(copy, '--no-walk', ...earlier.commits)
  // One command of an agent may make several commits in a second: they are all amended only if the branch has as many.
  const surplus = new Map<string, number>()
  const count = (authorship: string, by: number) => surplus.set(authorship, (surplus.get(authorship) ?? 0) + by)
  for (const authorship of (await authorshipOf(copy, `${since}..${branch}`)).values()) count(authorship, 1)
  for (const authorship of made.values()) count(authorship, -1)
  const isAmended = (commit: string) => (surplus.get(made.get(commit) ?? '') ?? -1) >= 0
  const differing = new Set(await gitList(copy, ['diff', '--name-only', '--no-renames', '-z', since, branch, '--']))
  const gone: string[] = []
  for (const [at, commit] of earlier.commits.entries()) {
    // Squashed together with others, its changes are there all the same.
    const names =
      !released.has(commit) || present[at] || isAmended(commit)
        ? []
        : await gitList(copy, ['diff-tree', '-r', '--no-commit-id', '--name-only', '-z', commit])
    const paths = names.filter((name) => differing.has(name)).slice(0, MOST_FILES_COMPARED)
    if (paths.length === 0) continue
    // Squashed together with later changes, it is there as well. Single lines may be alike by chance.
    const { lines: own } = await changedLines(copy, { to: commit }, paths)
    const { lines: all, truncated } = await changedLines(copy, { from: parted, to: branch }, paths)
    const there = [...own].filter((line) => all.has(line))
    if (!truncated && (own.size === 0 || there.length < own.size / 2)) gone.push(commit)
  }
  if (gone.length === 0) return []
  const log = ['log', '--no-show-signature', '--no-walk=unsorted', '--no-merges', '--format=%h %s', ...gone, '--']
  return lines(await runGit(copy, log))
}

/** The branch that the copy's work was begun for. One of an older version doesn't name it: then git's journal tells. */
export async function begunFor({ repo, target, lastRelease, createdAt }: PaneCopy): Promise<string> {
  if (target) return target
  const since = Math.floor((lastRelease?.at ?? createdAt) / 1000)
  // Newest first: the last one that counts is the first change of the branch after that moment.
  const changes = (await reflogOf(repo, 'HEAD')).flatMap(({ at, said }) => {
    const [, before] = /^checkout: moving from (?![0-9a-f]{40,64} )(\S+) to /.exec(said) ?? []
    return before && at >= since ? [before] : []
  })
  return changes.at(-1) ?? branchOf(repo)
}
