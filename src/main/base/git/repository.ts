import { accessSync, constants, existsSync, lstatSync, readFileSync, realpathSync, statSync } from 'node:fs'
import { lstat, readFile, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, relative, resolve, sep } from 'node:path'
import { globalPath } from '#main/base/platform'
import { areSameFiles, isInside, isThere, namesIn, platform } from '#shared/platform'
import { settingsInForce } from './own-settings.ts'
import { placeAround } from './place.ts'
import { GitError, isFolder } from './process.ts'
import { gitLine, gitLineOrEmpty, gitList } from './runner.ts'

/** Nothing where only git itself can tell what is wrong. */
const placeOf = (folder: string) =>
  realpath(folder)
    .then(placeAround)
    .catch(() => undefined)

/** Rejects outside a working tree. */
export const topLevelOf = async (root: string): Promise<string> =>
  (await placeOf(root))?.toplevel ?? gitLine(root, ['rev-parse', '--show-toplevel'])

/** Git has looked, and found no working tree, or what is left of one. It also fails for a mistake in the user's own settings. */
const NONE = [
  'not a git repository',
  'this operation must be run in a work tree',
  'cannot use bare repository',
  'invalid gitfile',
  'Invalid path',
  'cannot chdir',
]
const FOUND_NONE = new RegExp(`^fatal: (?:${NONE.join('|')})`, 'm')

/**
 * Empty outside a working tree. Rejects where there may be one that git doesn't open, as in a folder of another user, or now.
 */
export const topLevelOrNone = (root: string): Promise<string> =>
  topLevelOf(root).catch((error: unknown) => {
    if (error instanceof GitError ? FOUND_NONE.test(error.stderr) : !isFolder(root)) return ''
    throw error
  })

/**
 * The repository to which the project in this folder belongs, if any. One that was once begun in the home folder doesn't
 * answer for all that lies below, but only for what it has files of.
 */
export async function projectTopOrNone(root: string): Promise<string> {
  const top = await topLevelOrNone(root)
  if (!top) return ''
  const [repo, folder, home] = await Promise.all([top, root, homedir()].map((path) => realpath(path).catch(() => path)))
  if (folder === repo || !isInside(repo!, home!)) return top
  return (await gitList(root, ['ls-files', '-z'])).length > 0 ? top : ''
}

/** Where `root` lies inside its working tree, with forward slashes; empty at the top level. */
export async function prefixOf(root: string): Promise<string> {
  const toplevel = (await placeOf(root))?.toplevel
  const [top, folder] = await Promise.all([toplevel ?? '', root].map((path) => realpath(path).catch(() => path)))
  if (top && folder && isInside(top, folder)) return relative(top, folder).replaceAll(sep, '/')
  return (await gitLine(root, ['rev-parse', '--show-prefix'])).replace(/\/$/, '')
}

export const gitDirOf = async (repo: string): Promise<string> =>
  (await placeOf(repo))?.gitDir ?? gitLine(repo, ['rev-parse', '--absolute-git-dir'])

/** The git folder that a repository shares with all its worktrees. */
export const commonDirOf = async (repo: string): Promise<string> =>
  realpath((await placeOf(repo))?.common ?? resolve(repo, await gitLine(repo, ['rev-parse', '--git-common-dir'])))

const COMMIT = /^[0-9a-f]{40,64}$/
const MOST_IN_REFERENCE = 4096
/** Git itself finds a line in a longer list without reading all of it. */
const MOST_PACKED_BYTES = 1024 * 1024

/**
 * What the file of a reference says. A release asks hundreds of times, and each answer of git is a process. Empty where only
 * git can tell, as of packed references.
 */
async function referenceIn(folder: string | undefined, name: string): Promise<string> {
  if (!folder || name.includes('..')) return ''
  const file = join(folder, name)
  const entry = await lstat(file).catch(() => undefined)
  const isPlain = entry?.isFile() && entry.size < MOST_IN_REFERENCE
  return isPlain ? (await readFile(file, 'utf8').catch(() => '')).trimEnd() : ''
}

const headIn = async (repo: string) => referenceIn((await placeOf(repo))?.gitDir, 'HEAD')

