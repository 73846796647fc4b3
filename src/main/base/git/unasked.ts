// What the application may commit without being asked: one rule for the main folder and for the copies of panes and tasks.

import { existsSync, readdirSync } from 'node:fs'
import { lstat, open, readFile, readlink } from 'node:fs/promises'
import { dirname, isAbsolute, join, posix, resolve } from 'node:path'
import { words } from '#shared/base'
import { areSameFiles, firstBytesOf, hasLostName, isInside, isThere } from '#shared/platform'
import {
  findKeys,
  isForLogin,
  isHarmless,
  isSecretFile,
  namesServers,
  passwordsIn,
  passwordsOfServers,
} from '#shared/secrets'
import { buildsIn, isOfBuild } from './builds.ts'
import { DATABASE_HEAD, databaseOf, isOfDatabase } from './databases.ts'
import { commitAsAuthor } from './hook-commits.ts'
import { ignoredAmong, ignoredBefore } from './ignored.ts'
import { gitDirOf, headOf, isAgentsCopy } from './repository.ts'
import { eachRecord, gitList, runGit, runGitOnPaths } from './runner.ts'
import { isLeftBehind, submoduleMerges } from './submodules.ts'
import { addToIndex, changedEntries, filtersOf, fitsOnLine, isBehindLink, replacedByFolders } from './working-tree.ts'

const MB = 1024 * 1024
/** What is larger is data more often than source. */
const FILE_MAX_BYTES = 8 * MB
/** Of all new files together: a commit stays in the history for good. */
const SUM_MAX_BYTES = 64 * MB
/** More are a build or an export, for which the project lacks a rule. */
export const MOST_NEW_FILES = 3000
/** Keys are looked for in what people write by hand. */
const SEARCHED_MAX_BYTES = MB / 4

/** No command line may be longer on Windows. */
const MOST_NAMED = 100

/**
 * ICloud adds a number to what it takes for a second folder, as to packages that are installed anew: "node_modules 2". Folders like
 * "Build 2" and "Coverage 2026" people have themselves.
 */
const usualName = (name: string) => name.toLowerCase().replace(/^(?!build|coverage)(.+) \d{1,2}$/, '$1')
const DEPENDENCIES = new Set(words('node_modules .git .svn .hg .ssh .aws .vs .venv venv __pycache__ .next .cache'))
/** What a program has put there, or git itself: often tens of thousands of files. */
export const isDependencyFolder = (name: string): boolean => DEPENDENCIES.has(usualName(name))
const OUTPUTS = words('dist build coverage')
/** Dependencies, outputs and private folders. */
export const OUTPUT_FOLDERS: readonly string[] = [...DEPENDENCIES, ...OUTPUTS]
export const isOutputFolder = (name: string): boolean => OUTPUT_FOLDERS.includes(usualName(name))
export const BUILT = 'похоже на сборку'
const TEST_REPORT = /(?:^|\/)(?:allure-(?:results|report)|playwright-report|blob-report|(test-results))\/$/i
const SOURCE = /\.(?:[cm]?[jt]sx?|vue|svelte|astro|py|rb|php|cs|java|kt|go|dart)$/i
/**
 * Of Playwright and Allure: each run of the tests writes them anew, with pictures and films. A site may have a page of the last
 * name, though, and then its sources lie there.
 */
function isTestReport(dir: string, folder: string): boolean {
  const found = TEST_REPORT.exec(folder)
  if (!found?.[1]) return found !== null
  const place = join(dir, folder)
  return existsSync(place) && !readdirSync(place).some((name) => SOURCE.test(name))
}

