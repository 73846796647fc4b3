import { spawn } from 'node:child_process'
import { homedir } from 'node:os'
import type { Readable } from 'node:stream'
import { pathOutsideProjects, profileEnv } from '#main/base/platform'
import { admitProgram, endWithApplication } from '#main/base/processes'
import { messageOf } from '#shared/base'
import { platform, requireFolder } from '#shared/platform'

const EXEC_TIMEOUT_MS = 120_000
/** Of each stream: no answer that we read is longer. */
const OUTPUT_LIMIT = 8 * 1024 * 1024

export type Environment = Record<string, string>

export interface ClaudeRun {
  /** Null when it could not be started. */
  code: number | null
  stdout: string
  /** What the program said about a failure; the system's own words when it said nothing. */
  stderr: string
  /** By the caller, the time limit or the limit of its output. */
  killed: boolean
}

export interface ClaudeRunOptions {
  /** The user's home folder unless given: the application's own may be gone. */
  cwd?: string
  env?: Environment
  signal?: AbortSignal
  onLine?(line: string): void
}

export type RunClaude = (program: string, args: readonly string[], options?: ClaudeRunOptions) => Promise<ClaudeRun>

export type FindClaude = () => Promise<string | undefined>

/**
 * Always a real program, never a launcher script: arguments then reach it as they are, without a shell. The user's own one,
 * whichever the project names in which it will run: the one with which he starts Claude Code in panes, unless that
 * `command` is more than a program.
 */
export async function resolveClaudeBinary(command: string): Promise<string | undefined> {
  const place = { env: { ...process.env, PATH: await pathOutsideProjects() } }
  const found = (await platform.locate(command.trim(), place)) ?? (await platform.locate('claude', place))
  if (!found || !platform.isWindows || /\.exe$/i.test(found)) return found ?? undefined
  const shim = platform.resolveShim(found) ?? platform.resolveShim(`${found}.cmd`)
  return shim?.bin ?? platform.findExecutable(platform.exeName('claude'), process.env) ?? undefined
}

/** Each line once it is whole: a secret in it can then be hidden. */
function collect(stream: Readable, tooMuch: () => void, onLine: (line: string) => void): () => string {
  let text = ''
  let told = 0
  const tell = (end: number) => {
    for (const line of text.slice(told, end).split('\n')) if (line.trim()) onLine(line.trim())
    told = end
  }
  stream.setEncoding('utf8').on('data', (piece: string) => {
    text += piece
    if (text.length > OUTPUT_LIMIT) return tooMuch()
    const end = text.lastIndexOf('\n') + 1
    if (end > told) tell(end)
  })
  stream.on('end', () => tell(text.length))
  return () => text
}

const notRun = (reason: string, killed = false): ClaudeRun => ({ code: null, stdout: '', stderr: reason, killed })

/** `route`: what the network guard sets for Claude Code. */
export function createClaudeRunner(route: () => Promise<Environment>): RunClaude {
  return async (program, args, { cwd = homedir(), env, signal, onLine = () => {} } = {}) => {
    const guarded = await route()
    if (signal?.aborted) return notRun('', true)
    try {
      requireFolder(cwd)
    } catch (error) {
      return notRun(messageOf(error))
    }
    const environment = { ...process.env, NO_COLOR: '1', FORCE_COLOR: '0', ...profileEnv(), ...guarded, ...env }
    const admitted = admitProgram(environment)
    const child = spawn(program, args, {
      cwd,
      env: environment,
      // An input that stays open would let it wait for an answer until the time is up.
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: !platform.isWindows,
      windowsHide: true,
    })
    const { pid } = child
    if (!pid) return new Promise((resolve) => child.once('error', ({ message }) => resolve(notRun(message))))
    admitted(child)

    const release = platform.isWindows ? undefined : endWithApplication(pid)
    let killed = false
    const kill = async () => {
      killed = true
      await platform.killProcessTree(pid)
      // What left the tree may still hold the pipes.
      child.stdout.destroy()
      child.stderr.destroy()
    }
    const timer = setTimeout(kill, EXEC_TIMEOUT_MS)
    signal?.addEventListener('abort', kill, { once: true })
    const stdout = collect(child.stdout, kill, onLine)
    const stderr = collect(child.stderr, kill, onLine)
    const code = await new Promise<number | null>((resolve) => child.once('close', resolve))
    clearTimeout(timer)
    signal?.removeEventListener('abort', kill)
    release?.()
    return { code: code ?? 1, stdout: stdout(), stderr: stderr(), killed }
  }
}
