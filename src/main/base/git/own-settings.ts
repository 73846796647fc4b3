// What a repository says by itself about how git is to work, apart from the settings of the user and the system. Git itself
// is asked, so that both mean the same repository. Where it gives no clear answer nothing is done there: all failures reach
// the step that wanted to know.

import { readdir, realpath, stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { versionOf } from '#main/base/platform'
import { GitError, type GitGuard, spawnGit } from './process.ts'

export type Setting = readonly [key: string, value: string]

interface Place {
  /** The asked folder where git has no working tree. */
  top: string
  gitDir: string
  /** shared with the repository's other worktrees */
  common: string
}

export interface Checkout extends Place {
  settings: readonly Setting[]
}

/** No hooks, no upkeep, and nothing fetches what a partial clone lacks. */
export const GUARD: GitGuard = {
  args: ['-c', 'core.hooksPath=/dev/null', '-c', 'maintenance.auto=false'],
  env: { GIT_ALLOW_PROTOCOL: 'none' },
}

export const INCLUDE = /^include(?:if\..*)?\.path$/s
const SUBMODULE = '160000 '
/** Git would wait for ever on a pipe in the place of one of them. */
const READ_BY_GIT =
  'HEAD commondir config config.worktree index packed-refs shallow info/exclude info/attributes logs/HEAD ' +
  'objects/info/alternates'
const MOST_IN_GIT_FILE = 1024 * 1024
const ANSWER_MS = 15_000
/** Stands for bytes that are no UTF-8. What has it can't be named to git again. */
export const NO_TEXT = '\uFFFD'

const ask = (folder: string, args: readonly string[], outputLimit?: number) =>
  spawnGit(folder, args, { timeoutMs: ANSWER_MS, outputLimit }, GUARD)

async function refusePipes(folder: string) {
  for (let top = folder; ; top = dirname(top)) {
    const mark = join(top, '.git')
    const files = [mark, ...READ_BY_GIT.split(' ').map((name) => join(mark, name))]
    const found = await Promise.all(files.map((file) => stat(file).catch(() => undefined)))
    const odd = found.findIndex((entry) => entry && !entry.isFile() && !entry.isDirectory())
    if (odd >= 0) throw new Error(`Вместо файла ${files[odd]} стоит канал или устройство: git здесь не запускается.`)
    if (found[0]?.isFile() && found[0].size > MOST_IN_GIT_FILE) throw new Error(`Файл ${mark} слишком большой.`)
    if (dirname(top) === top) return
  }
}

async function settingsIn(folder: string, file: string): Promise<Setting[]> {
  if (!(await versionOf(file))) return []
  const listed = await ask(folder, ['config', '--file', file, '--includes', '--list', '-z'])
  return listed
    .toString()
    .split('\0')
    .filter(Boolean)
    .map((record) => {
      const [key = ''] = record.split('\n', 1)
      return [key, record.slice(key.length + 1)]
    })
}

/** All other steps of git end in the same way, those of an agent too. */
const isNoRepository = (error: unknown) =>
  error instanceof GitError
    ? /^fatal: (?:not a git repository|detected dubious ownership)/m.test(error.stderr)
    : (error as NodeJS.ErrnoException).code === 'ENOENT' // no git

async function placeAround(folder: string): Promise<Place | undefined> {
  await refusePipes(folder)
  // One at a time: the name of a folder may have line ends.
  const answer = async (question: string) => {
    const said = (await ask(folder, ['rev-parse', question])).toString().replace(/\n$/, '')
    if (said.includes(NO_TEXT)) throw new Error(`Путь к репозиторию не в UTF-8: ${said}`)
    return said
  }
  try {
    const gitDir = await answer('--absolute-git-dir')
    const [common, up] = await Promise.all([answer('--git-common-dir'), answer('--show-cdup')])
    return { top: resolve(folder, up), gitDir: resolve(gitDir), common: resolve(folder, common) }
  } catch (error) {
    if (isNoRepository(error)) return undefined
    throw error
  }
}

async function settingsOf({ top, gitDir, common }: Place): Promise<Setting[]> {
  const own = await settingsIn(top, join(common, 'config'))
  const hasMore = own.some(([key]) => key === 'extensions.worktreeconfig')
  const ofWorktree = hasMore ? await settingsIn(top, join(gitDir, 'config.worktree')) : []
  const hooks = await readdir(join(common, 'hooks')).catch(() => [])
  const hasHooks = hooks.some((hook) => !hook.endsWith('.sample'))
  return [...(hasHooks ? [['core.hookspath', 'hooks'] as const] : []), ...own, ...ofWorktree]
}

/** What git went by when it found the repository and read its settings. */
function filesBehind(folder: string, { top, gitDir, common }: Place): string[] {
  const files = ['HEAD', 'commondir', 'config.worktree'].map((name) => join(gitDir, name))
  files.push(join(common, 'config'), join(common, 'hooks'))
  for (let each = folder; each !== top && dirname(each) !== each; each = dirname(each)) files.push(join(each, '.git'))
  // Each step of git changes the folder itself.
  if (gitDir !== join(top, '.git')) files.push(join(top, '.git'))
  return files
}

interface Known<T> {
  files: readonly string[]
  state: string
  value: T
}

const stateOf = async (files: readonly string[]) => (await Promise.all(files.map(versionOf))).join()

const checkouts = new Map<string, Known<Checkout>>()
const submodules = new Map<string, Known<string[]>>()

/** What is known until one of the files changes behind it. */
async function upToDate<T>(known: Map<string, Known<T>>, name: string): Promise<T | undefined> {
  const before = known.get(name)
  return before && (await stateOf(before.files)) === before.state ? before.value : undefined
}

export async function checkoutAround(given: string): Promise<Checkout | undefined> {
  const folder = await realpath(given).catch(() => given) // git tells that there is none
  const before = await upToDate(checkouts, folder)
  if (before) return before
  const place = await placeAround(folder)
  if (!place) return undefined
  const files = filesBehind(folder, place)
  const state = await stateOf(files)
  const value = { ...place, settings: await settingsOf(place) }
  // A file that is included may change without the others.
  if (value.settings.some(([key]) => INCLUDE.test(key))) checkouts.delete(folder)
  else checkouts.set(folder, { files, state, value })
  return value
}

/** By the index: git looks into them whether or not `.gitmodules` names them. */
async function submodulesIn({ top, gitDir }: Checkout): Promise<string[]> {
  const before = await upToDate(submodules, gitDir)
  if (before) return before
  const files = [join(gitDir, 'index')]
  const state = await stateOf(files)
  if (!state) return []
  const index = await ask(top, ['ls-files', '--stage', '-z'], Number.POSITIVE_INFINITY)
  // The list may be huge.
  const records = index.includes(SUBMODULE) ? index.toString().split('\0') : []
  const value = records
    .filter((record) => record.startsWith(SUBMODULE))
    .map((record) => record.replace(/^[^\t]*\t/, ''))
  const odd = value.find((path) => path.includes(NO_TEXT))
  if (odd) throw new Error(`Имя подмодуля не в UTF-8: ${odd}. Сначала подтвердите доверие к папке.`)
  submodules.set(gitDir, { files, state, value })
  return value
}

async function collect(checkout: Checkout, found: Map<string, Checkout>): Promise<void> {
  if (found.has(checkout.gitDir)) return
  found.set(checkout.gitDir, checkout)
  for (const path of await submodulesIn(checkout)) {
    const folder = join(checkout.top, path)
    // One that isn't checked out has an empty folder or none, and git has nothing to do there.
    if (!(await versionOf(join(folder, '.git')))) continue
    const submodule = await checkoutAround(folder)
    if (submodule) await collect(submodule, found)
  }
}

/** The one around the folder, and all submodules that are checked out in it: git works there too. */
export async function checkoutsIn(folder: string): Promise<Checkout[]> {
  const found = new Map<string, Checkout>()
  const checkout = await checkoutAround(folder)
  if (checkout) await collect(checkout, found)
  return [...found.values()]
}
