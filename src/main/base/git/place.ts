// Where git finds the repository of a folder. Many a step wants to know, and each answer of git is a process: so one is kept
// until a file changes by which git went.

import { lstat, readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, relative, resolve } from 'node:path'
import { versionOf } from '#main/base/platform'
import { serialQueues } from '#shared/base'
import { isInside } from '#shared/platform'
import { GitError, isOfAnotherUser, spawnGit } from './process.ts'

export interface Place {
  /** The asked folder where git has no working tree. */
  top: string
  /** `top` as git writes it, if that is one line. */
  toplevel?: string
  gitDir: string
  /** shared with the repository's other worktrees */
  common: string
  /** where its hooks are */
  hooks: string
}

/** Git would wait for ever on a pipe in the place of one of them. */
const READ_BY_GIT =
  'HEAD commondir config config.worktree index packed-refs shallow info/exclude info/attributes logs/HEAD ' +
  'objects/info/alternates'
const MOST_IN_GIT_FILE = 1024 * 1024
/** The list of its settings would be cut off, and each step of git would take half a second to read them. */
const MOST_IN_CONFIG = 16 * 1024 * 1024
const ANSWER_MS = 15_000
/** Stands for bytes that are no UTF-8. What has it can't be named to git again. */
export const NO_TEXT = '\uFFFD'

/** For questions that no hook follows. Nothing fetches what a partial clone lacks. */
export const ask = (folder: string, args: readonly string[], outputLimit?: number) =>
  spawnGit(folder, args, { timeoutMs: ANSWER_MS, outputLimit }, { GIT_ALLOW_PROTOCOL: 'none' })

const entryAt = (file: string) => stat(file).catch(() => undefined)

async function refuseOddFiles(folder: string) {
  for (let top = folder; ; top = dirname(top)) {
    const mark = join(top, '.git')
    const marked = await entryAt(mark)
    const inside = marked?.isDirectory() ? READ_BY_GIT.split(' ').map((name) => join(mark, name)) : []
    const files = [mark, ...inside]
    const found = [marked, ...(await Promise.all(inside.map(entryAt)))]
    const odd = found.findIndex((entry) => entry && !entry.isFile() && !entry.isDirectory())
    if (odd >= 0) throw new Error(`Вместо файла ${files[odd]} стоит канал или устройство: git здесь не запускается.`)
    const limits = { [mark]: MOST_IN_GIT_FILE, [join(mark, 'config')]: MOST_IN_CONFIG }
    const huge = files.find((file, at) => found[at]?.isFile() && found[at].size > (limits[file] ?? Infinity))
    if (huge) throw new Error(`Файл ${huge} слишком большой: git здесь не запускается.`)
    if (dirname(top) === top) return
  }
}

/** All other steps of git end in the same way, those of an agent too. */
const isNoRepository = (error: unknown) =>
  error instanceof GitError
    ? /^fatal: not a git repository/m.test(error.stderr) || isOfAnotherUser(error.stderr)
    : (error as NodeJS.ErrnoException).code === 'ENOENT' // no git

async function lines(folder: string, ...questions: string[]): Promise<string[]> {
  const said = (await ask(folder, ['rev-parse', ...questions])).toString().replace(/\n$/, '')
  if (said.includes(NO_TEXT)) throw new Error(`Путь к репозиторию не в UTF-8: ${said}`)
  return said.split('\n')
}

/** Settings may name `.git/hooks`. In a worktree `.git` is a file, so that git itself finds no hooks there. */
function withHooks(place: Place): Place {
  const mark = join(place.top, '.git')
  if (place.common === mark || !isInside(mark, place.hooks)) return place
  return { ...place, hooks: join(place.common, relative(mark, place.hooks)) }
}

/** Nothing outside of repositories. `folder` has no links. */
export async function askForPlace(folder: string): Promise<Place | undefined> {
  await refuseOddFiles(folder)
  try {
    const questions = ['--is-inside-work-tree', '--show-toplevel', '--absolute-git-dir', '--git-common-dir']
    const answers = await lines(folder, ...questions, '--git-path', 'hooks').catch((error: unknown) => {
      if (isNoRepository(error)) throw error
      return [] // no working tree
    })
    const [isInside, toplevel = '', ...paths] = answers
    if (isInside === 'true' && paths.length === 3) {
      const [gitDir, common, hooks] = paths.map((path) => resolve(folder, path)) as [string, string, string]
      return withHooks({ top: resolve(toplevel), toplevel, gitDir, common, hooks })
    }
    // One question at a time: the name of a folder may have line ends.
    const answer = async (...question: string[]) => resolve(folder, (await lines(folder, ...question)).join('\n'))
    const gitDir = await answer('--absolute-git-dir')
    const [common, hooks, top] = await Promise.all([
      answer('--git-common-dir'),
      answer('--git-path', 'hooks'),
      answer('--show-cdup'),
    ])
    return withHooks({ top, gitDir, common, hooks })
  } catch (error) {
    if (isNoRepository(error)) return undefined
    throw error
  }
}

