import { existsSync } from 'node:fs'
import { chmod, cp, lstat, mkdir, readdir, realpath, rename, rm, stat, statfs } from 'node:fs/promises'
import { dirname, join, relative, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { readOptional } from '#main/base/platform'
import { fmtSize, type Result } from '#shared/base'
import { isInside, isThere, namesIn, pathKey, platform, renameWithRetry, writeIfMissing } from '#shared/platform'
import {
  type CreatedWorktree,
  type CreatedWorktrees,
  isTaskWorktree,
  MAX_WORKTREES,
  namedFiles,
  partOf,
  type RemovalCheck,
  type WorkspaceGitInfo,
  type WorktreeItem,
  type WorktreeList,
  type WorktreeOrder,
  type WorktreeRemoval,
  worktreeBranch,
} from '#shared/project/git'
import { guardFor, WITHOUT_LFS_SERVER } from './guard.ts'
import { leadHooksBack, leadSettingsBack } from './hooks.ts'
import { linkFoundAbove, linkNeighbours } from './neighbours.ts'
import { requireNoObstacle } from './obstacles.ts'
import { requireOwnRepository } from './ownership.ts'
import { spawnGit, TIMED_OUT } from './process.ts'
import {
  branchOf,
  commonDirOf,
  gitDirOf,
  headOf,
  prefixOf,
  projectTopOrNone,
  tableIn,
  topLevelOrNone,
  worktreesDirOf,
} from './repository.ts'
import { briefFailure, gitFailure, gitLine, gitLineOrEmpty, runGit, runGitWithHooks } from './runner.ts'
import { fillSubmodules, requireKnownSubmodules } from './submodules.ts'
import { changedEntries, filesOf, SAFE_WRITE } from './working-tree.ts'

/** Programs that were just closed may still hold files of the folder. */
const REMOVE_AGAIN_MS = 450
/** The rest is for whatever else runs on this machine. */
const MOST_OF_FREE_SPACE = 0.9
const FACTS_AT_ONCE = 256
const NO_REPOSITORY =
  'Папка воркспейса не является git-репозиторием. Попросите агента: «Выполни git init в папке проекта и сделай первый коммит». ' +
  'Если репозитории лежат внутри неё, откройте нужный отдельным воркспейсом.'
const NO_COMMITS = 'В репозитории ещё нет ни одного коммита — сначала сделайте первый коммит, потом worktree.'

const gitError = (error: unknown) => briefFailure(error, 4, 400)

async function requireTopLevel(root: string): Promise<string> {
  if (!root.trim()) throw new Error('У воркспейса не задана папка.')
  const top = await projectTopOrNone(root.trim())
  if (!top) throw new Error(NO_REPOSITORY)
  return top
}

export async function getGitInfo(root: string): Promise<WorkspaceGitInfo> {
  try {
    const toplevel = await requireTopLevel(root)
    const [branch, head] = await Promise.all([branchOf(toplevel), headOf(toplevel)])
    const facts = { toplevel, branch: branch || 'HEAD', hasCommits: !!head, worktreesDir: worktreesDirOf(toplevel) }
    return { repo: true, ...facts, ...(!head && { message: NO_COMMITS }) }
  } catch (error) {
    return { repo: false, message: gitError(error) }
  }
}

function parseWorktrees(lines: readonly string[]): WorktreeItem[] {
  const items: WorktreeItem[] = []
  for (const line of lines) {
    const [name = ''] = line.split(' ', 1)
    const value = line.slice(name.length + 1)
    const item = items.at(-1)
    if (name === 'worktree') items.push({ path: value, branch: '', isMain: !item, detached: false, locked: false })
    else if (!item) continue
    else if (name === 'HEAD') item.head = value
    else if (name === 'branch') item.branch = value.replace(/^refs\/heads\//, '')
    else if (name === 'detached' || name === 'locked') item[name] = true
  }
  return items
}

/** The main working folder comes first. Never rejects. */
export async function listWorktrees(root: string): Promise<WorktreeList> {
  let toplevel: string | undefined
  try {
    toplevel = await requireTopLevel(root)
    const list = ['worktree', 'list', '--porcelain']
    // Before 2.36 git has no -z here.
    const exact = await runGit(toplevel, [...list, '-z']).catch(() => undefined)
    const lines = exact?.split('\0') ?? (await runGit(toplevel, list)).split(/\r?\n/)
    return { ok: true, toplevel, items: parseWorktrees(lines) }
  } catch (error) {
    return { ok: false, toplevel, items: [], error: gitError(error) }
  }
}

/**
 * Where in a folder git knows worktrees of the repository, also such as are gone by now. By git's own files: this is asked with
 * each message to an agent.
 */
export async function worktreesWithin(repo: string, folder: string): Promise<string[]> {
  const known = join(await commonDirOf(repo), 'worktrees')
  // Git notes the place without links.
  const top = await realpath(folder).catch(() => folder)
  const found: string[] = []
  for (const name of namesIn(known)) {
    const link = (await readOptional(join(known, name, 'gitdir')))?.trim()
    const place = link && dirname(resolve(known, name, link))
    if (place && isInside(top, place, false)) found.push(join(folder, relative(top, place)))
  }
  return found
}

/** Whoever may not look into the project may not look into its copies either. */
async function makeCopiesFolder(repo: string, folder: string): Promise<void> {
  try {
    const { mode } = await stat(repo)
    await mkdir(folder, { recursive: true, mode: 0o700 | (mode & 0o077) })
  } catch (error) {
    throw new Error(`Не удалось создать папку для worktree: ${gitError(error)}`)
  }
}

/** The copies of a submodule lie in the project around it, for which they are no new files. */
async function hideFromProjectAround(folder: string): Promise<void> {
  let above = folder
  while (!existsSync(join(above, '.git')) && dirname(above) !== above) above = dirname(above)
  // Only git tells whether that is a repository.
  if (dirname(above) === above || !(await topLevelOrNone(folder).catch(() => ''))) return
  await writeIfMissing(join(folder, '.gitignore'), '*\n').catch(() => {}) // they then show there as new files
}

/** By the files as they are, also those of submodules: of those in git-lfs git itself has only some lines. */
async function sizeOf(repo: string): Promise<number> {
  const paths = (await filesOf(repo).catch(() => [])).map((path) => join(repo, path)) // a bare one has no files
  let bytes = 0
  for (let at = 0; at < paths.length; at += FACTS_AT_ONCE) {
    const some = paths.slice(at, at + FACTS_AT_ONCE)
    const facts = await Promise.all(some.map((path) => lstat(path).catch(() => undefined)))
    for (const [nth, entry] of facts.entries()) {
      if (entry?.isFile()) bytes += entry.size
      else if (entry?.isDirectory() && existsSync(join(some[nth]!, '.git'))) bytes += await sizeOf(some[nth]!)
    }
  }
  return bytes
}

/** On a full disk the user's own programs fail too. */
async function requireRoom(repo: string, folder: string): Promise<void> {
  const disk = await statfs(folder).catch(() => undefined)
  // Some file systems don't tell, and seem to have no room at all.
  if (!disk || disk.blocks === 0) return
  const [needed, free] = [await sizeOf(repo), disk.bavail * disk.bsize]
  if (needed <= free * MOST_OF_FREE_SPACE) return
  throw new Error(`Для копии проекта нужно ${fmtSize(needed)}, а на диске свободно ${fmtSize(free) || '0 КБ'}.`)
}

/**
 * What the user has left on the server of git-lfs stays there: a copy of the main folder's commit gets what that has. The files
 * of other commits he may never have needed.
 */
async function lfsSettings(repo: string, commit: string): Promise<string[]> {
  const head = await headOf(repo)
  const isNamed = /^[0-9a-f]{40,64}$/.test(commit)
  const wanted = isNamed ? commit : await gitLineOrEmpty(repo, ['rev-parse', '--verify', '-q', `${commit}^{commit}`])
  if (wanted !== head) return []
  return WITHOUT_LFS_SERVER.flatMap(([key, value]) => ['-c', `${key}=${value}`])
}

const keysIn = (gitDir: string) => join(gitDir, 'git-crypt')

/** git-crypt looks for its keys in git's folder for the worktree, where git puts none. */
export async function bringKeysOfGitCrypt(copy: string): Promise<void> {
  const keys = keysIn(await commonDirOf(copy))
  // No link: whoever locks the worktree would delete the keys of the project.
  if (await isThere(keys)) await cp(keys, keysIn(await gitDirOf(copy)), { recursive: true })
}

/** The keys have to be there before the first file. Until the last one is, the worktree is locked, as git itself does it. */
async function addDecrypted(repo: string, copy: string, settings: readonly string[], options: readonly string[]) {
  await runGit(repo, ['worktree', 'add', '-q', '--no-checkout', ...options])
  try {
    await runGit(repo, ['worktree', 'lock', '--reason', 'initializing', copy])
    await bringKeysOfGitCrypt(copy)
    await runGit(copy, [...settings, 'reset', '-q', '--hard', '--no-recurse-submodules'], { long: true })
    await runGit(repo, ['worktree', 'unlock', copy])
  } catch (error) {
    await runGit(repo, ['worktree', 'remove', '--force', '--force', '--', copy], { long: true }).catch(() => {}) // it stays locked
    throw error
  }
  // For the project's hook.
  await runGitWithHooks(copy, ['checkout', '-q'])
}

/**
 * Runs `git worktree add` with these options, of which the copy's path is one, and its branch or commit the last. The project's
 * hook for checkouts runs when the copy is whole: one that fails there, for want of installed packages, say, takes nothing away
 * from it. Its submodules are those of the main folder.
 */
export async function addWorktree(repo: string, copy: string, options: readonly string[]): Promise<void> {
  await makeCopiesFolder(repo, dirname(copy))
  await hideFromProjectAround(dirname(copy))
  await requireRoom(repo, dirname(copy))
  const settings = [...SAFE_WRITE, ...(await lfsSettings(repo, options.at(-1) ?? ''))]
  try {
    if (await isThere(keysIn(await commonDirOf(repo)))) await addDecrypted(repo, copy, settings, options)
    else await runGitWithHooks(repo, [...settings, 'worktree', 'add', '-q', ...options])
  } catch (error) {
    const { items } = await listWorktrees(repo)
    const made = items.find(({ path }) => pathKey(path) === pathKey(copy))
    if (made?.locked && gitFailure(error) === TIMED_OUT) {
      // Git had no time to take away its half, which may be gigabytes. Twice, since that is locked.
      await runGit(repo, ['worktree', 'remove', '--force', '--force', '--', copy], { long: true }).catch(() => {})
    }
    if (!made || made.locked || !existsSync(copy)) throw error
    console.warn(`[git] копия ${copy} готова, но хук проекта завершился с ошибкой: ${gitError(error)}`)
  }
  await fillSubmodules({ from: repo, to: copy }).catch((error: unknown) =>
    console.warn(`[git] копия ${copy} без подмодулей: ${gitError(error)}`),
  )
  await linkNeighbours(repo, copy)
  await linkFoundAbove(repo, copy)
}

/** The endings of folders that are on their way out. Git knows them no more, and nobody takes them for copies. */
const GONE = /\.gone-\d{13}$/
const goneFrom = (path: string) => `${path}.gone-${Date.now()}`

/** Go makes the folders of the modules that it fetches read-only. */
async function makeWritable(folder: string): Promise<void> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ parentPath, name }) => join(parentPath, name))
  for (const each of folders) await chmod(each, 0o700)
}