/** `.invalid` stands in the file where git keeps its references in another way. */
const chosenBy = (head: string) => /^ref: refs\/heads\/(?!\.invalid$)(.+)$/.exec(head)?.[1]

/** Newer repositories may keep all references and their journals here. `common`: the git folder of all worktrees. */
export const tableIn = (common: string): string => join(common, 'reftable')

/**
 * The commit that git's files have for a reference, given by its full name; empty when there is no such reference. Nothing
 * where only git can tell.
 */
export async function recordedAt(repo: string, reference: string): Promise<string | undefined> {
  const common = (await placeOf(repo))?.common
  const said = await referenceIn(common, reference)
  if (COMMIT.test(said)) return said
  if (!common || (await isThere(join(common, reference))) || (await isThere(tableIn(common)))) return undefined
  // After its own file: git packs a reference before it takes that away.
  const packed = join(common, 'packed-refs')
  const entry = await lstat(packed).catch(() => undefined)
  if (!entry) return ''
  if (!entry.isFile() || entry.size > MOST_PACKED_BYTES) return undefined
  const list = await readFile(packed, 'utf8').catch(() => undefined)
  if (list === undefined) return undefined
  const at = list.indexOf(` ${reference}\n`)
  if (at < 0) return ''
  const commit = list.slice(list.lastIndexOf('\n', at) + 1, at)
  return COMMIT.test(commit) ? commit : undefined
}

/** The same, asked of git where it has to be: rejects when that fails, so that nothing looks gone. */
export const referenceAt = async (repo: string, reference: string): Promise<string> =>
  (await recordedAt(repo, reference)) ?? gitLine(repo, ['for-each-ref', '--format=%(objectname)', reference])

/** The last commit of a branch; empty when there is no such branch. */
export async function tipOf(repo: string, branch: string): Promise<string> {
  const reference = `refs/heads/${branch}`
  return (await recordedAt(repo, reference)) ?? gitLineOrEmpty(repo, ['rev-parse', '--verify', '-q', reference])
}

/** Empty before the first commit. */
export async function headOf(repo: string): Promise<string> {
  const head = await headIn(repo)
  if (COMMIT.test(head)) return head
  const branch = chosenBy(head)
  // Also where the branch was just renamed, or has a name that is no UTF-8.
  return (branch && (await tipOf(repo, branch))) || gitLineOrEmpty(repo, ['rev-parse', '--verify', '-q', 'HEAD'])
}

/** Rejects before the first commit. */
export const lastCommitOf = async (repo: string): Promise<string> =>
  (await headOf(repo)) || gitLine(repo, ['rev-parse', '--verify', 'HEAD'])

/** By whom and when each of the commits was first made, which an amended or rebased one keeps. `which`: as for `git log`. */
export async function authorshipOf(repo: string, ...which: string[]): Promise<Map<string, string>> {
  const made = await gitList(repo, ['log', '-z', '--no-show-signature', '--format=%H %at %ae', ...which, '--'])
  return new Map(
    made.map((record) => {
      const end = record.indexOf(' ')
      return [record.slice(0, end), record.slice(end + 1)]
    }),
  )
}

/** Empty on a detached HEAD. Not git's short form, which changes when a tag has the same name. */
export async function branchOf(repo: string): Promise<string> {
  const head = await headIn(repo)
  if (COMMIT.test(head)) return ''
  return chosenBy(head) ?? (await gitLineOrEmpty(repo, ['symbolic-ref', '-q', 'HEAD'])).replace(/^refs\/heads\//, '')
}

/** The branch follows another one, most often that of a server. */
export const followsOther = async (repo: string, branch: string): Promise<boolean> =>
  (await settingsInForce(repo)).has(`branch.${branch}.merge`)

/**
 * What the branch follows on a server that has it no more, as after a renaming there: `origin/master`, say. Empty for all others.
 * In the clone of an empty repository it was never there.
 */
export async function goneUpstream(repo: string, branch: string): Promise<string> {
  const format = '--format=%(upstream:track) %(upstream:remotename) %(upstream:short)'
  const followed = await gitLineOrEmpty(repo, ['for-each-ref', format, `refs/heads/${branch}`])
  const [, remote = '', name = ''] = /^\[gone\] (\S+) (\S+)$/.exec(followed) ?? []
  return name && (await gitLineOrEmpty(repo, ['for-each-ref', '--count=1', `refs/remotes/${remote}`])) ? name : ''
}

export interface BranchTip {
  branch: string
  tip: string
}

/**
 * The chosen branch with its last commit. They belong together, also when the user chooses another branch at this moment.
 * On a detached HEAD there is only the commit.
 */
export async function chosenBranch(repo: string): Promise<BranchTip> {
  const branch = await branchOf(repo)
  return { branch, tip: await (branch ? tipOf(repo, branch) : headOf(repo)) }
}

function mayWriteIn(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK)
    return statSync(folder).isDirectory()
  } catch {
    return false
  }
}

