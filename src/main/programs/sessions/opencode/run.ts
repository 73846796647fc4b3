import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { open, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { messageOf } from '#shared/base'
import { PRIVATE_FILE, pickEnv, platform } from '#shared/platform'
import { readOpenFile } from '../scan.ts'
import type { Env } from './command.ts'

/** The time limit of what can be done without. */
export const LIST_TIMEOUT_MS = 15_000
/**
 * The time limit of what the user waits for. While several agents are at work the program needs 15 seconds merely to list
 * its sessions.
 */
export const IO_TIMEOUT_MS = 60_000
const OUTPUT_LIMIT = 64 * 1024 * 1024

export interface OpencodeRunResult<Output = string> {
  /** 0 for success */
  code: number
  stdout: Output
  stderr: string
  /** the time limit ended it */
  late?: true
}

/** The program was too slow. Its session may be whole, so another try may read it. */
export class NoAnswerInTime extends Error {}

export interface RunPlace {
  cwd: string
  env: Env
  timeout: number
}

const tooLong = (bin: string, stream: string): string => `${bin}: ${stream} is longer than ${OUTPUT_LIMIT} bytes`

/**
 * For output that may be long. It goes through a file: 1.x ends without waiting until a pipe has taken it all, and so
 * cuts off the export of any longer conversation.
 */
export async function runForBytes(
  bin: string,
  args: readonly string[],
  place: RunPlace,
): Promise<OpencodeRunResult<Buffer>> {
  const path = join(tmpdir(), `yelto-output-${randomUUID()}`)
  const file = await open(path, 'wx+', PRIVATE_FILE)
  try {
    await rm(path) // the open file lasts until it is closed, and no crash leaves it behind
    const result = await run(bin, args, place, file.fd)
    const { size } = await file.stat()
    if (size > OUTPUT_LIMIT) return { code: 1, stdout: Buffer.alloc(0), stderr: tooLong(bin, 'stdout') }
    return { ...result, stdout: await readOpenFile(file, 0, size) }
  } finally {
    await file.close()
  }
}

/** Runs the program once. Whatever happens is told by the result. `output`: an open file that takes stdout. */
export function run(
  bin: string,
  args: readonly string[],
  { cwd, env, timeout }: RunPlace,
  output?: number,
): Promise<OpencodeRunResult> {
  return new Promise((resolve) => {
    const pieces: Record<'stdout' | 'stderr', Buffer[]> = { stdout: [], stderr: [] }
    const finish = (code: number, failure = '', late?: true) => {
      clearTimeout(timer)
      const stdout = Buffer.concat(pieces.stdout).toString()
      resolve({ code, stdout, stderr: Buffer.concat(pieces.stderr).toString() || failure, ...(late && { late }) })
    }
    let timer: NodeJS.Timeout | undefined
    try {
      // asked at each start: the network guard may have a plan of its own
      const plan = platform.spawnPlan(bin, args, pickEnv(env, 'ComSpec'))
      const child = spawn(plan.bin, plan.args, {
        cwd,
        // OpenCode takes its working directory from this variable
        env: { ...env, PWD: cwd } as NodeJS.ProcessEnv,
        stdio: ['ignore', output ?? 'pipe', 'pipe'],
        windowsHide: true,
        windowsVerbatimArguments: plan.verbatim,
      })
      // Kills the whole process tree: the program is often the child of a wrapper script.
      const stop = (reason: string, late?: true) => {
        child.stdout?.destroy()
        child.stderr?.destroy()
        if (child.pid) void platform.killProcessTree(child.pid)
        finish(1, reason, late)
      }
      timer = setTimeout(() => stop(`${bin}: no answer within ${timeout} ms`, true), timeout)
      for (const name of ['stdout', 'stderr'] as const) {
        let size = 0
        child[name]?.on('data', (piece: Buffer) => {
          size += piece.length
          if (size > OUTPUT_LIMIT) stop(tooLong(bin, name))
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