/** What can't be deleted now, such as files of root, is tried again with the next worktree that goes from there. */
async function deleteGone(repo: string, folder: string): Promise<void> {
  const common = await commonDirOf(repo)
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (entry.isFile() || !GONE.test(entry.name)) continue
    const gone = join(folder, entry.name)
    // There may be a hundred thousand files, so git does it in its own process. Without an index all are new ones to it.
    const clean = [`--git-dir=${common}`, `--work-tree=${gone}`, ...SAFE_WRITE, 'clean', '-ffdxq']
    const options = { env: { GIT_INDEX_FILE: `${gone}.index` }, long: true }
    // Packages that are a link to others leave those alone. The next step tells what is left.
    if (entry.isDirectory()) await spawnGit(gone, clean, options, await guardFor(repo)).catch(() => {})
    const remove = () => rm(gone, { recursive: true, force: true })
    await remove()
      .catch(() => makeWritable(gone).then(remove))
      .catch((error) => console.warn(`[git] осталось ${gone}:`, error))
  }
}

/** Never rejects: the folders that they name have gone already. */
async function freeProject(repo: string, copy: string) {
  const tell = (error: unknown) => console.warn('[git] хуки и настройки не проверены:', error)
  await leadHooksBack(repo, copy).catch(tell)
  await leadSettingsBack(repo, copy).catch(tell)
}