/** Names the repository by its whole path, so that it can be told from the folder. */
const awayFrom = (repo: string): string => globalPath('worktrees', repo.replace(/^([a-z]):/i, '$1'))

function isWorkspaceOfCargo(folder: string): boolean {
  try {
    return /^\s*\[\s*workspace\s*[\].]/m.test(readFileSync(join(folder, 'Cargo.toml'), 'utf8'))
  } catch {
    return false
  }
}

/**
 * What takes in all that lies below it, copies too: a site with 1C-Bitrix opens them to its visitors, Obsidian shows and sends
 * each note in them, and Cargo builds nothing any more.
 */
const takesAllBelow = (folder: string): boolean =>
  existsSync(join(folder, 'bitrix', 'modules')) || existsSync(join(folder, '.obsidian')) || isWorkspaceOfCargo(folder)

/** Not one that was once begun in the home folder, nor a bare one that only has its worktrees there. */
const isRepository = (folder: string): boolean =>
  existsSync(join(folder, '.git', 'index')) && !isInside(folder, realpathSync(homedir()))

const isBelow = (path: string, wanted: (folder: string) => boolean): boolean => {
  const folder = dirname(path)
  return folder !== path && (wanted(folder) || isBelow(folder, wanted))
}

/** At the top of the repository, or in a folder there. */
const hasFile = (repo: string, name: RegExp) =>
  ['', ...namesIn(repo)].some((folder) => namesIn(join(repo, folder)).some((each) => name.test(each)))

/**
 * Firmware is often built from all sources in C below its folder, so that those of a library inside would be there twice. Copies
 * of other repositories stay beside them: Express, for one, sends no files from below a hidden folder, as that of our data is.
 */
const isLibraryInside = (repo: string) => isBelow(repo, isRepository) && hasFile(repo, /\.(?:c|cc|cpp|h|hpp)$/i)

/** ROS finds packages anywhere in a workspace, which only its folder `src` tells, and builds none when one is there twice. */
const hasPackagesOfRos = (repo: string) => /[\\/]src(?:[\\/]|$)/.test(repo) && hasFile(repo, /^package\.xml$/)

/** Whether copies beside the repository would be in the way. Those in our own data repeat its path, and have theirs beside them. */
const hasNoPlaceBeside = (repo: string) =>
  !isInside(globalPath('worktrees'), repo) &&
  (/[\\/]wp-content(?:[\\/]|$)/.test(repo) ||
    isBelow(repo, takesAllBelow) ||
    isLibraryInside(repo) ||
    hasPackagesOfRos(repo))

/** Not the links to its neighbours, which stay there. */
const holdsCopies = (folder: string) =>
  namesIn(folder).some((name) => lstatSync(join(folder, name), { throwIfNoEntry: false })?.isDirectory())

/** Both places in which worktrees of the repository may lie, or have lain: their conversations are known by them. */
export function worktreesDirsOf(repo: string): [beside: string, away: string] {
  const top = resolve(repo)
  return [`${top}-worktrees`, `${awayFrom(top)}-worktrees`]
}

/**
 * The folder of the panes' copies and of all other worktrees that the application makes: beside the repository, or in our own
 * data where the user may not write there, as in /var/www, or where visitors of a site, his own notes or his builds would get
 * them. Those that lie beside it already stay together.
 */
export function worktreesDirOf(repo: string): string {
  const [beside, away] = worktreesDirsOf(repo)
  if (hasNoPlaceBeside(resolve(repo)) && !holdsCopies(beside)) return away
  return mayWriteIn(existsSync(beside) ? beside : dirname(beside)) ? beside : away
}

