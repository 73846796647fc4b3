import { existsSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import {
  type BranchTip,
  bringSubmoduleCommits,
  changedEntries,
  changedSubmodules,
  chosenBranch,
  clonesCommitted,
  commitAsAuthor,
  commitAt,
  commitUnasked,
  conflictsIn,
  differences,
  fillSubmodules,
  followsOther,
  gitFailure,
  gitLineOrEmpty,
  gitList,
  goneUpstream,
  hasOwnWork,
  headOf,
  howToRestoreLetters,
  inShell,
  isGitLocked,
  isLeftBehind,
  isMerging,
  isRefusedByHook,
  keepRules,
  keepTakenOut,
  keepToFiles,
  type LeftOut,
  leavesOutHooks,
  looseEntries,
  lostLetters,
  overlookedIn,
  partedMigrations,
  requireUnlockedBranch,
  runGit,
  runGitWithHooks,
  sayLeftOut,
  submoduleMerges,
  untilCommitted,
  wasRenamed,
  whenUnlocked,
  withGitTurn,
} from '#main/base/git'
import { excludeServiceFiles } from '#main/project/files'
import { carryOnto, isRebasing, MERGE, recover, replay, turnMerge } from './carry.ts'
import { hasBranch } from './creation.ts'
import {
  bringEdits,
  changesGiven,
  clearGiven,
  editsOf,
  givenFiles,
  hidePrivate,
  isBuiltBeside,
  isOn,
  liftEdits,
  MovedOnError,
  moveBeside,
  removeGiven,
  undoneIn,
  unfinishedIn,
  type Way,
} from './edits.ts'
import { begunFor, newWork, takenOut } from './new-work.ts'
import { returnToOwnBranch, unreleasedBeside } from './own-branch.ts'
import type { Found, PaneCopy } from './pane-copy.ts'
import { type Content, contentAt, replaceContent } from './working-tree.ts'

const LINK_MODE = '120000'
const MOST_NAMED = 20
const BEING_EDITED = 'В основной папке прямо сейчас правят те же файлы (окно без своей копии или человек).'
const GIT_AT_WORK =
  'Основную папку занял другой git (например, открыт текст коммита), или после сбоя в ней остался файл index.lock.'

export interface ReleaseOrder {
  note: string
  /** the branch that the user wants the work on, whatever it was begun for */
  branch?: string
  /** Writes down what the copy's record says. */
  save(): Promise<void>
  /** False once the pane is closed: its user was told that the work stays in the copy. */
  isWanted(): boolean
}

export interface Released extends Omit<Found, 'asLeft' | 'given' | 'hooked'> {
  kind: 'released'
  commit: string
  /** the main folder's branch */
  target: string
  /** what that branch follows on a server, if any */
  upstream: string
  /** the same where the server has it no more */
  goneUpstream: string
  /** subjects of earlier commits that are not there yet: who deploys takes them along */
  unsent: string[]
  /** false when the main folder had everything already */
  fresh: boolean
  /** The project has hooks, and they did not run. */
  withoutHooks: boolean
  /** what stays in the copy, since nobody would have committed it unasked */
  left: LeftOut[]
  /** the user's own loose edits on which the agent has built: they are in its commits now */
  taken: string[]
  /** databases with records of the user's, which stay as he has them */
  databases: string[]
  /** the branch on which the agent had made the work, when that was not the copy's own */
  otherBranch: string
  /** Nothing was new, but this branch of the agent's has work that the project lacks. */
  unreleasedBranch: string
  /** what else is loose in the main folder, so that a build takes it along */
  edits: string[]
  submodules: Submodules
}

interface Submodules {
  /** Those of the main folder that stand at an earlier commit of the project's than it names now. */
  behind: string[]
  /** Others that are not at the commit which the project names, since the user is at work in them. */
  own: string[]
  /** The commands by which he takes over in those what the project has. */
  merges: string[]
  /** Those of the copy with edits or new files that are in no commit. */
  loose: string[]
}

export interface Blocked {
  kind: 'blocked'
  reason: string
  files: string[]
  /** those of the files whose edits the user has told git to hide */
  overlooked?: string[]
}

/** The main folder has another branch than the one that the work is for. */
export interface OtherBranch {
  kind: 'other-branch'
  wanted: string
  current: string
  /** The agent has named it with this release. */
  isNamed: boolean
  isThere: boolean
}

export type ReleaseOutcome = Released | Blocked | OtherBranch | { kind: 'conflict'; files: string[] }

const blocked = (reason: string, files: string[] = []): Blocked => ({ kind: 'blocked', reason, files })

/** Those of the copy's links that are in the commit as links: released, they would replace the folders themselves. */
async function linksIn(commit: string, { copy, links }: PaneCopy): Promise<string[]> {
  if (links.length === 0) return []
  const paths = links.map((link) => relative(copy, link).replaceAll(sep, '/'))
  const records = await gitList(copy, ['ls-tree', '-z', commit, '--', ...paths])
  return records
    .filter((record) => record.startsWith(LINK_MODE))
    .map((record) => record.slice(record.indexOf('\t') + 1))
}

function refusalOf(said: string): Blocked {
  const files = said
    .split(/\r?\n/)
    .filter((line) => /^\s+(?!Please|Aborting|hint:)\S/i.test(line))
    .map((line) => line.trim())
  const reason = /overwritten|untracked/i.test(said)
    ? BEING_EDITED
    : `Основная папка не приняла работу: ${said.slice(0, 300)}`
  return blocked(reason, files)
}

async function fastForward(paneCopy: PaneCopy, start: BranchTip, commit: string): Promise<Way> {
  const { repo, copy } = paneCopy
  await requireUnlockedBranch(repo)
  // Left to itself git writes over ignored files without a word.
  const merge = [...MERGE, '--ff-only', '--no-squash', '--no-overwrite-ignore', commit]
  // Around both: a file that the user has changed is taken away before git moves.
  return keepTakenOut(repo, { commit, origin: copy }, () =>
    moveBeside(paneCopy, start, commit, () => runGitWithHooks(repo, merge)),
  )
}

/** Moves the submodules of the main folder too, which git leaves where they were. */
async function moveSubmodules({ repo, copy }: PaneCopy): Promise<Submodules> {
  const found: Submodules = { behind: [], own: [], merges: [], loose: [] }
  if (!existsSync(join(repo, '.gitmodules'))) return found
  let before = 'HEAD'
  const move = async () => {
    // Where the branch stood before it moved, also when the application was killed since. After a reset of the user's own
    // that is no earlier place of it.
    before = (await gitLineOrEmpty(repo, ['merge-base', 'ORIG_HEAD', 'HEAD'])) || 'HEAD'
    await fillSubmodules({ from: copy, to: repo, before })
  }
  await withGitTurn(repo, move).catch((error) => console.warn(`[parallel] подмодули ${repo} не обновлены:`, error))
  for (const path of await changedSubmodules(repo, '--ignore-submodules=dirty')) {
    found[(await hasOwnWork(repo, path)) ? 'own' : 'behind'].push(path)
  }
  found.merges = await submoduleMerges(repo, found.own, 'HEAD', before)
  // Left to itself git names none in which there are only new files.
  for (const path of await changedSubmodules(copy, '--ignore-submodules=none')) {
    const isBehind = await isLeftBehind(copy, path)
    if (!isBehind || (await looseEntries(join(copy, path))).length > 0) found.loose.push(path)
  }
  return found
}

/**
 * Subjects of the commits up to `tip` that the other one lacks, under another name too. Without merges, whose subjects say
 * nothing.
 */
async function lackingIn(other: string, tip: string, dir: string): Promise<string[]> {
  const which = ['--no-merges', '--right-only', '--cherry-pick', `${other}...${tip}`]
  const log = ['log', '--no-show-signature', '--format=%s', ...which, '--']
  return (await gitLineOrEmpty(dir, log)).split('\n').filter(Boolean)
}

/** Takes away what the user builds in the main folder himself: no commit needs it, and it would be in git's way. */
async function setBuildsAside(paneCopy: PaneCopy) {
  const { copy } = paneCopy
  const builds: { path: string; own?: Content }[] = []
  for (const file of await givenFiles(paneCopy)) {
    if (!(await isBuiltBeside(paneCopy, file.path))) continue
    const own = await contentAt(join(copy, file.path))
    // On Windows a viewer may hold it: then it goes along like other files.
    await removeGiven(paneCopy, [file]).then(
      () => builds.push({ path: file.path, own }),
      () => {},
    )
  }
  return {
    left: builds.map(({ path }): LeftOut => ({ path, reason: 'собери заново в основной папке' })),
    async putBack() {
      for (const { path, own } of builds) await replaceContent(copy, path, await contentAt(join(copy, path)), own)
    },
  }
}

/**
 * Commits the copy's work, joins what is new of it with the main folder's branch, and moves the main folder forward to
 * the result: so a conflict only ever arises in the copy. Each step can be repeated after a crash. Rejects for what none
 * of the outcomes describes.
 */
export async function releaseCopy(paneCopy: PaneCopy, order: ReleaseOrder): Promise<ReleaseOutcome> {
  const { copy } = paneCopy
  await recover(paneCopy)
  const unresolved = await conflictsIn(copy)
  if (unresolved.length > 0) return { kind: 'conflict', files: unresolved }
  if (await isRebasing(copy)) {
    throw new Error('В копии не закончен git rebase: заверши его (--continue) или отмени (--abort).')
  }
  await keepToFiles(copy, paneCopy.branch)
  await takeBackUnchecked(copy)
  const otherBranch = await returnToOwnBranch(paneCopy)
  paneCopy.found ??= { given: [], differs: false, undone: [], incoming: [], takenOut: [] }
  const { found } = paneCopy
  const builds = await setBuildsAside(paneCopy)
  const bring = async () => {
    const warn = (error: unknown) => console.warn('[parallel] правки основной папки не дошли:', error)
    // Without it nothing has been done to the copy.
    if (found.asLeft) await bringEdits(paneCopy).catch(warn)
    await builds.putBack()
    if (found.asLeft) found.differs = !(await isAsLeft(copy, found.asLeft, found))
  }
  const outcome = await carryOver(paneCopy, order, found)
    // The agent's next commit would stand on one that no hook has seen.
    .finally(() => takeBackUnchecked(copy))
    .catch(async (error) => {
      await bring()
      throw error
    })
  // The files of a conflict are the agent's until it has resolved them.
  if (outcome.kind === 'conflict') found.differs = true
  else await bring()
  if (outcome.kind !== 'released') return outcome
  return {
    ...outcome,
    ...found,
    left: [...outcome.left, ...builds.left],
    otherBranch,
    unreleasedBranch: outcome.fresh ? '' : await unreleasedBeside(paneCopy),
    edits: [...(await changesGiven(paneCopy)).keys()],
    submodules: await moveSubmodules(paneCopy),
  }
}

/** Whether the copy has again what the agent had there, but for what the project's hooks have made of his own work. */
async function isAsLeft(copy: string, asLeft: string, { given, hooked }: Found): Promise<boolean> {
  const known = new Set(given)
  try {
    const byHooks = hooked && (await differences(copy, ...hooked))
    const changed = [...(await differences(copy, asLeft, await headOf(copy)))].flatMap(([path, [, now]]) =>
      known.has(path) || byHooks?.get(path)?.[1] === now ? [] : [path],
    )
    if (changed.length === 0) return true
    // A hook that has refused his work leaves it as loose as it was.
    const loose = new Set((await changedEntries(copy)).map(({ path }) => path))
    return changed.every((path) => loose.has(path))
  } catch {
    return false // no branch has these commits, and git clears such away
  }
}

const UNCHECKED = 'YeltoCode: работа до проверки хуками'
/** `--no-verify` would leave out only the hooks that may refuse a commit. */
const WITHOUT_HOOKS = ['-c', 'core.hooksPath=/dev/null', 'commit', '--no-gpg-sign']

/** The last commit, if that is only one on the way. */
async function uncheckedIn(copy: string) {
  const last = await commitAt(copy).catch(() => undefined) // there may be none
  return last?.subject === UNCHECKED ? last : undefined
}

/** The tree of the last commit, if that was only one on the way: what it has is staged now. */
async function takeBackUnchecked(copy: string): Promise<string> {
  const last = await uncheckedIn(copy)
  if (!last) return ''
  await runGit(copy, ['reset', '--quiet', '--soft', 'HEAD^'])
  return last.tree
}

/** Told only that a file is in the way, an agent would commit it with the key that has kept it out. */
const tellLeftOut =
  (left: readonly LeftOut[]) =>
  (error: unknown): never => {
    const said = gitFailure(error)
    const inTheWay = left.filter(({ path }) => said.includes(`'${path}`) || said.includes(`\t${path}`))
    if (inTheWay.length === 0) throw error
    throw new Error(
      `Не закоммичено и мешает выпуску: ${sayLeftOut(inTheWay)}. ` +
        'Секрет вынеси из файла (например, в .env), а если это не секрет, закоммить сам.',
    )
  }

/** Tags stay on the commits that a lift has replaced. Whoever sends one publishes the user's loose edits. */
async function tagsLeft(copy: string, lifted: ReadonlyMap<string, string>): Promise<string[]> {
  const replaced = new Set([...lifted].flatMap(([before, now]) => (before === now ? [] : [before])))
  if (replaced.size === 0) return []
  const format = '--format=%(refname:strip=2) %(objectname) %(*objectname)'
  const tags = (await gitLineOrEmpty(copy, ['for-each-ref', format, 'refs/tags'])).split('\n')
  return tags.flatMap((tag) => {
    const [name = '', ...commits] = tag.split(' ')
    return commits.some((commit) => replaced.has(commit)) ? [name] : []
  })
}

/** In its copy the agent finds nothing wrong: what the hook has missed is there again. */
const withoutEdits = (reason: string, edits: readonly string[]) =>
  `${reason}\nХуки проверяли твою работу без незакоммиченных правок пользователя (${edits.slice(0, MOST_NAMED).join(', ')}). ` +
  'Если она на них опирается, закоммить её в копии сам и повтори start.'

const withoutCommits = (reason: string, branch: string) =>
  `${reason}\nХуки проверяли твою работу без новых коммитов ветки ${branch}. ` +
  `Если дело в них, закоммить её в копии с --no-verify, влей эту ветку (git merge ${inShell(branch)}), проверь результат и повтори start.`

/** The user has committed some of his edits since. The agent's work may stand on them, and the copy has lost them with the others. */
async function hasCommittedEdits(paneCopy: PaneCopy): Promise<boolean> {
  const { repo, copy } = paneCopy
  const given = await changesGiven(paneCopy)
  if (given.size === 0) return false
  const list = ['diff', '--name-only', '--no-renames', '-z', `HEAD...${await headOf(repo)}`, '--']
  const committed = await gitList(copy, list).catch((): string[] => []) // the branch was begun anew
  return committed.some((path) => given.has(path))
}

/** Those of the user's edits that the copy's last commit lacks. */
async function editsMissing(paneCopy: PaneCopy): Promise<string[]> {
  const { copy } = paneCopy
  const missing = await differences(copy, await editsOf(paneCopy), await headOf(copy))
  return [...(await changesGiven(paneCopy)).keys()].filter((path) => missing.has(path))
}

/**
 * Commits with the project's hooks what was committed without them. `ahead`: the project's branch, where that has commits which the
 * work may need.
 */
async function checkWork(paneCopy: PaneCopy, message: string, found: Found, ahead = ''): Promise<void> {
  const { copy } = paneCopy
  const unchecked = await takeBackUnchecked(copy)
  if (!unchecked) return
  await commitAsAuthor(copy, ['commit', '--quiet', '-m', message]).catch(async (error) => {
    if (!isRefusedByHook(error)) throw error
    if (ahead) throw new Error(withoutCommits(gitFailure(error), ahead))
    const edits = await editsMissing(paneCopy)
    throw edits.length > 0 ? new Error(withoutEdits(gitFailure(error), edits)) : error
  })
  found.hooked = [unchecked, (await commitAt(copy)).tree]
}

/** Commits the copy's work. The project's hooks don't see what the user is just writing, which they might refuse. */
async function commitWork(paneCopy: PaneCopy, message: string, save: () => Promise<void>, found: Found) {
  const { repo, copy } = paneCopy
  const inSteps = !(await isMerging(copy)) && (await editsOf(paneCopy)) !== ''
  const { left } = inSteps
    ? await commitUnasked(copy, UNCHECKED, repo, WITHOUT_HOOKS)
    : await commitUnasked(copy, message, repo)
  if (!found.asLeft) {
    found.given = (await givenFiles(paneCopy)).map(({ path }) => path)
    found.asLeft = await headOf(copy)
    await save()
  }
  found.undone = [...new Set([...found.undone, ...(await undoneIn(paneCopy))])]
  const lifted = await liftEdits(paneCopy).catch(tellLeftOut(left))
  found.tags = [...new Set([...(found.tags ?? []), ...(await tagsLeft(copy, lifted))])]
  return left
}

type Carried = Omit<Released, keyof Found | 'otherBranch' | 'unreleasedBranch' | 'edits' | 'submodules'>

async function carryOver(
  paneCopy: PaneCopy,
  order: ReleaseOrder,
  found: Found,
): Promise<Exclude<ReleaseOutcome, Released> | Carried> {
  const { repo, copy } = paneCopy
  await excludeServiceFiles(repo)
  const withoutHooks = await leavesOutHooks(copy)
  const message = order.note.trim() || 'Работа окна'
  const all = await commitWork(paneCopy, message, order.save, found)
  const checksLater = (await uncheckedIn(copy)) !== undefined && (await hasCommittedEdits(paneCopy))
  if (!checksLater) await checkWork(paneCopy, message, found)
  await hidePrivate(repo, all)
  // Of what git ignores now, the answer tells with the copy's other contents.
  const left = all.filter(({ isPrivate }) => !isPrivate)

  const unfinished = await unfinishedIn(repo)
  if (unfinished) return blocked(unfinished)
  const start = await chosenBranch(repo)
  const { branch: target, tip } = start
  if (!target) return blocked('В основной папке не выбрана ветка (detached HEAD).')
  if (!tip) return blocked(`В основной папке выбрана ветка ${target}, в которой ещё нет коммитов.`)
  const work = await newWork(paneCopy)
  const begun = await begunFor(paneCopy)
  const wanted = order.branch || begun
  if (wanted !== target && (order.branch || work.commits.length > 0)) {
    const isThere = await hasBranch(repo, wanted)
    const isNamed = wanted === order.branch
    // Renamed, or merged into this one and deleted.
    const isIn = async () => work.since !== '' && (await isOn(repo, target, work.since))
    const hasBecome = !isNamed && !isThere && ((await wasRenamed(repo, wanted, target)) || (await isIn()))
    if (!hasBecome) return { kind: 'other-branch', wanted, current: target, isNamed, isThere }
  }
  const lost = work.since && work.commits.length > 0 ? await lostLetters(copy, work.since, 'HEAD') : []
  if (lost.length > 0) {
    const files = lost.slice(0, MOST_NAMED).join(', ')
    throw new Error(`вместо русских букв теперь «�». ${howToRestoreLetters(work.since)} Файлы: ${files}`)
  }

  const hasMoved = work.since !== tip
  const incoming = hasMoved ? (await lackingIn('HEAD', tip, copy)).slice(0, MOST_NAMED) : []
  const migrations = incoming.length > 0 ? await partedMigrations(copy, 'HEAD', tip) : []
  const isSameBranch = begun === target
  const gone = hasMoved && isSameBranch ? await takenOut(paneCopy, start, work.since) : []
  const stood = await headOf(copy)
  const dropReplacedRules = await keepRules(copy, work.since || tip, start)
  if (!isSameBranch) {
    // First: should this release come to nothing, the next one must not take this branch's own commits to another.
    Object.assign(paneCopy, { target, cameFrom: work.since })
    await order.save()
  }
  if (hasMoved) {
    await clearGiven(paneCopy, work.since || 'HEAD', tip)
    await bringSubmoduleCommits({ from: repo, to: copy, after: tip })
  }
  const fits = checksLater && (await replay(paneCopy, tip, work.since, order.save))
  if (checksLater && !fits) await checkWork(paneCopy, message, found, target)
  const own = checksLater ? await newWork(paneCopy) : work
  const files = await carryOnto(paneCopy, tip, own, order).catch(tellLeftOut(all))
  await dropReplacedRules()
  found.incoming.push(...incoming)
  found.migrations = [...new Set([...(found.migrations ?? []), ...migrations])]
  found.takenOut.push(...gone)
  // Else the agent's next commit would take back what others have done to them.
  await fillSubmodules({ from: repo, to: copy, before: stood, after: '' }).catch((error) =>
    console.warn(`[parallel] подмодули копии ${copy} не обновлены:`, error),
  )
  if (files.length > 0) return { kind: 'conflict', files }
  await checkWork(paneCopy, message, found)

  const commit = await turnMerge(paneCopy, tip)
  if (paneCopy.lostFrom) {
    // The agent may have brought it back since.
    found.takenOut.push(...(await takenOut(paneCopy, { branch: target, tip: commit }, paneCopy.lostFrom)))
    delete paneCopy.lostFrom
  }
  const fresh = commit !== tip
  let taken: string[] = []
  let databases: string[] = []
  if (fresh) {
    const links = await linksIn(commit, paneCopy)
    if (links.length > 0) {
      throw new Error(
        `В коммит попала ссылка на папку основного проекта: ${links.join(', ')}. Выпуск заменил бы ею саму папку. ` +
          'Убери ссылку из git (git rm --cached) и закоммить.',
      )
    }
    const clones = (await clonesCommitted(copy, tip, commit)).filter((path) => !existsSync(join(repo, path, '.git')))
    if (clones.length > 0) {
      throw new Error(
        `В коммит попал отдельный репозиторий, но без своих файлов: ${clones.join(', ')}. В основной папке на его месте была бы пустая папка. ` +
          'Убери его из git (git rm --cached), добавь через git submodule add и закоммить. Если нужны только файлы, вместо этого убери из него .git и закоммить их.',
      )
    }
    // The wait for its turn may be long.
    const step = async () => (order.isWanted() ? fastForward(paneCopy, start, commit) : undefined)
    try {
      await untilCommitted(repo)
      const way = await whenUnlocked(() => withGitTurn(repo, step))
      if (!way) return blocked('Окно закрыто, его работа осталась в копии.')
      if (way.inTheWay.length > 0) return blocked(BEING_EDITED, way.inTheWay)
      ;({ taken, databases = [] } = way)
      if (way.removed) found.removed = way.removed
    } catch (error) {
      // What is new there would look taken back.
      if (error instanceof MovedOnError) return carryOver(paneCopy, order, found)
      // Told of the lock, an agent might remove it under the user's git.
      if (isGitLocked(error)) return blocked(GIT_AT_WORK)
      const refusal = refusalOf(gitFailure(error))
      const overlooked = new Set(await overlookedIn(repo))
      return { ...refusal, overlooked: refusal.files.filter((file) => overlooked.has(file)) }
    }
  }
  Object.assign(paneCopy, { target, base: commit })
  const isFollowing = await followsOther(repo, target)
  const upstream = isFollowing ? await gitLineOrEmpty(repo, ['rev-parse', '--abbrev-ref', `${target}@{upstream}`]) : ''
  return {
    kind: 'released',
    commit,
    target,
    upstream,
    goneUpstream: isFollowing && !upstream ? await goneUpstream(repo, target) : '',
    unsent: upstream ? await lackingIn(upstream, tip, repo) : [],
    fresh,
    withoutHooks,
    left,
    taken,
    databases,
  }
}