/** The names of the programs that would fail without the copy, such as a training in tmux whose pane is closed. */
export async function programsIn(copy: string): Promise<string[]> {
  const look = async () => (await platform.programsIn?.(copy)) ?? []
  if ((await look()).length === 0) return []
  await pause(REMOVE_AGAIN_MS)
  return [...new Set((await look()).map(({ name }) => name))]
}

const inUse = (copy: string, names: readonly string[] = []) =>
  `Копия занята. Закройте программы, которые работают в ${copy}${names.length > 0 ? ` (${namedFiles(names)})` : ''}, и повторите.`

/** Windows refuses by itself, while other systems take the folder away below its programs. */
export async function requireUnused(copy: string): Promise<void> {
  const names = await programsIn(copy)
  if (names.length > 0) throw new Error(inUse(copy, names))
}

/** Takes folders that git ignores out of a copy: all of them as a whole, or none. */
export async function removeIgnored(repo: string, copy: string, paths: readonly string[]): Promise<void> {
  await requireUnused(copy)
  const taken: (readonly [place: string, gone: string])[] = []
  try {
    for (const [at, path] of paths.entries()) {
      const [place, gone] = [join(copy, path), goneFrom(`${copy}.${at}`)]
      await rename(place, gone)
      taken.push([place, gone])
    }
  } catch (error) {
    for (const [place, gone] of taken) await rename(gone, place)
    throw error
  }
  await freeProject(repo, copy)
  await deleteGone(repo, dirname(copy))
}

