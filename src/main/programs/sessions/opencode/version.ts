import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import { type Env, findOnPath, splitCmd } from './command.ts'
import { LIST_TIMEOUT_MS, run } from './run.ts'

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

const versions = new Map<string, OpencodeVersion>()
const inflight = new Map<string, Promise<OpencodeVersion>>()

/** The cache key changes when the executable is replaced. */
function versionKey(bin: string, leadWords: readonly string[]): string {
  let mtime = 0
  try {
    mtime = statSync(bin).mtimeMs
  } catch {} // the run will tell what is wrong with it
  return `${bin}|${leadWords.join(' ')}|${mtime}`
}

export function parseOpencodeMajor(text: string): number | null {
  const major = /(?:^|[\sv])(\d+)\.\d+\.\d+/.exec(text.trim())?.[1]
  return major === undefined ? null : Number(major)
}

async function probe(bin: string, leadWords: readonly string[], env: Env): Promise<OpencodeVersion> {
  // Not in a project's folder: a version manager would choose the program by what it finds there.
  const place = { cwd: homedir(), env, timeout: LIST_TIMEOUT_MS }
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
    else versions.set(key, version)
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

/** The same, as far as it is known already. */
export function opencodeMajorSync(cmd: string, env: Env): number | undefined {
  const bin = findOnPath(cmd, env)
  const known = bin ? versions.get(versionKey(bin, splitCmd(cmd).slice(1))) : undefined
  return known?.major ?? undefined
}
