import { spawn } from 'node:child_process'
import { pickEnv, platform } from '#shared/platform'
import { messageOf } from '#shared/unknown'
import type { Env } from './command.ts'

/** The time limit of commands that only read. */
export const LIST_TIMEOUT_MS = 15_000
const OUTPUT_LIMIT = 64 * 1024 * 1024

export interface OpencodeRunResult {
  /** 0 for success */
  code: number
  stdout: string
  stderr: string
}

export interface RunPlace {
  cwd: string
  env: Env
  timeout: number
}

/** Runs the program once. Whatever happens is told by the result. */
export function run(bin: string, args: readonly string[], { cwd, env, timeout }: RunPlace): Promise<OpencodeRunResult> {
  return new Promise((resolve) => {
    const pieces: Record<'stdout' | 'stderr', Buffer[]> = { stdout: [], stderr: [] }
    const finish = (code: number, failure = '') => {
      clearTimeout(timer)
      const stdout = Buffer.concat(pieces.stdout).toString()
      resolve({ code, stdout, stderr: Buffer.concat(pieces.stderr).toString() || failure })
    }
    let timer: NodeJS.Timeout | undefined
    try {
      // asked at each start: the network guard may have a plan of its own
      const plan = platform.spawnPlan(bin, args, pickEnv(env, 'ComSpec'))
      const child = spawn(plan.bin, plan.args, {
        cwd,
        // OpenCode takes its working directory from this variable
        env: { ...env, PWD: cwd } as NodeJS.ProcessEnv,
        stdio: ['ignore', 'pipe', 'pipe'],
        windowsHide: true,
        windowsVerbatimArguments: plan.verbatim,
      })
      // Kills the whole process tree: the program is often the child of a wrapper script.
      const stop = (reason: string) => {
        child.stdout.destroy()
        child.stderr.destroy()
        if (child.pid) void platform.killProcessTree(child.pid)
        finish(1, reason)
      }
      timer = setTimeout(() => stop(`${bin}: no answer within ${timeout} ms`), timeout)
      for (const name of ['stdout', 'stderr'] as const) {
        let size = 0
        child[name].on('data', (piece: Buffer) => {
          size += piece.length
          if (size > OUTPUT_LIMIT) stop(`${bin}: ${name} is longer than ${OUTPUT_LIMIT} bytes`)
          else pieces[name].push(piece)
        })
      }
      child.once('error', (error) => finish(1, error.message))
      child.once('close', (code, signal) => finish(code ?? 1, code === 0 ? '' : `${bin}: ended with ${signal ?? code}`))
    } catch (error) {
      finish(1, messageOf(error))
    }
  })
}