const PERSONAL =
  /(?:^|\/)(?:\.DS_Store|~\$[^/]*|\.~lock\.[^/]*#|CLAUDE\.local\.md|AGENTS\.override\.md|\.(?:vagrant|kitchen)\/.*|\.claude\/(?:settings\.local\.json|worktrees\/.*|[^/]*\.lock))$/i
/**
 * For this user, his Finder, Office, virtual machines and agents alone: agents' settings name each command that he has allowed,
 * some with a password.
 */
export const isPersonalFile = (path: string): boolean => PERSONAL.test(path)

export interface LeftOut {
  /** A folder ends with a slash. */
  path: string
  reason: string
  /** Belongs into no commit, whoever makes it: git may be told to ignore it. */
  isPrivate?: boolean
}

export interface Committable {
  /** changed, new and deleted files */
  paths: string[]
  /** the new ones among them */
  added: ReadonlySet<string>
  /** those that are in the index as they are to be committed */
  staged: ReadonlySet<string>
  /** how many new files there are that would fit one by one */
  newFiles: number
  left: LeftOut[]
}

interface NewFile {
  path: string
  /** the folder that stays out as a whole when all is too much */
  group: string
  size: number
}

export const isMerging = async (dir: string): Promise<boolean> => isThere(join(await gitDirOf(dir), 'MERGE_HEAD'))

/** The folders of a path, from the top. */
function* foldersOf(path: string): Generator<string> {
  for (let at = path.indexOf('/'); at >= 0; at = path.indexOf('/', at + 1)) yield path.slice(0, at + 1)
}

/** The new files with their folders. Git's status names a folder in which all is new only as a whole. */
async function newFilesOf(dir: string, named: readonly string[], left: LeftOut[]): Promise<NewFile[]> {
  const roots = new Set(named.filter((path) => path.endsWith('/')))
  /** Thousands of files may lie in one folder. */
  const known = new Map<string, boolean>()
  const look = (folder: string) =>
    isOutputFolder(posix.basename(folder)) || isTestReport(dir, folder) || isOfBuild(join(dir, folder))
  const isOutput = (folder: string) => {
    const answer = known.get(folder) ?? look(folder)
    known.set(folder, answer)
    return answer
  }
  const outputs = new Set([...roots].filter(isOutput))
  const files: NewFile[] = []
  const take = (path: string) => {
    let group = ''
    for (const folder of foldersOf(path)) {
      if (roots.has(folder)) group = folder
      // One that holds tracked files is no output, whatever its name.
      if (!group) continue
      if (isOutput(folder)) return void outputs.add(folder)
    }
    if (isOfBuild(join(dir, path))) return void left.push({ path, reason: BUILT, isPrivate: true })
    files.push({ path, group: group || path.slice(0, path.lastIndexOf('/') + 1) || path, size: 0 })
  }
  for (const path of named) if (!roots.has(path)) take(path)
  const within = [...roots].filter((folder) => !outputs.has(folder))
  for (let at = 0; at < within.length; at += MOST_NAMED) {
    const listing = ['ls-files', '--others', '--exclude-standard', '-z', '--', ...within.slice(at, at + MOST_NAMED)]
    await eachRecord(dir, listing, (path) => path && take(path))
  }
  for (const path of outputs) {
    const areDependencies = isDependencyFolder(posix.basename(path))
    const isPrivate = areDependencies || isOfBuild(join(dir, path))
    const made = TEST_REPORT.test(path) ? 'отчёты тестов' : BUILT
    left.push({ path, reason: areDependencies ? 'зависимости' : made, ...(isPrivate && { isPrivate }) })
  }
  return files
}

async function isSecretIn(dir: string, path: string): Promise<boolean> {
  if (namesServers(path)) return hasNewKey(dir, path, true)
  if (!isSecretFile(path)) return false
  const entry = await lstat(join(dir, path)).catch(() => undefined)
  const isToldByHead = /\.(?:key|session)$/i.test(path)
  if (!entry?.isFile() || (entry.size > SEARCHED_MAX_BYTES && !isToldByHead)) return true
  const file = join(dir, path)
  const content = isToldByHead ? firstBytesOf(file, DATABASE_HEAD.length) : readFile(file)
  const text = await content.then((bytes) => bytes.toString('latin1')).catch(() => undefined)
  return text === undefined || !isHarmless(path, text, isAgentsCopy(dir))
}

const SKILLS = /(?:^|\/)\.(?:agents|claude)(?:\/skills(?:\/[^/]+)?)?\/?$/i

/** Skills of agents in a repository of their own, or behind a link out of this one: no commit can hold them. */
async function areSkillsOfOthers(dir: string, path: string): Promise<boolean> {
  const place = join(dir, path)
  const entry = SKILLS.test(path) ? await lstat(place).catch(() => undefined) : undefined
  if (entry?.isSymbolicLink()) return !isInside(dir, resolve(dirname(place), await readlink(place)))
  return entry?.isDirectory() === true && isThere(join(place, '.git'))
}

/** Why a new file stays out, as far as its own content doesn't matter. */
async function reasonAgainst(dir: string, file: NewFile, original = dir): Promise<Omit<LeftOut, 'path'> | undefined> {
  const { path } = file
  const areOthers = await areSkillsOfOthers(dir, path)
  // Those that only a copy has are its agent's work, of which somebody must hear.
  const privately = areOthers && (await areSkillsOfOthers(original, path)) ? { isPrivate: true } : {}
  if (path.endsWith('/')) return { reason: 'отдельный репозиторий', ...privately }
  if (areOthers) return { reason: 'ссылка наружу', ...privately }
  if (isPersonalFile(path)) return { reason: 'личные настройки', isPrivate: true }
  if (await isSecretIn(dir, path)) return { reason: 'похоже на секрет', isPrivate: true }
  if (databaseOf(path) !== path) return { reason: 'база данных', isPrivate: true }
  // Whether his own belongs into git only the user knows. One that an agent has made may be what it was asked for.
  if (original !== dir && (await isOfDatabase(dir, path))) return { reason: 'база данных' }
  const entry = await lstat(join(dir, path)).catch(() => undefined)
  if (entry?.isSymbolicLink() && isAbsolute(await readlink(join(dir, path)))) return { reason: 'ссылка наружу' }
  file.size = entry?.size ?? 0
  return undefined
}

/** Leaves out the largest folders until nobody would have to be asked about the rest. */
function withinLimits(files: readonly NewFile[], left: LeftOut[]): string[] {
  const groups = new Map<string, { path: string; paths: string[]; bytes: number }>()
  for (const { path, group, size } of files) {
    const found = groups.get(group) ?? { path: group, paths: [], bytes: 0 }
    found.paths.push(path)
    found.bytes += size
    groups.set(group, found)
  }
  const weightOf = (count: number, bytes: number) => Math.max(count / MOST_NEW_FILES, bytes / SUM_MAX_BYTES)
  const kept = [...groups.values()].sort(
    (a, b) => weightOf(a.paths.length, a.bytes) - weightOf(b.paths.length, b.bytes),
  )
  // Nothing is summed up anew for each group: there may be tens of thousands.
  let count = files.length
  let bytes = files.reduce((sum, { size }) => sum + size, 0)
  while (weightOf(count, bytes) > 1) {
    const largest = kept.pop()!
    count -= largest.paths.length
    bytes -= largest.bytes
    left.push({
      path: largest.path,
      reason: `слишком много: новых файлов ${largest.paths.length}, ${Math.ceil(largest.bytes / MB)} МБ`,
    })
  }
  return kept.flatMap(({ paths }) => paths)
}

/** Git would take none of the others with it. Programs on Windows lock what they have open, and containers leave files of root's. */
async function isUnreadable(file: string): Promise<boolean> {
  const entry = await lstat(file).catch(() => undefined)
  if (!entry?.isFile()) return false
  return open(file).then(
    (handle) => handle.close().then(() => false),
    () => true,
  )
}

/** In a tracked file a key counts only when it is new there: what the history has is published with it anyway. */
async function hasNewKey(dir: string, path: string, isNew: boolean): Promise<boolean> {
  const entry = await lstat(join(dir, path)).catch(() => undefined)
  if (!entry?.isFile() || entry.size > SEARCHED_MAX_BYTES) return false
  const keys = findKeys(await readFile(join(dir, path), 'latin1').catch(() => ''), path)
  if (keys.length === 0 || isNew) return keys.length > 0
  const before = findKeys(await runGit(dir, ['cat-file', 'blob', `HEAD:${path}`]).catch(() => ''), path)
  return keys.some((key) => !before.includes(key))
}

/** Whether a release can take out of the file what the user has written there, because the agent's changes lie elsewhere. */
async function isWrittenApart(dir: string, path: string, original: string): Promise<boolean> {
  const tip = await runGit(original, ['rev-parse', 'HEAD'])
  const edit = await runGit(dir, ['diff-tree', '-p', '-U1', '--no-renames', tip.trim(), 'HEAD', '--', path])
  return runGit(dir, ['apply', '--check', '--reverse', '-'], { input: edit }).then(
    () => true,
    () => false,
  )
}

/**
 * The agent has written down the password to a server. That of the user himself is in the copy's last commit, and his agents need
 * it: there it only counts when a release would take it along.
 */
async function hasNewPassword(dir: string, path: string, original = dir): Promise<boolean> {
  const entry = await lstat(join(dir, path)).catch(() => undefined)
  if (!entry?.isFile() || entry.size > SEARCHED_MAX_BYTES) return false
  const passwords = passwordsOfServers(await readFile(join(dir, path), 'latin1').catch(() => ''), path)
  const isMissingIn = async (checkout: string) => {
    const committed = await runGit(checkout, ['cat-file', 'blob', `HEAD:${path}`]).catch(() => '')
    // Also where no address stood beside it then.
    return passwords.some((password) => !committed.includes(password))
  }
  if (passwords.length === 0 || (await isMissingIn(dir))) return passwords.length > 0
  return original !== dir && (await isMissingIn(original)) && !(await isWrittenApart(dir, path, original))
}

/**
 * The agent has put a password where the `original` has an example in git. That of the user himself is in the copy's last commit,
 * out of which a release takes it.
 */
async function isFilledIn(dir: string, path: string, original: string): Promise<boolean> {
  if (!isForLogin(path)) return false
  const own = passwordsIn(path, await readFile(join(dir, path), 'latin1').catch(() => ''))
  if (own.length === 0) return false
  const committedIn = async (checkout: string) =>
    passwordsIn(path, await runGit(checkout, ['cat-file', 'blob', `HEAD:${path}`]).catch(() => ''))
  const before = await committedIn(dir)
  return own.some((password) => !before.includes(password)) && (await committedIn(original)).length === 0
}

/** By sops, Ansible Vault or git-crypt. */
const ENCRYPTED = String.raw`ENC\[AES256_GCM,|^\$ANSIBLE_VAULT;|GITCRYPT`

/** Those that git stores by way of a filter which it has: `git-crypt lock` takes its own away, also from other worktrees. */
async function withKnownFilter(dir: string, paths: readonly string[]): Promise<Set<string>> {
  const filters = await filtersOf(dir, paths)
  if (filters.size === 0) return new Set()
  const set = ['config', '-z', '--name-only', '--get-regexp', String.raw`^filter\..*\.(clean|process)$`]
  const known = await gitList(dir, set).catch((): string[] => []) // there may be none
  const isKnown = (filter = '') => ['clean', 'process'].some((way) => known.includes(`filter.${filter}.${way}`))
  return new Set(paths.filter((path) => isKnown(filters.get(path))))
}

/**
 * Those of the changed files that lie open now: an agent was stopped while it edited them, say. No form tells a password in them.
 * Where a filter stores them, it encrypts them itself, and it would take minutes for what git-lfs has.
 */
async function decryptedIn(dir: string, changed: readonly string[]): Promise<Set<string>> {
  const filtered = await withKnownFilter(dir, changed)
  const plain: string[] = []
  for (const path of changed) {
    const entry = filtered.has(path) ? undefined : await lstat(join(dir, path)).catch(() => undefined)
    // Git reads both versions whole, at each message to an agent.
    if (entry?.isFile() && entry.size <= FILE_MAX_BYTES) plain.push(path)
  }
  const which = words('diff-index --name-only -z --no-renames --diff-filter=M --pickaxe-regex')
  const found = new Set<string>()
  for (let at = 0; at < plain.length; at += MOST_NAMED) {
    const asked = [`-S${ENCRYPTED}`, 'HEAD', '--', ...plain.slice(at, at + MOST_NAMED)]
    const paths = await gitList(dir, [...which, ...asked]).catch(() => []) // there may be no commit
    for (const path of paths) {
      if (!new RegExp(ENCRYPTED, 'm').test(await readFile(join(dir, path), 'latin1'))) found.add(path)
    }
  }
  return found
}

/** Another checkout has the very same file in this place. */
export const isSameIn = (original: string, dir: string, path: string): Promise<boolean> =>
  areSameFiles(join(original, path), join(dir, path))

/** Git should be told to ignore the file, whoever has it. */
export const isPrivateFile = async (dir: string, path: string, builtPlace = buildsIn(dir)): Promise<boolean> =>
  path.split('/').some(isDependencyFolder) ||
  (await builtPlace(path)) !== undefined ||
  isPersonalFile(path) ||
  (await areSkillsOfOthers(dir, path)) ||
  databaseOf(path) !== path ||
  isSecretIn(dir, path)

/** The new files that the last commit has under names which are gone now. Held back, they would be lost by the move. */
async function movedIn(dir: string, files: readonly NewFile[], isAnyGone: boolean): Promise<Set<string>> {
  if (files.length === 0 || !isAnyGone) return new Set()
  const gone = await gitList(dir, ['diff-index', '-z', '--no-renames', '--diff-filter=D', 'HEAD', '--']).catch(() => [])
  const ids = new Set(
    gone.filter((record, at) => at % 2 === 0 && record.startsWith(':100')).map((record) => record.split(' ')[2]),
  )
  if (ids.size === 0) return new Set()
  const sizes = await runGit(dir, ['cat-file', '--batch-check=%(objectsize)'], { input: `${[...ids].join('\n')}\n` })
  const known = sizes.split('\n').map(Number)
  // On the disk a text may be longer: by its line ends at most twice as long.
  const isLike = (size: number) => known.some((before) => before <= size && size <= 2 * before)
  const paths: string[] = []
  const unlike: string[] = []
  for (const { path } of files) {
    // Git ends at what is no file.
    const entry = fitsOnLine(path) ? await lstat(join(dir, path)).catch(() => undefined) : undefined
    if (!entry?.isFile() || entry.size === 0 || (await isUnreadable(join(dir, path)))) continue
    const mayBe = entry.size <= SEARCHED_MAX_BYTES || isLike(entry.size)
    ;(mayBe ? paths : unlike).push(path)
  }
  // To read data for a training takes minutes. What git-lfs has is committed in any case.
  for (const [path, filter] of await filtersOf(dir, unlike)) if (filter !== 'lfs') paths.push(path)
  const input = paths.map((path) => `${path}\n`).join('')
  const found = (await runGit(dir, ['hash-object', '--stdin-paths'], { input })).split('\n')
  return new Set(paths.filter((_, at) => ids.has(found[at])))
}

/** The project's files that the copy's own commits have deleted. Put back since, they are no new ones of the user's. */
async function deletedIn(copy: string, original: string): Promise<Set<string>> {
  const range = `${await headOf(original)}...HEAD`
  const listing = ['diff', '--name-only', '--no-renames', '--diff-filter=D', '-z', range, '--']
  return new Set(await gitList(copy, listing).catch(() => [])) // there may be no common commit
}

/**
 * What of a working tree's changes may be committed unasked, and what stays out for which reason. A copy has the data of its
 * `original` too, which stays out also when the copy's own rules have changed, and so does a new file that both have.
 */
export async function committable(dir: string, original?: string): Promise<Committable> {
  const merging = await isMerging(dir)
  const entries = await changedEntries(dir, '--untracked-files=normal', '--ignore-submodules=dirty')
  // What a merge has brought into the index is in the history already.
  const isNew = ({ letters }: { letters: string }) => letters === '??' || (letters.includes('A') && !merging)
  const left: LeftOut[] = []
  const named = entries.filter(isNew).map(({ path }) => path)
  // Git's status names no new folder in the place of a file.
  const gone = entries.filter(({ letters }) => letters[1] === 'D').map(({ path }) => path)
  for (const path of await replacedByFolders(dir, gone)) named.push(`${path}/`)
  const files: NewFile[] = []
  const listed: NewFile[] = []
  const deleted = original && named.length > 0 ? await deletedIn(dir, original) : new Set()
  for (const file of await newFilesOf(dir, named, left)) {
    const mayBeGiven = original && !deleted.has(file.path) && !(await isBehindLink(original, file.path))
    // Given to the copy, such a file is for the user to commit.
    if (!mayBeGiven || !(await isSameIn(original, dir, file.path))) listed.push(file)
  }
  const isAnyGone = entries.some(({ letters }) => letters.includes('D'))
  const moved = await movedIn(dir, listed, isAnyGone)
  const found = listed.filter(({ path }) => !moved.has(path))
  const names = found.map(({ path }) => path)
  const ignored = new Set(
    original ? [...(await ignoredAmong(original, names)), ...(await ignoredBefore(dir, names))] : [],
  )
  for (const file of found) {
    const against = await reasonAgainst(dir, file, original)
    if (against) left.push({ path: file.path, ...against })
    else if (!ignored.has(file.path)) files.push(file)
  }
  const ignoredFolders = new Set(found.filter(({ path }) => ignored.has(path)).map(({ group }) => group))
  left.push(...[...ignoredFolders].map((path) => ({ path, reason: 'в проекте не под Git' })))
  const filters = await filtersOf(
    dir,
    files.map(({ path }) => path),
  )
  // Git keeps only their digests: git-lfs has the files.
  for (const file of files) if (filters.get(file.path) === 'lfs') file.size = 0
  const isLarge = ({ size }: NewFile) => size > FILE_MAX_BYTES
  left.push(...files.filter(isLarge).map(({ path }) => ({ path, reason: `больше ${FILE_MAX_BYTES / MB} МБ` })))
  const fitting = files.filter((file) => !isLarge(file))
  const added = new Set([...withinLimits(fitting, left), ...moved])

  const paths: string[] = []
  const changed = entries.filter((entry) => !isNew(entry)).map(({ path }) => path)
  const unreadable = new Set<string>()
  for (const path of [...added, ...changed]) if (await isUnreadable(join(dir, path))) unreadable.add(path)
  const readable = changed.filter((path) => !unreadable.has(path))
  const decrypted = merging ? new Set() : await decryptedIn(dir, readable)
  // What the user has filled in himself his agents need too, and no release takes it along.
  const hasNewSecret = async (path: string) =>
    (await hasNewKey(dir, path, added.has(path))) ||
    ((original !== undefined || isAgentsCopy(dir)) && (await hasNewPassword(dir, path, original))) ||
    (original !== undefined && (await isFilledIn(dir, path, original)))
  // What was taken out of git and is still on the disk is among both. A file comes before what is in the folder in its place.
  for (const path of [...new Set([...added, ...changed])].sort()) {
    if (unreadable.has(path)) left.push({ path, reason: 'не читается' })
    else if (original && (await isLeftBehind(dir, path))) {
      const [merge] = await submoduleMerges(dir, [path], 'HEAD')
      left.push({ path, reason: `подмодуль отстал от проекта, сначала обнови его${merge ? `: ${merge}` : ''}` })
    } else if (decrypted.has(path)) left.push({ path, reason: 'был зашифрован, сейчас открыт' })
    else if (!merging && !moved.has(path) && (await hasNewSecret(path)))
      left.push({ path, reason: 'внутри ключ, токен или пароль' })
    else paths.push(path)
  }
  const staged = new Set(entries.filter(({ letters }) => letters[1] === ' ').map(({ path }) => path))
  return { paths, added, staged, newFiles: fitting.length, left }
}

const MOST_TOLD = 6

/** For the user and for agents. */
export function sayLeftOut(left: readonly LeftOut[]): string {
  const told = left.slice(0, MOST_TOLD).map(({ path, reason }) => `${path} (${reason})`)
  return [...told, ...(left.length > MOST_TOLD ? [`и ещё ${left.length - MOST_TOLD}`] : [])].join(', ')
}

/**
 * Commits all that may be committed unasked, and answers what stays out. A merge that was left open is concluded. `commit`:
 * git's command for it, with options.
 */
export async function commitUnasked(
  dir: string,
  message: string,
  original?: string,
  commit: readonly string[] = ['commit'],
): Promise<{ committed: boolean; left: LeftOut[] }> {
  const merging = await isMerging(dir)
  const { paths, staged, left } = await committable(dir, original)
  const fits = new Set(paths)
  const loose: string[] = []
  for (const path of paths) {
    // What was taken out of git may still be on the disk.
    if (staged.has(path)) continue
    // Only who adds all can take the file along.
    if (hasLostName(join(dir, path))) left.push({ path, reason: 'имя не в UTF-8' })
    else loose.push(path)
  }
  if (loose.length > 0) await addToIndex(dir, loose)
  const inIndex = merging ? [] : await gitList(dir, ['diff', '--cached', '--name-only', '--no-renames', '-z'])
  // The agent may have put into the index what stays out.
  const out = inIndex.filter((path) => !fits.has(path))
  if (out.length > 0) await runGitOnPaths(dir, ['reset', '-q'], out)
  const committed = merging || inIndex.length > out.length
  if (committed) await commitAsAuthor(dir, [...commit, '-q', '-m', message])
  return { committed, left }
}