/** Throws for what is no worktree of the repository, for a locked one, and, unless forced, for one with work in it. */
async function requireRemovable(repo: string, copy: string, force: boolean): Promise<void> {
  const gitDir = await realpath(await gitDirOf(copy))
  if (!existsSync(join(copy, '.git')) || !isInside(join(await commonDirOf(repo), 'worktrees'), gitDir)) {
    throw new Error(`Папка ${copy} — не рабочая копия этого репозитория.`)
  }
  if (existsSync(join(gitDir, 'locked'))) {
    throw new Error(`Копия защищена от удаления. Снимите защиту в терминале: git worktree unlock "${copy}"`)
  }
  if (force) return
  const submodules = await requireKnownSubmodules({ from: copy, to: repo })
  const changed = await changedEntries(copy, '--untracked-files=normal', '--ignore-submodules=dirty')
  const lost = changed.filter(({ letters, path }) => letters !== ' M' || !submodules.includes(path))
  if (lost.length === 0) return
  throw new Error(`В копии есть незакоммиченные изменения: ${namedFiles(lost.map(({ path }) => path))}.`)
}

/**
 * The folder goes as a whole, or stays as it is. Git itself would delete file by file, stop at one that it can't delete, and
 * forget the worktree all the same: the rest would pass for a copy in which an agent has deleted files.
 */
async function removeCheckout(repo: string, copy: string, force = false): Promise<void> {
  if (existsSync(copy)) {
    await requireRemovable(repo, copy, force)
    await renameWithRetry(copy, goneFrom(copy)).catch((cause: unknown) => {
      // Windows refuses while a program has a file open there.
      throw new Error(inUse(copy), { cause })
    })
  }
  await runGit(repo, ['worktree', 'remove', '--force', '--', copy])
  await freeProject(repo, copy)
  if (existsSync(dirname(copy))) await deleteGone(repo, dirname(copy))
}

/**
 * As `removeCheckout`, for one that the application has made. What is on its way into it goes too, also when a restart has cut
 * that off.
 */
export async function removeOwnCopy(repo: string, copy: string, force = false): Promise<void> {
  // Whoever still fills it can't go on: while he did, it could not be emptied.
  await rename(partOf(copy), goneFrom(partOf(copy))).catch(() => {}) // mostly there is none
  await removeCheckout(repo, copy, force)
}

/** Where the user hasn't told DVC another one, which all copies have anyway. Theirs is a link to the project's. */
export const CACHE_OF_DVC = '.dvc/cache'

/** Nothing for a copy with a cache of its own, nor where its agent has led the link elsewhere. */
async function sharedCacheOf(copy: string, project: string): Promise<string[]> {
  const places = [copy, project].map((dir) => realpath(join(dir, CACHE_OF_DVC)).catch(() => ''))
  const [own, cache] = await Promise.all(places)
  return own && own === cache ? [own] : []
}

/**
 * Where git writes for a commit in a task's copy, and DVC for the data that belong to it: outside of the copy, so an agent's
 * sandbox must be told. The project's settings and hooks lie elsewhere. Nothing for other folders.
 */
export async function foldersOfCommits(copy: string): Promise<string[]> {
  const branch = await branchOf(copy).catch(() => '')
  if (!isTaskWorktree(copy, branch)) return []
  const common = await commonDirOf(copy)
  const always = [await gitDirOf(copy), join(common, 'objects'), ...(await sharedCacheOf(copy, dirname(common)))]
  // There all branches lie together, also those that are no concern of the task.
  if (await isThere(tableIn(common))) return [...always, tableIn(common)]
  const refs = dirname(`refs/heads/${branch}`)
  // Git takes away a folder whose branches it has packed.
  const folders = [join(common, refs), join(common, 'logs', refs)]
  for (const folder of folders) {
    const made = await mkdir(folder, { recursive: true })
    // In a project that several accounts share, the others make branches there too. Some disks refuse all modes, as of Windows in WSL.
    if (made) await chmod(made, (await stat(dirname(made))).mode & 0o7777).catch(() => {})
  }
  return [...always, ...folders]
}

