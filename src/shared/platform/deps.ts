import { spawn } from 'node:child_process'
import { constants, existsSync, readdirSync, readFileSync } from 'node:fs'
import { access, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import type { PlatformDeps, RunOptions } from './types.ts'

const RUN_MS = 5000
/** What a program gets to end by itself after the termination signal, and its last output to arrive after its end. */
const GRACE_MS = 500
const MAX_OUTPUT_BYTES = 1024 * 1024

/** Windows programs write to a pipe in the console's code page, so a Cyrillic folder name is not UTF-8 there. */
export function decodeOutput(bytes: Uint8Array, isWindows: boolean): string {
  try {
    return new TextDecoder('utf-8', { fatal: isWindows }).decode(bytes)
  } catch {
    return new TextDecoder('ibm866').decode(bytes)
  }
}

function run(file: string, args: readonly string[], options: RunOptions = {}): Promise<string> {
  const { timeoutMs = RUN_MS, outputLimit = MAX_OUTPUT_BYTES, env = process.env, cwd, ownSession = false } = options
  return new Promise((resolve) => {
    const child = spawn(file, args, {
      env,
      cwd,
      detached: ownSession,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    const pieces: Buffer[] = []
    let size = 0
    let timer: NodeJS.Timeout

    const end = (signal: NodeJS.Signals) => {
      try {
        if (ownSession && child.pid) process.kill(-child.pid, signal)
        else child.kill(signal)
      } catch {} // it has ended meanwhile
    }
    const finish = (output: string) => {
      clearTimeout(timer)
      child.stdout.destroy()
      resolve(output)
    }
    const giveUp = () => {
      end('SIGKILL')
      finish('')
    }

    timer = setTimeout(() => {
      end('SIGTERM')
      timer = setTimeout(giveUp, GRACE_MS).unref()
    }, timeoutMs).unref()
    child.stdout.on('data', (piece: Buffer) => {
      pieces.push(piece)
      size += piece.length
      if (size > outputLimit) giveUp()
    })
    const answer = (code: number | null) =>
      finish(code === 0 ? decodeOutput(Buffer.concat(pieces), process.platform === 'win32') : '')
    child.on('error', () => finish(''))
    child.on('close', answer)
    // What a login shell starts in the background holds the pipe for as long as it runs.
    child.on('exit', (code) => {
      clearTimeout(timer)
      // One more turn: on a busy machine the output may lie there unread when the time is up.
      timer = setTimeout(() => setImmediate(answer, code), GRACE_MS).unref()
    })
  })
}

export const defaultDeps: PlatformDeps = {
  env: process.env,
  homedir,
  run: (file, args, options) => run(file, args, options).catch(() => ''),
  existsSync,
  async isProgram(path) {
    try {
      await access(path, constants.X_OK)
      return (await stat(path)).isFile()
    } catch {
      return false
    }
  },
  listSync(path) {
    try {
      return readdirSync(path)
    } catch {
      return []
    }
  },
  readTextSync(path) {
    try {
      return readFileSync(path, 'utf8')
    } catch {
      return null
    }
  },
  kill(pid, signal) {
    try {
      process.kill(pid, signal)
    } catch {} // it has ended meanwhile, or belongs to another user
  },
}
