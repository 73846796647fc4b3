import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import { openNotes } from '../notes.ts'
import { type Env, findOnPath, splitCmd } from './command.ts'
import { run } from './run.ts'

export interface OpencodeVersion {
  code: number
  stderr: string
  /** the first line that the program printed */
  text: string
  /** null when it could not be told */
  major: number | null
}

/** For the sessions that we make: the import wants a version, and exports name it from then on. */
export const NO_VERSION = '0.0.0'

/** The program is large, and slow at its first start. */
const VERSION_TIMEOUT_MS = 20_000

const versions = new Map<string, OpencodeVersion>()
const inflight = new Map<string, Promise<OpencodeVersion>>()

const commandKey = (bin: string, leadWords: readonly string[]): string => [bin, ...leadWords].join(' ')

/** The cache key changes when the executable is replaced. A package manager may give all its files the same `mtime`. */
function versionKey(bin: string, leadWords: readonly string[]): string {
  let changedAt = 0
  try {
    changedAt = statSync(bin).ctimeMs
  } catch {} // the run will tell what is wrong with it
  return `${commandKey(bin, leadWords)}|${changedAt}`
}

/** By command: what each program was when it last told its version. On a busy machine a pane can't wait for it again. */
const lastMajors = openNotes('opencode', 'versions')

function lastMajor(bin: string, leadWords: readonly string[]): number | undefined {
  const major = lastMajors.get(commandKey(bin, leadWords))
  return typeof major === 'number' ? major : undefined
}

export function parseOpencodeMajor(text: string): number | null {
  const major = /(?:^|[\sv])(\d+)\.\d+\.\d+/.exec(text.trim())?.[1]
  return major === undefined ? null : Number(major)
}

async function probe(bin: string, leadWords: readonly string[], env: Env): Promise<OpencodeVersion> {
  // Not in a project's folder: a version manager would choose the program by what it finds there.
  const place = { cwd: homedir(), env, timeout: VERSION_TIMEOUT_MS }
  const { code, stdout, stderr } = await run(bin, [...leadWords, '--version'], place)
  if (code !== 0) return { code, stderr, text: '', major: null }
  return { code, stderr, text: stdout.trim().split('\n', 1)[0]?.trim() ?? '', major: parseOpencodeMajor(stdout) }
}

/** Asks the program once; `fresh` asks again unless it is being asked. */
export function cliVersion(
  bin: string,
  leadWords: readonly string[],
  env: Env,
  fresh = false,
): Promise<OpencodeVersion> {
  const key = versionKey(bin, leadWords)
  const known = fresh ? undefined : versions.get(key)
  if (known) return Promise.resolve(known)
  const running = inflight.get(key)
  if (running) return running
  const asked = probe(bin, leadWords, env).then((version) => {
    inflight.delete(key)
    if (version.major === null) versions.delete(key)
    else {
      versions.set(key, version)
      lastMajors.set(commandKey(bin, leadWords), version.major)
    }
    return version
  })
  inflight.set(key, asked)
  return asked
}

/** The version whose subcommands a command takes; null when it can't be told. */
export async function opencodeCliMajor(cmd: string): Promise<number | null> {
  const { env } = process
  const bin = findOnPath(cmd, env)
  return bin ? (await cliVersion(bin, splitCmd(cmd).slice(1), env)).major : null
}

/** As `opencodeCliMajor`, as far as the version is known already: from this run, or else from an earlier one. */
export function opencodeMajorSync(cmd: string, env: Env): number | undefined {
  const bin = findOnPath(cmd, env)
  if (!bin) return undefined
  const leadWords = splitCmd(cmd).slice(1)
  return versions.get(versionKey(bin, leadWords))?.major ?? lastMajor(bin, leadWords)
}