function firstFree(base: string, folder: string, taken: ReadonlySet<string>) {
  for (let attempt = 1; ; attempt++) {
    const branch = attempt === 1 ? base : `${base}-${attempt}`
    const path = join(folder, branch.replaceAll('/', '-'))
    if (!taken.has(branch) && !existsSync(path)) return { branch, path }
  }
}

/** Makes worktrees, each on a new branch at the present commit. Never rejects. */
export async function createWorktrees(root: string, { count, prefix }: WorktreeOrder): Promise<CreatedWorktrees> {
  const created: CreatedWorktree[] = []
  try {
    const repo = await requireTopLevel(root)
    if (!(await headOf(repo))) throw new Error(NO_COMMITS)
    await requireNoObstacle(root.trim())
    const sub = await prefixOf(root.trim())
    const branches = await gitLineOrEmpty(repo, ['for-each-ref', '--format=%(refname:lstrip=2)', 'refs/heads'])
    const taken = new Set(branches.split('\n'))
    const folder = worktreesDirOf(repo)
    const wanted = Math.max(1, Math.min(MAX_WORKTREES, Math.trunc(count) || 1))
    for (let number = 1; number <= wanted; number++) {
      const { branch, path } = firstFree(worktreeBranch(prefix, number), folder, taken)
      await addWorktree(repo, path, ['-b', branch, path, 'HEAD'])
      created.push({ path, branch, terminalCwd: join(path, sub) })
    }
    return { ok: true, created }
  } catch (error) {
    return { ok: false, created, error: gitError(error) }
  }
}

/** Git itself drops them without a word. */
async function commitsOfNoBranch(worktree: string): Promise<string[]> {
  // One whose folder is gone is only taken off git's list.
  if (!existsSync(worktree) || (await branchOf(worktree))) return []
  const elsewhere = ['--branches', '--tags', '--remotes']
  const log = ['log', '--no-show-signature', '--format=%h %s', 'HEAD', '--not', ...elsewhere, '--']
  const lines = await gitLine(worktree, log)
  return lines ? lines.split('\n') : []
}

/** Answers the repository. Throws for what the order may not remove, whatever lies in the worktree's files. */
async function requireAllowed(root: string, { path, branch, force }: WorktreeRemoval): Promise<string> {
  if (!path.trim()) throw new Error('Не указан путь worktree.')
  const repo = await requireTopLevel(root)
  await requireOwnRepository(root, repo, await commonDirOf(repo))
  if (path === repo) throw new Error('Нельзя удалить главную рабочую копию репозитория.')
  if (isTaskWorktree(path, branch)) throw new Error('Это копия задачи: её убирает сама задача («Задачи» → очистка).')
  if (!force && (await commitsOfNoBranch(path)).length > 0) {
    throw new Error('В копии есть коммиты вне веток. Создайте для них ветку или удалите принудительно.')
  }
  return repo
}

/** Answers as `removeWorktree` would refuse, or else which commits would go with the worktree. Never rejects. */
export async function checkRemoval(root: string, order: WorktreeRemoval): Promise<Result<RemovalCheck>> {
  const { path, force } = order
  try {
    const repo = await requireAllowed(root, order)
    if (existsSync(path)) await requireRemovable(repo, path, force)
    return { ok: true, commits: await commitsOfNoBranch(path).catch(() => undefined) }
  } catch (error) {
    return { ok: false, error: gitError(error) }
  }
}

/** A branch stays with commits that are neither merged nor on its server. Never rejects. */
export async function removeWorktree(
  root: string,
  order: WorktreeRemoval,
): Promise<Result<{ branchDeleted: boolean }>> {
  const { path, branch, deleteBranch, force } = order
  try {
    const repo = await requireAllowed(root, order)
    if (!force) await requireUnused(path)
    const remove = () => removeCheckout(repo, path, force)
    await remove().catch(() => pause(REMOVE_AGAIN_MS).then(remove))
    const deleted = deleteBranch && branch && (await gitLineOrEmpty(repo, ['branch', '-d', '--', branch]))
    return { ok: true, branchDeleted: !!deleted }
  } catch (error) {
    return { ok: false, error: gitError(error) }
  }
}