export function settingsOfUser(): string[] {
  const { GIT_CONFIG_GLOBAL, GIT_CONFIG_SYSTEM = '/etc/gitconfig', XDG_CONFIG_HOME } = process.env
  if (GIT_CONFIG_GLOBAL) return [GIT_CONFIG_SYSTEM, GIT_CONFIG_GLOBAL]
  // On Windows git may have another home folder than other programs, such as a drive on the network.
  const { HOME, HOMEDRIVE = '', HOMEPATH = '' } = process.env
  const homes = [...new Set([homedir(), HOME || join(HOMEDRIVE, HOMEPATH)])]
  const folders = XDG_CONFIG_HOME ? [XDG_CONFIG_HOME] : homes.map((home) => join(home, '.config'))
  const own = [...homes.map((home) => join(home, '.gitconfig')), ...folders.map((folder) => join(folder, 'git/config'))]
  return [GIT_CONFIG_SYSTEM, ...own]
}

/** What git went by when it found the repository and read its settings. */
export function filesBehind(folder: string, { top, gitDir, common }: Place): string[] {
  const files = ['HEAD', 'commondir', 'config.worktree'].map((name) => join(gitDir, name))
  files.push(join(common, 'config'), ...settingsOfUser())
  for (let each = folder; each !== top && dirname(each) !== each; each = dirname(each)) files.push(join(each, '.git'))
  // Each step of git changes the folder itself.
  if (gitDir !== join(top, '.git')) files.push(join(top, '.git'))
  return files
}

const HEAD = /^(?:ref: refs\/[^\n]+|[0-9a-f]{40,64})\n$/
const MOST_IN_HEAD = 4096

/**
 * What matters of HEAD is that git takes the folder for a repository by it. Otherwise it changes with every commit that is on no
 * branch.
 */
async function versionOfHead(path: string): Promise<string> {
  const entry = await lstat(path).catch(() => undefined)
  const isPlain = entry?.isFile() && entry.size < MOST_IN_HEAD
  return isPlain && HEAD.test(await readFile(path, 'latin1').catch(() => '')) ? 'HEAD' : versionOf(path)
}

export const stateOf = async (files: readonly string[]) =>
  (await Promise.all(files.map((file) => (basename(file) === 'HEAD' ? versionOfHead(file) : versionOf(file))))).join()

interface Answer<T> {
  value: T
  /** The answer holds until one of these files changes. An answer without files is not kept. */
  files?: readonly string[]
  /** The state of the files from before they were read. */
  state?: string
}

/** Copies of projects come and go, each under a new name. One with many submodules needs hundreds. */
const MOST_KEPT = 2000

/** Answers of git by what they are about. */
export class Answers<T> {
  private readonly kept = new Map<string, Answer<T>>()
  /** Several steps at once ask the same. */
  private readonly turns = serialQueues()

  async get(about: string, find: () => Promise<Answer<T> | undefined>): Promise<T | undefined> {
    const answer =
      (await this.known(about)) ??
      (await this.turns.run(about, async () => {
        const known = await this.known(about)
        if (known) return known
        const found = await find()
        if (found?.files) this.kept.set(about, found)
        const [oldest = ''] = this.kept.keys()
        if (this.kept.size > MOST_KEPT) this.kept.delete(oldest)
        return found
      }))
    return answer?.value
  }

  private async known(about: string): Promise<Answer<T> | undefined> {
    const answer = this.kept.get(about)
    return answer?.files && (await stateOf(answer.files)) === answer.state ? answer : undefined
  }
}

/** Git finds no repository where none of these is, here or above. */
function marksAround(folder: string): string[] {
  const above = dirname(folder)
  const marks = ['.git', 'HEAD'].map((name) => join(folder, name))
  return above === folder ? marks : [...marks, ...marksAround(above)]
}

const places = new Answers<Place | undefined>()

/** The same as long as no file changes by which git went. */
export const placeAround = (folder: string): Promise<Place | undefined> =>
  places.get(folder, async () => {
    const value = await askForPlace(folder)
    const files = value ? filesBehind(folder, value) : marksAround(folder)
    const state = await stateOf(files)
    // What git doesn't take for a repository now may become one without a change to these files.
    const isThere = /[^,]/.test(state)
    return value || !isThere ? { value, files, state } : undefined
  })
