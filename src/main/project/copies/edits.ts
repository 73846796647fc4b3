// What is loose in the main folder goes into a copy as one commit that only the copy's branch has: the user's branch gets
// nothing that he hasn't committed himself. A release lifts that commit out of the copy's history before it carries the
// work over, and brings the edits anew afterwards.

import { randomUUID } from 'node:crypto'
import { copyFile, mkdir, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import {
  authorIn,
  authorshipOf,
  type BranchTip,
  BUILT,
  behindLinks,
  type Committable,
  changedEntries,
  chosenBranch,
  commitAt,
  committable,
  conflictsIn,
  type Differences,
  databaseOf,
  differences,
  differing,
  discardDirOf,
  gitLine,
  gitLineOrEmpty,
  gitList,
  headOf,
  isBehindLink,
  isMade,
  isSameIn,
  type LeftOut,
  MOST_NEW_FILES,
  moveTo,
  operationIn,
  ownSubmodules,
  recordedAt,
  referenceAt,
  refForCopy,
  reflogOf,
  remade,
  runGit,
  runGitOnPaths,
  SAFE_WRITE,
  tipOf,
  untouchedIn,
  type Version,
  whenUnlocked,
  wholly,
  worktreesWithin,
} from '#main/base/git'
import { plural } from '#shared/base'
import { copyFileAtomic, PRIVATE_FOLDER } from '#shared/platform'
import { changedTree, indexEntry, LARGE_BYTES, treeWithFiles, UPDATE_INDEX } from './changed-tree.ts'
import { excludeGenerated, excludeLocalFiles, showSources } from './excludes.ts'
import { contentOf, filteredAmong, withUnknown } from './filters.ts'
import { ownRecordsAmong } from './own-records.ts'
import { type Found, isInCopy, type PaneCopy } from './pane-copy.ts'
import { idOf, joined, joinedLists } from './text-merge.ts'
import { type Content, contentAt, entryAt, isBuiltIn, kindOfGenerated, replaceContent } from './working-tree.ts'

type Place = Pick<PaneCopy, 'repo' | 'copy' | 'branch' | 'base'>

const MESSAGE = 'YeltoCode: снимок основной папки (правки, сделанные прямо в ней)'
const MERGE_UNFINISHED = 'В основной папке проекта не закончено слияние (конфликт). Его нужно разобрать вручную.'
const REBASE_UNFINISHED =
  'В основной папке проекта не закончен git rebase. Его нужно продолжить (git rebase --continue) или отменить (git rebase --abort).'
/** Somebody who writes in a file saves it more often, and his editor would have only half of the truth. */
const RESTS_MS = 2 * 60_000
/** A model of the user's that git-lfs keeps: each copy would have it once more, at each change. */
const MOST_EDIT_BYTES = 512 * 1024 * 1024

const treeOf = async (dir: string, commit?: string) => (await commitAt(dir, commit)).tree

/** What stands behind a link is another file: that link goes where a folder comes in its place. */
const entryIn = async (dir: string, path: string) =>
  (await isBehindLink(dir, path)) ? undefined : entryAt(join(dir, path))

type Kind = Parameters<typeof refForCopy>[1]

/** Keeps the commit, also when the copy and its record are lost. */
const refOf = ({ branch }: Place, kind: Kind) => refForCopy(branch, kind)

const keptOf = (place: Place, kind: Kind): Promise<string> => referenceAt(place.repo, refOf(place, kind))

async function forget(place: Place, kind: Kind): Promise<void> {
  const isKnown = (await recordedAt(place.repo, refOf(place, kind))) !== ''
  if (isKnown) await gitLineOrEmpty(place.repo, ['update-ref', '-d', refOf(place, kind)])
}

/** The commit with the main folder's edits that the copy was last given; empty when nothing was loose. */
export const editsOf = (place: Place): Promise<string> => keptOf(place, 'edits')

export async function forgetEdits(place: Place): Promise<void> {
  await forget(place, 'edits')
  await forget(place, 'built-on')
}

/** What the user is in the middle of with git: nobody could work with his files as they are. Empty when there is nothing. */
export async function unfinishedIn(repo: string): Promise<string> {
  const operation = await operationIn(repo)
  if (operation === 'rebase') return REBASE_UNFINISHED
  return operation || (await conflictsIn(repo)).length > 0 ? MERGE_UNFINISHED : ''
}

/** Hides secrets from git, which would offer them to everybody who says "add all". */
export function hidePrivate(repo: string, left: readonly LeftOut[]): Promise<void> {
  const hidden = left.filter(({ isPrivate }) => isPrivate)
  const isProgram = ({ path, reason }: LeftOut) => reason === BUILT && !path.endsWith('/')
  const others = hidden.filter((entry) => !isProgram(entry)).map(({ path }) => path.replace(/\/$/, ''))
  return excludeLocalFiles(
    repo,
    others,
    hidden.filter(isProgram).map(({ path }) => path),
  )
}

/** For whoever makes a copy of the project. Answers what else is loose there. */
export async function hidePrivateIn(repo: string): Promise<Committable> {
  await excludeGenerated(repo)
  const edits = await committable(repo)
  await hidePrivate(repo, edits.left)
  return edits
}

/** What is loose in the main folder, for a copy. Throws while nobody could work with it. */
async function looseEdits(repo: string): Promise<Committable> {
  const unfinished = await unfinishedIn(repo)
  if (unfinished) throw new Error(unfinished)
  await showSources(repo)
  const edits = await hidePrivateIn(repo)
  const paths: string[] = []
  // Git adds none of them. The copy keeps the folder: for the link, what its agent has there besides would go too.
  const linked = await behindLinks(repo, edits.paths)
  for (const path of edits.paths) {
    if (linked.has(path)) continue
    const entry = await entryAt(join(repo, path))
    // A release moves a submodule's entry and not its checkout: taken from there, it would take the release back.
    if (entry?.isDirectory()) continue
    const replacesFolder = entry?.isSymbolicLink() && [...linked].some((file) => file.startsWith(`${path}/`))
    if (replacesFolder) edits.left.push({ path, reason: 'ссылка на месте папки' })
    else if (entry && entry.size > MOST_EDIT_BYTES) edits.left.push({ path, reason: 'больше 512 МБ' })
    else paths.push(path)
  }
  return { ...edits, paths }
}

/** For a new copy. Throws where one without them would be of no use. */
export async function firstEdits(repo: string): Promise<Committable> {
  const edits = await looseEdits(repo)
  if (edits.newFiles > MOST_NEW_FILES) {
    throw new Error(
      `В основной папке ${edits.newFiles} ${plural(edits.newFiles, 'новый файл', 'новых файла', 'новых файлов')} вне git — похоже на сборку или выгрузку без .gitignore. ` +
        'Добавьте такие папки в .gitignore.',
    )
  }
  const inSubmodules = (await ownSubmodules(repo)).map((path) => ({ path, reason: 'изменения внутри подмодуля' }))
  return { ...edits, left: [...edits.left, ...inSubmodules] }
}

/** Gives the copy what is loose in the main folder, on top of its own commits. What the copy has changed itself stays. */
export async function bringEdits(place: Place, edits?: Committable): Promise<void> {
  const { repo, copy } = place
  const { paths, added } = edits ?? (await looseEdits(repo))
  await liftEdits(place)
  const built = await builtOn(place)
  if (paths.length === 0 && built.size === 0) return void (await forget(place, 'edits'))
  const own = new Set(await gitList(copy, ['diff', '--name-only', '--no-renames', '-z', await headOf(repo), '--']))
  const ownDatabases = new Set([...own].map(databaseOf))
  await noteBuiltOn(place, new Map([...built].filter(([path]) => own.has(path))))
  /** Lies in a folder that the user has put in the place of a file which the agent has changed: that file would go. */
  const replacesOwn = async (path: string) => {
    for (let at = dirname(path); at !== '.'; at = dirname(at)) {
      if (own.has(at) && (await entryAt(join(copy, at)))?.isDirectory() === false) return true
    }
    return false
  }
  const brought: string[] = []
  const present: string[] = []
  for (const path of paths) {
    if (ownDatabases.has(databaseOf(path)) || (await replacesOwn(path))) continue
    if (added.has(path) && (await entryIn(copy, path))) {
      if (!(await isSameIn(repo, copy, path))) continue
      present.push(path)
    }
    brought.push(path)
  }
  const head = await headOf(copy)
  const tree = brought.length > 0 && (await treeWithFiles(repo, head, brought))
  if (!tree || tree === (await treeOf(copy, head))) {
    return void (await forget(place, 'edits'))
  }
  // Git would write over no file that it doesn't know. One that the user has only just taken out of git it knows here.
  const coming = await differences(copy, head, tree)
  const inTheWay = present.filter((path) => coming.get(path)?.[0] === '')
  // First, so that no release ever takes these files for the agent's.
  const snapshot = await writeEdits(place, tree, [head])
  for (const path of inTheWay) await rm(join(copy, path))
  await moveTo(copy, snapshot).catch(async (error: unknown) => {
    for (const path of inTheWay) await copyFileAtomic(join(repo, path), join(copy, path))
    await forget(place, 'edits')
    throw error
  })
}

/** What a copy without work of its own is to have. */
interface Wanted {
  tree: string
  /** files in it that are new in the main folder, and in no commit there */
  added: ReadonlySet<string>
}

/** The main folder, whose last commit is `tip`, with all that is loose there; nothing when such a copy has it already. */
export async function newFor(place: Place, tip: string): Promise<Wanted | undefined> {
  const { repo, copy } = place
  const { paths, added } = await looseEdits(repo)
  const tree = paths.length > 0 ? await treeWithFiles(repo, tip, paths) : await treeOf(repo, tip)
  const isCommitted = tree === (await treeOf(copy)) && [await headOf(copy), (await parentsOf(copy))[0]].includes(tip)
  // He may have taken back since what was written into the copy's files.
  return isCommitted && (await writtenInto(place)).size === 0 ? undefined : { tree, added }
}

/** What its agent has by the name of one of the user's new files stays as it is. */
async function besideOwn(
  { repo, copy }: Place,
  stood: string,
  { tree, added }: Wanted,
  loose: readonly Given[],
): Promise<string> {
  const given = new Set(loose.map(({ path }) => path))
  const kept: string[] = []
  for (const [path, [before]] of await differences(copy, stood, tree)) {
    const isOwn = !before && added.has(path) && !given.has(path) && (await entryIn(copy, path))
    if (isOwn && !(await isSameIn(repo, copy, path))) kept.push(indexEntry(stood, path, ''))
  }
  return kept.length > 0 ? changedTree(copy, tree, kept.join(''), '--index-info') : tree
}

/** The tree of `stood` with the large files of the other one, where some differ. Those that go make room for those that come. */
async function largeFirst({ repo, copy }: Place, stood: string, tree: string): Promise<string | undefined> {
  const changed = [...(await differences(copy, stood, tree))]
  const sizeOf = async ([path, [, after]]: (typeof changed)[number]) => {
    const entry = await entryAt(join(after ? repo : copy, path))
    return entry?.isFile() ? entry.size : 0
  }
  const sizes = await Promise.all(changed.map(sizeOf))
  const large = new Set(changed.flatMap(([path], at) => (sizes[at]! > LARGE_BYTES ? [path.toLowerCase()] : [])))
  if (large.size === 0) return undefined
  // By the attributes git knows what of them git-lfs has. A name that only changes its case goes in the same step: where the disk
  // sees no difference, a later one would remove the new file.
  const first = changed.filter(([path]) => large.has(path.toLowerCase()) || basename(path) === '.gitattributes')
  const input = first.map(([path, [, after]]) => indexEntry(stood, path, after)).join('')
  return changedTree(copy, stood, input, '--index-info')
}

/**
 * Makes such a copy, which stands at `stood`, like the main folder. Its agent may save a file meanwhile, and git looks only once
 * whether that is in the way, before it writes all of them: so it writes only what differs, and what takes long in a step before.
 * Answers the commit to which that has come.
 */
export async function takeUp(place: Place, tip: string, stood: string, wanted: Wanted): Promise<string> {
  const { repo, copy } = place
  // By the former note: what was written into the copy since may be older than the user's file is now.
  const loose = await givenFiles(place)
  const tree = await besideOwn(place, stood, wanted, loose)
  const former = await editsOf(place)
  const [start = stood] = former ? await parentsOf(copy, former) : []
  const large = await largeFirst(place, stood, tree)
  const steps = [
    ...(large ? [await commitEdits(repo, large, [start])] : []),
    tree === (await treeOf(repo, tip)) ? tip : await commitEdits(repo, tree, [tip]),
  ]
  // Wherever this is cut off, no release takes these files for the agent's.
  const note = await writeEdits(place, tree, [start, ...steps, ...(await editsWithin(place))])
  let [stands, given] = [stood, former]
  const bringBack = await clearGiven(place, stood, tree, loose)
  try {
    for (const step of steps) {
      // On a busy machine the agent may have committed something by now, which would go from its branch.
      if ((await headOf(copy)) !== stands) return stands
      await moveTo(copy, step)
      stands = given = step
    }
    await forget(place, 'built-on')
    return stands
  } finally {
    // Else it has grown: the user has changed a skill, say, which was written into the copy at once.
    if ((await editsOf(place)) === note) {
      if (given && given !== tip) await noteEdits(place, given)
      else await forget(place, 'edits')
    }
    await bringBack()
  }
}

async function commitEdits(repo: string, tree: string, parents: readonly string[]): Promise<string> {
  const { identity } = await authorIn(repo)
  const onto = parents.flatMap((parent) => ['-p', parent])
  // An amended commit keeps this time. What was released right before, and what the agent commits next, have another one.
  const env = { GIT_AUTHOR_DATE: String(Math.floor(Date.now() / 1000) - 60) }
  return (await runGit(repo, [...identity, 'commit-tree', tree, ...onto, '-m', MESSAGE], { env })).trim()
}

const noteEdits = (place: Place, commit: string) => runGit(place.repo, ['update-ref', refOf(place, 'edits'), commit])

async function writeEdits(place: Place, tree: string, parents: readonly string[]): Promise<string> {
  const commit = await commitEdits(place.repo, tree, parents)
  await noteEdits(place, commit)
  return commit
}

/** What a commit has changed; nothing without one. By its tree, which was compared before the commit was made. */
async function changesOf(repo: string, commit: string): Promise<Differences> {
  if (!commit) return new Map()
  const { parents, tree } = await commitAt(repo, commit)
  return differences(repo, parents[0] ?? '', tree)
}

/** What the user's files were before those edits, and with them. */
const builtOn = async (place: Place): Promise<Differences> => changesOf(place.repo, await keptOf(place, 'built-on'))

/** The main folder's edits that the copy was last given. */
export const changesGiven = async (place: Place): Promise<Differences> => changesOf(place.repo, await editsOf(place))

async function noteBuiltOn(place: Place, built: Differences): Promise<void> {
  const { repo } = place
  if (isDeepStrictEqual(built, await builtOn(place))) return
  if (built.size === 0) return forget(place, 'built-on')
  const treeWith = (side: 0 | 1) => {
    const entries = [...built].flatMap(([path, versions]) => (versions[side] ? `${versions[side]}\t${path}\0` : []))
    return changedTree(repo, '--empty', entries.join(''), '--index-info')
  }
  const before = await commitEdits(repo, await treeWith(0), [])
  const commit = await commitEdits(repo, await treeWith(1), [before])
  await runGit(repo, ['update-ref', refOf(place, 'built-on'), commit])
}

/**
 * What is loose in these files and folders of the main folder has just been written into the copy too, while its agent may be
 * at work: it counts as given from now on. The commit that says so is in no history. It stands on the same one as that in the
 * copy's history, which is among its other parents.
 */
export async function noteGiven(place: Place, paths: readonly string[]): Promise<void> {
  const { repo, copy } = place
  // Also where nothing was loose there is one to stand on: by this the note is known as such.
  const known = (await editsOf(place)) || (await writeEdits(place, await treeOf(copy), [await headOf(copy)]))
  const [start = '', ...earlier] = await parentsOf(copy, known)
  const named = await Promise.all([
    gitList(repo, ['ls-files', '--others', '--exclude-standard', '-z', '--', ...paths]),
    // What is new behind a link git names only here.
    gitList(copy, ['ls-files', '--others', '--exclude-standard', '-z', '--', ...paths]),
    // Also what the user has committed by now: the copy gets the commits later.
    gitList(repo, ['diff', '--name-only', '--no-renames', '-z', known, '--', ...paths]),
    gitList(copy, ['diff-tree', '-r', '--name-only', '--no-renames', '-z', start, known, '--', ...paths]),
  ])
  // A file comes before what is in the folder in its place: git takes them in no other order.
  const files = named.flat().sort()
  if (files.length === 0) return
  // Git adds none of these. They were written into the copy from where the link leads.
  const [linked, linkedToo] = [await behindLinks(repo, files), await behindLinks(copy, files)]
  const others = files.filter((path) => !linked.has(path))
  let tree = await changedTree(repo, known, others.join('\0'), '--stdin')
  const written = [...linked].filter((path) => !linkedToo.has(path))
  if (written.length > 0) tree = await changedTree(copy, tree, written.join('\0'), '--stdin')
  if (tree !== (await treeOf(copy, known))) await writeEdits(place, tree, [start, known, ...earlier])
}

/**
 * Files and folders of these names, in whatever folder, that the user has changed since the copy was given them, and its agent has
 * not, or has only taken back with git. By the paths of the files.
 */
export async function outdatedIn(place: Place, names: readonly string[]): Promise<string[]> {
  const { repo, copy, base } = place
  if (!base) return []
  const given = await changesGiven(place)
  const places = names.flatMap((name) => [`:(glob)**/${name}`, `:(glob)**/${name}/**`])
  const named = await Promise.all(
    [
      ['ls-files', '--others', '--exclude-standard', '-z'],
      ['diff', '--name-only', '--no-renames', '-z', base],
    ].map((list) => gitList(repo, ['--no-literal-pathspecs', ...list, '--', ...places])),
  )
  const isAsked = (file: string) => names.some((name) => `/${file}/`.includes(`/${name}/`))
  const outdated: string[] = []
  for (const path of new Set([...named.flat(), ...[...given.keys()].filter(isAsked)])) {
    if ((await isSameIn(repo, copy, path)) || (await isGone(join(repo, path), join(copy, path)))) continue
    const committed = await gitLineOrEmpty(repo, ['rev-parse', '--verify', '-q', `${base}:${path}`])
    const former = [committed, given.get(path)?.[1] ?? committed]
    if (former.map(idOf).includes(idOf(await standingAt(copy, path)))) outdated.push(path)
  }
  return outdated
}

/** All commits of this kind that the copy's history may have. */
export async function editsWithin(place: Place): Promise<Set<string>> {
  const edits = await editsOf(place)
  return new Set(edits && [edits, ...(await parentsOf(place.copy, edits)).slice(1)])
}

const parentsOf = async (dir: string, commit?: string) => (await commitAt(dir, commit)).parents

interface Listed {
  commit: string
  parents: string[]
}

/** What agents have made in their copies, also in worktrees that they have there. */
async function madeInCopies({ repo, copy }: Place): Promise<Set<string>> {
  const made = new Set<string>()
  for (const folder of (await worktreesWithin(repo, dirname(copy))).filter(isInCopy)) {
    for (const place of await reflogOf(folder, 'HEAD')) if (isMade(place)) made.add(place.commit)
  }
  return made
}

/**
 * The commits that the copy has beyond the known ones, the first one first, without those of others that its agent has merged or
 * found on a branch: where they have an edit of the user's, he has committed it. What stands on loose edits was made in copies.
 */
async function ownCommits(place: Place, known: readonly string[]): Promise<Listed[]> {
  const { copy } = place
  const order = ['--ignore-missing', '--topo-order', '--reverse']
  const log = ['log', '-z', '--no-show-signature', '--format=%H %P%n%s', ...order, 'HEAD', '--not', ...known, '--']
  const onEdits = new Set<string>()
  const commits = (await gitList(copy, log)).map((record): Listed => {
    const [links = '', subject] = record.split('\n')
    const [commit = '', ...parents] = links.trim().split(' ')
    if (subject === MESSAGE || parents.some((parent) => onEdits.has(parent))) onEdits.add(commit)
    return { commit, parents }
  })
  const places = await reflogOf(copy, 'HEAD')
  const made = new Set(places.filter(isMade).map(({ commit }) => commit))
  const found = new Set([...commits.flatMap(({ parents }) => parents.slice(1)), ...places.map(({ commit }) => commit)])
  const isOfOthers = ({ commit }: Listed) => found.has(commit) && !made.has(commit) && !onEdits.has(commit)
  if (commits.some(isOfOthers)) {
    const parentsIn = new Map(commits.map(({ commit, parents }) => [commit, parents]))
    // Another agent was given the same edits, and may have made one commit of them and his work. Below it are others' again.
    for (const commit of await madeInCopies(place)) {
      if (!made.has(commit)) for (const parent of parentsIn.get(commit) ?? []) found.add(parent)
      made.add(commit)
    }
  }
  const ofOthers = new Set(commits.filter(isOfOthers).map(({ commit }) => commit))
  for (const { commit, parents } of commits.toReversed()) {
    if (ofOthers.has(commit)) for (const parent of parents) ofOthers.add(parent)
  }
  return commits.filter(({ commit }) => !ofOthers.has(commit))
}

/** Others' work on which a commit of the copy's was built. */
interface Ground {
  /** the last commit of each line of it */
  tips: string[]
  /** where these parted, if there are several */
  parted: string
}

/** The copy's own `start` comes first: where two versions don't fit together the last one holds. */
async function groundOf(copy: string, start: string, commits: readonly string[]): Promise<Ground> {
  const all = [...new Set(commits)].sort((one, other) => Number(other === start) - Number(one === start))
  if (all.length < 2) return { tips: all, parted: '' }
  const latest = (await gitLineOrEmpty(copy, ['merge-base', '--independent', ...all])).split('\n')
  const tips = all.filter((commit) => latest.includes(commit))
  return { tips, parted: tips.length < 2 ? '' : await gitLineOrEmpty(copy, ['merge-base', '--octopus', ...tips]) }
}

/**
 * Takes the main folder's edits out of the copy's history and files, so that only the agent's work is left. Where he has
 * worked on such an edit itself, the whole file stays as he left it. Nothing may be loose in the copy. Answers what has
 * become of the copy's commits.
 */
export async function liftEdits(place: Place): Promise<ReadonlyMap<string, string>> {
  const { repo, copy } = place
  const edits = await editsOf(place)
  const moved = new Map<string, string>()
  if (!edits) return moved
  const [start = '', ...earlier] = await parentsOf(copy, edits)
  const given: { edits: string; brought: Differences }[] = []
  for (const each of [edits, ...earlier]) {
    given.push({ edits: each, brought: await differences(copy, start, await treeOf(copy, each)) })
  }
  const paths = new Set(given.flatMap((each) => [...each.brought.keys()]))
  /**
   * What the agent has had before him. After a lift, or on a branch that he has begun at the project's last commit, he knows
   * nothing of the edits: whatever he writes there must not replace them.
   */
  const seen = new Set<string>()
  for (const [at, { edits }] of given.slice(0, -1).entries()) {
    for (const path of (await differences(copy, given[at + 1]!.edits, edits)).keys()) seen.add(path)
  }
  /** Those that can't be taken out of the last commit. */
  let held: string[] = []
  /** What others have committed since is in `changed` already, and must not come once more. */
  async function without(path: string, edit: Version, from: Version, before: Version, changed: Version) {
    const beside = from === before ? edit : await joined(copy, path, before, from, edit)
    return beside === undefined ? undefined : joined(copy, path, before, beside, changed)
  }
  /** Not where the agent went back to an older state of the project, as a server has it: released work is his again there. */
  const isAfterStart = async ({ tips }: Ground) =>
    (await gitLineOrEmpty(copy, ['merge-base', start, ...tips])) === start
  /** The file with what each line of work has done to it since they parted. */
  async function ofAll(path: string, [first = '', ...others]: readonly Version[], parted?: Version): Promise<Version> {
    let all = first
    for (const version of others) {
      if (version === parted) continue
      const both = parted === undefined || all === parted ? version : await joined(copy, path, all, parted, version)
      all = both ?? version
    }
    return all
  }
  // What was merged into the copy isn't the agent's, also when the user has rewritten his branch since.
  const ofOthers = [start, await headOf(repo), ...(place.base ? [place.base] : [])]
  const own = ofOthers.includes(await headOf(copy)) ? [] : await ownCommits(place, ofOthers)
  /** They have the versions that belong in place of the edits. */
  const grounds = new Map<string, Ground>()
  for (const { commit, parents } of own) {
    const below = parents.flatMap((parent) => grounds.get(parent)?.tips ?? [parent])
    const isSame = parents.length === 1 && grounds.get(parents[0]!)
    const ground = isSame || (await groundOf(copy, start, below))
    grounds.set(commit, ground)
    moved.set(commit, commit)
    held = []
    if (ground.tips.length === 0) continue
    const itself = ground.tips.join() === start && given.find(({ edits }) => edits === commit)
    if (itself) {
      for (const path of itself.brought.keys()) seen.add(path)
      moved.set(commit, start)
      continue
    }
    const sides: { brought: Differences; own: Differences; others: Differences[]; parted?: Differences }[] = []
    for (const { edits, brought } of given) {
      const others: Differences[] = []
      for (const tip of ground.tips) others.push(await differences(copy, edits, tip))
      const parted = ground.parted ? await differences(copy, edits, ground.parted) : undefined
      sides.push({ brought, own: await differences(copy, edits, commit), others, parted })
    }
    const back = new Map<string, Version>()
    for (const path of paths) {
      if (sides.some(({ brought, own }) => brought.has(path) && !own.has(path))) seen.add(path)
      const { brought, own, others, parted } = sides.find((side) => !side.own.has(path)) ?? sides[0]!
      const edit = others.flatMap((each) => each.get(path) ?? [])[0]
      if (edit === undefined) continue
      const versions = others.map((each) => each.get(path)?.[1] ?? edit)
      const former = parted && (parted.get(path)?.[1] ?? edit)
      // Somebody has committed it since. Where it only takes back what is new, an older line of work has the same.
      if (versions.some((version) => version === edit && version !== former)) continue
      const before = await ofAll(path, versions, former)
      const from = brought.get(path)?.[0] ?? edit
      const changed = own.get(path)?.[1]
      if ((changed ?? edit) === before) continue // it never had the edit, like most that the agent has merged
      const isWhole = changed === undefined && (before === from || (await isAfterStart(ground)))
      const above = (version: Version) => without(path, edit, from, version, changed ?? edit)
      // A line that the user has committed and then edited again may be missing below: it stays as he has committed it.
      const version = isWhole ? before : ((await above(before)) ?? (await above(from)))
      if (version === undefined) held.push(path)
      // Made anew without need, a signed commit of others would be another one.
      if (version !== undefined && version !== changed) back.set(path, version)
    }
    const onto = parents.map((parent) => moved.get(parent) ?? parent)
    if (back.size === 0 && onto.every((parent, at) => parent === parents[at])) continue
    // Last, so that no former file takes its place: the user may have put a folder there, or a file in the place of a folder.
    const kept = [...sides[0]!.own].filter(([path, [, after]]) => after && !back.has(path))
    const entries = [...back, ...kept.map(([path, [, after]]) => [path, after] as const)]
    const input = entries.map(([path, version]) => indexEntry(commit, path, version)).join('')
    const tree = back.size > 0 ? await changedTree(copy, commit, input, '--index-info') : await treeOf(copy, commit)
    const changed = (await treeOf(copy, commit)) !== (await treeOf(copy, parents[0]!))
    const heldNothingElse = onto.length === 1 && changed && tree === (await treeOf(copy, onto[0]!))
    moved.set(commit, heldNothingElse ? onto[0]! : await remade(copy, commit, tree, onto))
  }
  if (held.some((path) => !seen.has(path))) {
    const first = given.at(-1)!.edits
    const made = await authorshipOf(copy, '--no-walk', first, ...moved.keys())
    const isAmended = [...moved.keys()].some((commit) => made.get(commit) === made.get(first))
    if (isAmended) for (const path of held) seen.add(path)
  }
  const built = new Map(await builtOn(place))
  for (const path of held) {
    const versions = given[0]?.brought.get(path)
    if (versions && seen.has(path)) built.set(path, versions)
  }
  await noteBuiltOn(place, built)
  const head = await headOf(copy)
  const lifted = moved.get(head) ?? head
  if (lifted !== head) await moveTo(copy, lifted, 'yelto: without edits')
  // The notes of what was written into its files hold no longer.
  if (earlier.length > 0) await writeEdits(place, await treeOf(copy, edits), [start])
  return moved
}

/** Whether the copy has what it was given: it does without until a conflict is resolved, and on a branch begun without it. */
async function hasGivenEdits(place: Place): Promise<boolean> {
  const edits = await editsOf(place)
  if (!edits) return false
  const log = ['log', '-z', '--no-show-signature', '--format=%s', `${edits}^..HEAD`, '--']
  return (await gitList(place.copy, log)).includes(MESSAGE)
}

/**
 * Edits of the user's from which the agent has taken something away in the copy, and nobody in the main folder. They are in no
 * commit, so none can take them back, and the agent may only have wanted a clean base: a lift drops what it has done there.
 */
export async function undoneIn(place: Place): Promise<string[]> {
  const { repo, copy } = place
  const edits = await editsOf(place)
  if (!edits) return []
  const brought = await changesOf(repo, edits)
  const undone: string[] = []
  for (const [path, [edit, now]] of await differences(copy, edits, await headOf(copy))) {
    const before = brought.get(path)?.[0]
    // What was written into the copy's files later may be in none of its commits.
    if (before === undefined || (await isSameIn(repo, copy, path))) continue
    const whole = now === before ? edit : await joined(copy, path, now, before, edit)
    // Where both meet, the whole file stays as the agent has left it.
    if (whole === undefined || idOf(whole) === idOf(now)) continue
    const standing = idOf(await standingAt(repo, path))
    if (standing !== idOf(now) && standing !== idOf(before)) undone.push(path)
  }
  return undone.length > 0 && (await hasGivenEdits(place)) ? undone : []
}

interface Given {
  path: string
  /** Git knows the file, and has another version of it. */
  isTracked: boolean
  /** The user has changed or removed his own since it was written there. */
  isOutdated: boolean
}

const isGone = async (...files: string[]) => (await Promise.all(files.map(entryAt))).every((entry) => !entry)

/** The user has built the document since, or keeps it out of git. Otherwise that of the copy is simply the newer one. */
export async function isBuiltBeside({ repo, copy }: Pick<Place, 'repo' | 'copy'>, path: string): Promise<boolean> {
  if (!(await isBuiltIn(repo, path))) return false
  const inGit = await gitList(repo, ['ls-files', '-z', '--', path])
  const differing = ['diff', '--name-only', '--no-renames', '-z', await headOf(copy), '--', path]
  return inGit.length === 0 || (await gitList(repo, differing)).length > 0
}

/** Edits of the user's that may be loose in the copy: see `noteGiven`. */
async function writtenInto(place: Place): Promise<Differences> {
  const edits = await editsOf(place)
  const [, ...earlier] = edits ? await parentsOf(place.copy, edits) : []
  return earlier.length > 0 ? changesOf(place.repo, edits) : new Map()
}

/**
 * Those of the changed files that the agent alone has made executable, or no longer so. Git is asked too: on disks without such
 * rights it is told to overlook them.
 */
async function withOwnMode(
  { repo, copy }: Place,
  paths: readonly string[],
  noted: Differences,
): Promise<ReadonlySet<string>> {
  const others: string[] = []
  for (const path of paths) {
    const [own, other] = await Promise.all([copy, repo].map((dir) => entryAt(join(dir, path))))
    if (own && other && (own.mode & 0o100) !== (other.mode & 0o100)) others.push(path)
  }
  const changed = others.length > 0 ? await differing(copy, 'diff-files', '--ignore-submodules=all') : new Map()
  const modeOf = (version: Version = '') => version.split(' ', 1)[0]
  const isOwn = (path: string) => {
    const [before, now] = changed.get(path) ?? []
    return ![before, noted.get(path)?.[1]].map(modeOf).includes(modeOf(now))
  }
  return new Set(others.filter(isOwn))
}

/**
 * What is loose in the copy just as it is in the main folder, or was when it was written there, or built there too, and what no
 * release takes along.
 */
export async function givenFiles(place: Place, entries?: Awaited<ReturnType<typeof changedEntries>>): Promise<Given[]> {
  const { repo, copy } = place
  const given: Given[] = []
  const loose = entries ?? (await changedEntries(copy))
  const noted: Differences = loose.length > 0 ? await writtenInto(place) : new Map()
  const changed = loose.flatMap(({ letters, path }) => (letters === ' M' ? path : []))
  const own = await withOwnMode(place, changed, noted)
  for (const { letters, path } of loose) {
    if (!['??', ' M', ' D'].includes(letters) || own.has(path)) continue
    const isAsNoted = async () => noted.has(path) && idOf(await standingAt(copy, path)) === idOf(noted.get(path)?.[1])
    const isSame =
      letters === ' D'
        ? await isGone(join(repo, path), join(copy, path))
        : (await isSameIn(repo, copy, path)) || (await isBuiltBeside({ repo, copy }, path))
    const isOutdated = !isSame && (await isAsNoted())
    if (isSame || isOutdated) given.push({ path, isTracked: letters !== '??', isOutdated })
  }
  return given
}

/** The branch stands at the commit or has come past it. */
export const isOn = async (repo: string, branch: string, commit: string): Promise<boolean> =>
  (await tipOf(repo, branch)) === commit ||
  (await gitLineOrEmpty(repo, ['merge-base', commit, `refs/heads/${branch}`])) === commit

/** Takes such files out of the copy again: those that git knows are as in its last commit then. */
export async function removeGiven({ copy }: Pick<Place, 'copy'>, given: readonly Given[]): Promise<void> {
  for (const { path, isTracked } of given) if (!isTracked) await rm(join(copy, path))
  const tracked = given.filter(({ isTracked }) => isTracked).map(({ path }) => path)
  if (tracked.length === 0) return
  await runGit(copy, [...SAFE_WRITE, 'checkout-index', '-u', '-f', '-z', '--stdin'], { input: tracked.join('\0') })
}

/**
 * Git writes over no file that it doesn't know, not even with the same one: what comes with these commits makes room. Answers
 * what brings back those that are still missing.
 */
export async function clearGiven(
  place: Place,
  from: string,
  to: string,
  known?: readonly Given[],
): Promise<() => Promise<void>> {
  const { repo, copy } = place
  const given = known ?? (await givenFiles(place))
  const coming = given.length > 0 ? await differences(copy, from, to) : new Map()
  const cleared = given.filter(({ path, isTracked, isOutdated }) => isTracked || isOutdated || coming.get(path)?.[1])
  await removeGiven(place, cleared)
  return async () => {
    for (const { path, isTracked } of cleared) {
      const [own, twin] = [join(repo, path), join(copy, path)]
      if (!isTracked && (await entryAt(own)) && !(await entryAt(twin))) await copyFileAtomic(own, twin)
    }
  }
}

export interface Way {
  /** loose files that the new commits change too */
  inTheWay: string[]
  /** those whose edits the agent has worked on: its commits have them now */
  taken: string[]
  removed?: Found['removed']
  /** databases that the new commits change too, and that stay as the user has them */
  databases?: string[]
}

/** Entries of the user's index, as `git update-index` takes them. */
interface Staged {
  /** those of the new commits */
  coming: string[]
  /** what he had chosen for his next commit, on top of the new commits */
  moved: string[]
  /** what stood there before */
  stayed: string[]
}

/** A loose file that gets the new commits' changes too. */
interface Rewrite {
  path: string
  /** that of the new commits */
  coming: Version
  /** as the user has left it */
  own: Content | undefined
  wanted: Content | undefined
}

interface Changes {
  staged: Staged
  rewrites: Rewrite[]
}

/** What the main folder has in place of a file, as git would store it. */
async function standingAt(repo: string, path: string): Promise<Version> {
  const entry = await entryIn(repo, path)
  // For a link git would read what it leads to.
  if (entry && !entry.isFile()) return 'no file'
  if (!entry) return ''
  // Not by `hash-object`: that knows no index, and by `core.autocrlf` takes away line ends that the file has in git too.
  const tree = await changedTree(repo, 'HEAD', path, '--stdin')
  return `100644 ${await gitLine(repo, ['rev-parse', '--verify', `${tree}:${path}`])}`
}

/** Files of the user's into which a release has put its lines: the time that they got by it, and that of his own last save. */
const joinedAt = new Map<string, { at: number; savedAt: number }>()

/** When somebody has saved the file last. What a release has just put into it would pass for his writing. */
async function savedAt(file: string): Promise<number | undefined> {
  const at = (await entryAt(file))?.mtimeMs
  const release = joinedAt.get(file)
  return release && release.at === at ? release.savedAt : at
}

async function rests(repo: string, path: string): Promise<boolean> {
  const at = await savedAt(join(repo, path))
  return at !== undefined && Date.now() - at > RESTS_MS
}

/** False when the user has saved the file since it was looked at. */
async function rewriteFile(repo: string, { path, own, wanted }: Rewrite): Promise<boolean> {
  const file = join(repo, path)
  const saved = await savedAt(file)
  if (!(await replaceContent(repo, path, own, wanted))) return false
  const at = (await entryAt(file))?.mtimeMs
  for (const [each, release] of joinedAt) if (Date.now() - release.at > RESTS_MS) joinedAt.delete(each)
  if (saved !== undefined && at !== undefined) joinedAt.set(file, { at, savedAt: saved })
  return true
}

/** The user has committed, saved or chosen another branch since the main folder was looked at, which must be done anew. */
export class MovedOnError extends Error {}

/** There it goes to the trash with what the next closed pane has left. */
async function keepReplaced(repo: string, commit: string, { path, wanted }: Rewrite): Promise<void> {
  if (!wanted?.replaces) return
  const name = `${basename(repo)}, ноутбуки до ${commit.slice(0, 8)}`
  const place = join(await discardDirOf(repo), name, path)
  await mkdir(dirname(place), { recursive: true, mode: PRIVATE_FOLDER })
  await writeFile(place, wanted.replaces)
}

/**
 * Changes the index and the files around a step that takes main from `tip` to `commit`, and leaves both as they were when it
 * fails.
 */
async function moveWith(
  repo: string,
  tip: string,
  commit: string,
  { staged, rewrites }: Changes,
  move: () => Promise<unknown>,
): Promise<void> {
  // First, since another git may have the index: then nothing has changed. Git leaves a file alone whose entry is the
  // coming one.
  await stage(repo, staged.coming)
  const written: Rewrite[] = []
  try {
    for (const rewrite of rewrites) {
      await keepReplaced(repo, commit, rewrite)
      if (!(await rewriteFile(repo, rewrite))) {
        throw new MovedOnError(`Файл ${rewrite.path} только что изменился. Повторите.`)
      }
      written.push(rewrite)
    }
    await move()
  } catch (error) {
    // Git may have been stopped in one of the project's hooks when the branch had moved already.
    if ((await gitLineOrEmpty(repo, ['merge-base', commit, 'HEAD'])) === commit) return
    await takeBack(repo, tip, written, staged)
    throw error
  }
}

/**
 * Git moves a branch forward beside loose files, unless the new commits change them too. Here such a file is no obstacle
 * when it is just as the copy was given it, or when nobody writes in it and both changes fit together: it gets the agent's,
 * and keeps its own as loose as they were. Changes nothing when another one is in the way. Call it under the write lock;
 * `move` takes main from `start` to `commit`.
 */
export async function moveBeside(
  place: Place,
  start: BranchTip,
  commit: string,
  move: () => Promise<unknown>,
): Promise<Way> {
  const { repo } = place
  const { way, ...changes } = await findWay(place, start.tip, commit)
  const isStill = async () => isDeepStrictEqual(await chosenBranch(repo), start)
  // To look at the files takes a while in a large project.
  if (!(await isStill())) throw new MovedOnError()
  if (way.inTheWay.length > 0) return way
  const { paths = [], keptIn = '' } = way.removed ?? {}
  // First: where he saves one after this, nothing is removed.
  for (const path of paths) {
    const kept = join(keptIn, path)
    await mkdir(dirname(kept), { recursive: true, mode: PRIVATE_FOLDER })
    await copyFile(join(repo, path), kept)
  }
  await moveWith(repo, start.tip, commit, changes, () => wholly(repo, commit, move)).catch(async (error: unknown) => {
    throw (await isStill()) ? error : new MovedOnError()
  })
  const putBack = async () => {
    // The project's hooks may have run for minutes: what he has chosen or committed since stays.
    const later = await differing(repo, 'diff-index', '--cached', commit, '--')
    const moved = changes.staged.moved.filter((entry) => !later.has(pathIn(entry)))
    await stage(repo, moved)
  }
  if (changes.staged.moved.length > 0) {
    await whenUnlocked(putBack).catch((error: unknown) =>
      console.warn(`[parallel] выбранное для коммита в ${repo} осталось только в файлах:`, error),
    )
  }
  // Git moves whatever branch is chosen, and he may have begun another one in the last moment.
  if (!(await isOn(repo, start.branch, commit))) throw new MovedOnError()
  return way
}

/**
 * For a step of git that stops at all loose edits by itself. It doesn't know of what a filter keeps from git, nor what belongs to
 * a database of the user's: both stay here. Answers the databases of which the new commits have others.
 */
export async function moveBesideUnknown(
  { repo, copy }: Pick<Place, 'repo' | 'copy'>,
  commit: string,
  move: () => Promise<unknown>,
): Promise<string[]> {
  const tip = await headOf(repo)
  const [coming, changed] = [await differences(repo, tip, commit), await changedSince(repo, tip)]
  const records = await ownRecordsAmong(repo, coming, changed)
  const changes = await besideUnknown({ repo, copy }, [tip, commit], coming, changed, records)
  if (changes.staged.coming.length === 0) await move()
  else await moveWith(repo, tip, commit, changes, move)
  return [...new Set([...records].filter((path) => coming.get(path)?.[1]).map(databaseOf))]
}

/**
 * For a step that git has refused because of these files: it also does so for those that are just as the coming ones, for lists
 * that a tool keeps on both sides, and for what the user has built himself, which he keeps.
 */
export async function moveBesideSame(
  repo: string,
  commit: string,
  inTheWay: readonly string[],
  move: () => Promise<unknown>,
): Promise<void> {
  const tip = await headOf(repo)
  const coming = await differences(repo, tip, commit)
  const inIndex = await differing(repo, 'diff-index', '--cached', tip, '--')
  const staged: Staged = { coming: [], moved: [], stayed: [] }
  const rewrites: Rewrite[] = []
  for (const path of inTheWay) {
    const change = coming.get(path)
    // What he has chosen for his next commit would go, and behind a link is another file.
    if (!change || inIndex.has(path) || (await isBehindLink(repo, path))) continue
    const [before, after] = change
    const generated = await kindOfGenerated(repo, path)
    const isOwnBuild = after !== '' && (generated === 'routes' || (await isBuiltIn(repo, path))) // git would remove it
    // First: by this it is found out when the tool writes it again.
    const own = await contentAt(join(repo, path))
    const standing = await standingAt(repo, path)
    const both = generated === 'list' && (await joinedLists(repo, path, standing, before, after))
    if (!both && !isOwnBuild && idOf(standing) !== idOf(after)) continue
    if (both && idOf(both) !== idOf(standing)) {
      rewrites.push({ path, coming: after, own, wanted: await contentOf(repo, path, both) })
    }
    staged.coming.push(indexEntry(commit, path, after))
    staged.stayed.push(indexEntry(commit, path, before))
  }
  await moveWith(repo, tip, commit, { staged, rewrites }, move)
}

/** Leaves the user's files and his next commit as they were, but for what he has saved or committed since. */
async function takeBack(repo: string, tip: string, written: readonly Rewrite[], { stayed }: Staged) {
  const paths = stayed.map(pathIn)
  // First: while he commits, nobody can tell with which version of the files.
  await whenUnlocked(async () => {
    if ((await headOf(repo)) === tip) await stage(repo, stayed)
    // What stood there before would take back his new commit.
    else if (paths.length > 0) await runGitOnPaths(repo, ['reset', '-q'], paths)
  })
  if (written.length === 0) return
  const loose = await changedSince(repo, 'HEAD')
  const committed = await differences(repo, tip, 'HEAD')
  for (const { path, coming, own, wanted } of written) {
    const now = committed.get(path)
    // He has committed the work in it already.
    if (now && (now[1] === coming || !loose.has(path))) continue
    await replaceContent(repo, path, wanted, own).catch((error: unknown) =>
      console.warn(`[parallel] в ${path} остались правки выпуска, который не состоялся:`, error),
    )
  }
}

const pathIn = (entry: string) => entry.slice(entry.indexOf('\t') + 1, -1)

async function stage(repo: string, entries: readonly string[]): Promise<void> {
  if (entries.length === 0) return
  // What goes comes first: a folder may stand in its place.
  await runGit(repo, [...UPDATE_INDEX, '--index-info'], { input: entries.toSorted().join('') })
}

/** The files that git knows and that differ from this commit. A submodule is in nobody's way, whatever it holds. */
const changedSince = async (repo: string, commit: string) =>
  new Set(await gitList(repo, ['diff', '--name-only', '--no-renames', '--ignore-submodules=all', '-z', commit, '--']))

/** The new paths of the files that these commits move, with the former ones. */
async function movedBetween(repo: string, from: string, to: string): Promise<[path: string, former: string][]> {
  const fields = await gitList(repo, ['diff-tree', '-r', '-z', '--name-status', '-M', '--diff-filter=R', from, to])
  return fields.flatMap((field, at) => (at % 3 === 2 ? [[field, fields[at - 1]!]] : []))
}

/** For the coming files that stay as they are, and those that git takes for unchanged without knowing all that is in them. */
async function besideUnknown(
  place: Pick<Place, 'repo' | 'copy'>,
  [tip, commit]: readonly [tip: string, commit: string],
  coming: Differences,
  changed: ReadonlySet<string>,
  records: ReadonlySet<string>,
): Promise<Changes> {
  const { repo } = place
  const changes: Changes = { staged: { coming: [], moved: [], stayed: [] }, rewrites: [] }
  const inIndex = records.size > 0 ? await differing(repo, 'diff-index', '--cached', tip, '--') : new Map()
  for (const path of records) {
    const [before, after] = coming.get(path)!
    const chosen = inIndex.get(path)?.[1]
    changes.staged.coming.push(indexEntry(commit, path, after))
    changes.staged.stayed.push(indexEntry(commit, path, chosen ?? before))
    if (chosen !== undefined) changes.staged.moved.push(indexEntry(commit, path, chosen))
  }
  const isKnown = (path: string) => !changed.has(path) && !records.has(path)
  const known = [...coming].flatMap(([path, [before]]) => (before && isKnown(path) ? [path] : []))
  const filtered = await filteredAmong(repo, known)
  const isGoing = [...filtered].some((path) => !coming.get(path)![1])
  const moved = new Map(isGoing ? await movedBetween(repo, tip, commit) : [])
  const places = [...filtered].map((path) => [path, path] as const)
  for (const [path, former] of [...places, ...moved]) {
    const [before, after] = [coming.get(former)?.[0], coming.get(path)?.[1]]
    if (!before || !after || !filtered.has(former)) continue
    const isMoved = path !== former
    // Git itself refuses to write over what stands there.
    if (isMoved && (await entryAt(join(repo, path)))) continue
    const own = await contentAt(join(repo, former))
    const wanted = own && (await withUnknown(place, path, own, [before, after]))
    if (!wanted) continue
    changes.staged.coming.push(indexEntry(commit, path, after))
    changes.staged.stayed.push(indexEntry(commit, path, isMoved ? '' : before))
    changes.rewrites.push({ path, coming: after, own: isMoved ? undefined : own, wanted })
  }
  return changes
}

/** Whether a file comes with this edit, or with what the agent has made of it, while it has stood there without. */
async function bringsEdit(
  repo: string,
  path: string,
  [before, after]: readonly [before: Version, after: Version],
  [from, to]: readonly [from: Version, to: Version],
): Promise<boolean> {
  const lacksIt = async (version: Version) => {
    const whole = version === from ? to : await joined(repo, path, version, from, to)
    return whole !== undefined && idOf(whole) !== idOf(version)
  }
  return (await lacksIt(before)) && !(await lacksIt(after))
}

/** Changes nothing. */
async function findWay(place: Place, tip: string, commit: string): Promise<{ way: Way } & Changes> {
  const { repo, copy } = place
  const brought = await changesGiven(place)
  const built = await builtOn(place)
  const inIndex = await differing(repo, 'diff-index', '--cached', tip, '--')
  const changed = await changedSince(repo, tip)
  const way: Way = { inTheWay: [], taken: [] }
  const removed: string[] = []
  const toWrite: (Omit<Rewrite, 'wanted'> & { version: Version; standing?: Version })[] = []
  const staged: Staged = { coming: [], moved: [], stayed: [] }
  const coming = await differences(repo, tip, commit)
  const gone = new Map([...coming].flatMap(([path, [, to]]) => (to ? [] : [[path.toLowerCase(), path] as const])))
  /** Where the disk takes upper and lower case for the same, a file that only changes it stands there already. */
  const isRenamed = async (path: string) => {
    const former = gone.get(path.toLowerCase())
    if (former === undefined) return false
    const [one, other] = await Promise.all([path, former].map((each) => entryAt(join(repo, each))))
    return one !== undefined && one.ino === other?.ino
  }
  /** He has staged a new file there: git would remove it without a word. */
  const hasNew = (folder: string) => [...inIndex].some(([path, [before]]) => !before && path.startsWith(`${folder}/`))
  /** A folder whose place a file takes is none: git itself refuses where any other file in it would be lost. */
  const isObstacle = async (path: string) => {
    const entry = await entryIn(repo, path)
    return entry?.isDirectory() ? hasNew(path) : entry !== undefined && !(await isRenamed(path))
  }
  const isAnyGone = [...built.keys()].some((path) => coming.get(path)?.[1] === '')
  const moved = new Map(isAnyGone ? await movedBetween(repo, tip, commit) : [])
  /** The commits hold an edit of the user's on which the agent has built. He may have dropped it since. */
  const isTaken = async (path: string) => {
    const former = moved.get(path) ?? path
    const [edit, after] = [built.get(former), coming.get(path)![1]]
    return edit !== undefined && after !== '' && bringsEdit(repo, path, [coming.get(former)![0], after], edit)
  }
  const records = await ownRecordsAmong(repo, coming, changed)
  for (const [path, [before, after]] of coming) {
    if (records.has(path)) continue
    if (!changed.has(path) && (before || !(await isObstacle(path)))) {
      if (await isTaken(path)) way.taken.push(path)
      continue
    }
    staged.coming.push(indexEntry(commit, path, after))
    const inIndexNow = inIndex.get(path)?.[1]
    staged.stayed.push(indexEntry(commit, path, inIndexNow ?? before))
    const generated = await kindOfGenerated(repo, path)
    const joinedHere = generated === 'list' ? joinedLists : joined
    const chosen = inIndexNow !== undefined && (await joinedHere(repo, path, inIndexNow, before, after))
    if (chosen && idOf(chosen) !== idOf(after)) staged.moved.push(indexEntry(commit, path, chosen))
    // He has put a link in the place of its folder, and what that leads to is another file.
    if (await isBehindLink(repo, path)) {
      if (after) way.inTheWay.push(path)
      continue
    }
    // First: by this it is found out when he saves the file again.
    const own = await contentAt(join(repo, path))
    // Git lists some files as changed that are just as it has written them itself.
    if (inIndexNow === undefined && (await untouchedIn(repo, [{ letters: ' M', path }])).has(path)) {
      toWrite.push({ path, coming: after, own, version: after })
      continue
    }
    const standing = await standingAt(repo, path)
    if (idOf(standing) === idOf(after)) continue
    const both = await joinedHere(repo, path, standing, before, after)
    // A release that was cut off has written it already.
    if (both && idOf(both) === idOf(standing)) continue
    const isAsIn = (given: Differences) => given.has(path) && idOf(standing) === idOf(given.get(path)?.[1])
    // Nobody has a generated file open.
    if (isAsIn(built) || (both && (isAsIn(brought) || generated || (await rests(repo, path)))))
      toWrite.push({ path, coming: after, own, version: both ?? after, standing })
    // He has his own, and the agent has committed another one.
    else if (generated === 'routes' || (await isBuiltIn(repo, path))) continue
    else way.inTheWay.push(path)
    // Only taken out of git, the file stays with his edits.
    const isKept = !after && (await entryIn(copy, path))?.isFile()
    if (!after && !isKept) removed.push(path)
    else if (after && (!both || idOf(both) === idOf(after) || (await isTaken(path)))) way.taken.push(path)
  }
  if (way.inTheWay.length > 0) return { way: { ...way, taken: [] }, staged, rewrites: [] }
  way.taken = way.taken.filter((path) => !removed.includes(moved.get(path) ?? ''))
  const { rewrites, staged: beside } = await besideUnknown(place, [tip, commit], coming, changed, records)
  staged.coming.push(...beside.coming)
  staged.stayed.push(...beside.stayed)
  staged.moved.push(...beside.moved)
  const filtered = await filteredAmong(
    repo,
    toWrite.map(({ path }) => path),
  )
  for (const { version, standing, ...file } of toWrite) {
    const { path, own } = file
    const isPartlyKnown = own && standing && filtered.has(path)
    const both = isPartlyKnown && (await withUnknown(place, path, own, [standing, version]))
    rewrites.push({ ...file, wanted: both || (await contentOf(repo, path, version)) })
  }
  if (removed.length > 0) way.removed = { paths: removed, keptIn: join(await discardDirOf(repo), randomUUID()) }
  if (records.size > 0) way.databases = [...new Set([...records].map(databaseOf))]
  return { way, staged, rewrites }
}
