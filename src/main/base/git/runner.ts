import { StringDecoder } from 'node:string_decoder'
import { messageOf } from '#shared/base'
import { pathFailure } from '#shared/platform'
import { cargoEnvironment } from './cargo-target.ts'
import { goEnvironment } from './go-workspace.ts'
import { guardFor, hooksEnvironment } from './guard.ts'
import { GitError, type GitOptions, inWords, spawnGit } from './process.ts'

const ERROR_LENGTH = 1500
/** Of an error that is longer: a hook tells at its end why it has failed. */
const ERROR_START = 300
/** So pre-commit names each check that has not failed, beside the one that has. */
const NOT_FAILED = /^.*\.{3}(?:\(no files to check\))?(?:Passed|Skipped)\r?\n/gm

/** What git said about its failure, else the error's own message. That of a file is in English, and gets our words. */
export function gitFailure(error: unknown): string {
  if (error instanceof GitError && error.stderr.trim()) return inWords(error.stderr.trim().replace(NOT_FAILED, ''))
  const { syscall } = (error ?? {}) as NodeJS.ErrnoException
  const isOfFile = error instanceof Error && syscall !== undefined && !syscall.startsWith('spawn')
  return isOfFile ? pathFailure(error) : inWords(messageOf(error))
}

/** Of a text that is too long, its beginning and its end. */
export function shortened(text: string): string {
  if (text.length <= ERROR_LENGTH) return text
  return `${text.slice(0, ERROR_START)}\n…\n${text.slice(ERROR_START + 3 - ERROR_LENGTH)}`
}

/** The first lines of what `gitFailure` answers, as one line. */
export const briefFailure = (error: unknown, lines: number, length: number): string =>
  gitFailure(error)
    .split(/\r?\n/)
    .filter((line) => line.trim())
    .slice(0, lines)
    .join(' ')
    .slice(0, length)

export const runGitBytes = async (root: string, args: readonly string[], options?: GitOptions): Promise<Buffer> =>
  spawnGit(root, args, options, await guardFor(root))

/** The output as it is. Paths in `args` are never patterns. Rejects unless git ends with 0. */
export const runGit = async (root: string, args: readonly string[], options?: GitOptions): Promise<string> =>
  (await runGitBytes(root, args, options)).toString()

/** The paths go through the input, where no limit on the length of a command line holds. */
export const runGitOnPaths = (
  root: string,
  args: readonly string[],
  paths: readonly string[],
  options?: GitOptions,
): Promise<string> =>
  runGit(root, [...args, '--pathspec-from-file=-', '--pathspec-file-nul'], { ...options, input: paths.join('\0') })

/** Hooks inherit our options: with literal paths their own `git diff -- '*.ts'` would find nothing to check. */
export const runGitWithHooks = async (root: string, args: readonly string[], options?: GitOptions): Promise<string> => {
  const forBuilds = { ...(await goEnvironment(root)), ...(await cargoEnvironment(root)) }
  const env = { ...(await hooksEnvironment(root)), ...forBuilds, ...options?.env }
  return runGit(root, ['--no-literal-pathspecs', ...args], { ...options, env, long: true })
}

/** An answer of one line. Only the line end is cut: a folder's name may end with a blank. */
export const gitLine = async (root: string, args: readonly string[]): Promise<string> =>
  (await runGit(root, args)).replace(/\r?\n$/, '')

/** For questions that git answers with a failure when there is no such thing. */
export const gitLineOrEmpty = (root: string, args: readonly string[]): Promise<string> =>
  gitLine(root, args).catch(() => '')

/** Visits the records of a command that was given `-z`, of which there may be any number. */
export async function eachRecord(
  root: string,
  args: readonly string[],
  visit: (record: string) => void,
  options?: GitOptions,
): Promise<void> {
  const decoder = new StringDecoder()
  let rest = ''
  const onOutput = (chunk: Buffer) => {
    const records = (rest + decoder.write(chunk)).split('\0')
    rest = records.pop() ?? ''
    records.forEach(visit)
  }
  await runGitBytes(root, args, { ...options, onOutput })
}

/** The records of a command that was given `-z`. */
export async function gitList(root: string, args: readonly string[], options?: GitOptions): Promise<string[]> {
  const records: string[] = []
  await eachRecord(root, args, (record) => record && records.push(record), options)
  return records
}