/** The repository to which a folder of worktrees belongs, by its path without the ending. */
export function besideWhich(path: string): string {
  const away = globalPath('worktrees')
  if (!isInside(away, path, false)) return path
  const named = path.slice(away.length)
  return platform.isWindows ? named.replace(/^\\([a-z])(?=\\)/i, '$1:') : named
}

const PANES_COPY = /-worktrees[\\/]p-[0-9a-f]{12}(?=[\\/]|$)/i

/** The place in the main folder that a folder in some pane's copy stands for; any other folder as it is. */
export function originOf(folder: string): string {
  const origin = folder.replace(PANES_COPY, '')
  return origin === folder ? folder : besideWhich(origin)
}

/** Tasks have copies too. */
const AGENTS_COPY = /-worktrees[\\/][pt]-[0-9a-f]{12}(?=[\\/]|$)/i

export const isAgentsCopy = (checkout: string): boolean => AGENTS_COPY.test(checkout)

/** Where the main folder has what was written in an agent's copy that has gone; nothing for any other path. */
export function placeAfterCopy(path: string): string | undefined {
  const found = AGENTS_COPY.exec(path)
  if (!found || existsSync(path.slice(0, found.index + found[0].length))) return undefined
  const place = besideWhich(path.replace(AGENTS_COPY, ''))
  // The roles of a team work in copies of its own copy.
  return placeAfterCopy(place) ?? place
}

/**
 * Keeps a commit for the copy on this branch. `edits`: with the user's loose edits that it was last given. `built-on`: with those of
 * them on which the agent's own work is built.
 */
export const refForCopy = (branch: string, kind: 'edits' | 'built-on'): string =>
  `refs/yelto/${kind}/${branch.replace(/^yelto\//, '')}`

/** Whether an agent's copy has the file as the project has had it: then the project's own is the same, or newer. */
async function hasNoWorkIn(path: string, copy: string, repo: string): Promise<boolean> {
  const common = await gitLineOrEmpty(copy, ['merge-base', 'HEAD', await gitLineOrEmpty(repo, ['rev-parse', 'HEAD'])])
  if (!common) return false
  const file = relative(copy, path).replaceAll(sep, '/')
  const changedSince = async (...commits: string[]) =>
    (await gitList(copy, ['diff', '--name-only', '-z', ...commits, '--', file])).length > 0
  const isIn = async (commit: string) =>
    (await gitList(copy, ['ls-tree', '-z', '--name-only', commit, '--', file])).length > 0
  if ((await isIn(common)) && !(await changedSince(common))) return true
  const edits = await referenceAt(copy, refForCopy(await branchOf(copy), 'edits'))
  if (!edits || !(await isIn(edits)) || (await changedSince(edits))) return false
  // They may lie above work of the agent's.
  return !(await changedSince(common, `${edits}^`))
}

/**
 * The file to open where an agent has named one in its copy: the project's own, unless the copy has work in it that the project
 * lacks. What the user corrects in the copy doesn't reach his project.
 */
export async function fileToOpen(path: string): Promise<string> {
  const found = AGENTS_COPY.exec(path)
  if (!found) return path
  const copy = path.slice(0, found.index + found[0].length)
  const place = besideWhich(path.replace(AGENTS_COPY, ''))
  if (!statSync(place, { throwIfNoEntry: false })?.isFile()) return path
  const repo = besideWhich(path.slice(0, found.index))
  const isOwn = (await areSameFiles(path, place)) || (await hasNoWorkIn(path, copy, repo).catch(() => false))
  return isOwn ? fileToOpen(place) : path
}

/**
 * Where files are kept that the application took away. Nothing there is ever removed. Several accounts of one computer may work
 * in the same repository: the first has the folder for itself, and each other one gets its own.
 */
export async function discardDirOf(repo: string): Promise<string> {
  const folder = join(await commonDirOf(repo), 'yelto-discard')
  const account = process.getuid?.()
  const owner = statSync(folder, { throwIfNoEntry: false })?.uid
  return owner === undefined || owner === account || account === undefined ? folder : `${folder}-${account}`
}
