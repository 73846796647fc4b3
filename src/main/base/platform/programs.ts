import { spawn } from 'node:child_process'
import { platform, requireFolder } from '#shared/platform'

/** The time limit for finding a program, and again for asking its version. */
const EXEC_TIMEOUT = 5_000
/** No version text is longer; a program that ignores the argument may print without end. */
const OUTPUT_LIMIT = 1_048_576
const FIRST_LINE_LENGTH = 40

/** The standard look-up of a program. */
export const locate = (name: string): Promise<string | null> => platform.locate(name, { timeoutMs: EXEC_TIMEOUT })

interface RunOptions {
  cwd?: string
  env?: NodeJS.ProcessEnv
  timeoutMs?: number
}

/** The version that the program at this path prints. */
export async function programVersion(path: string, options: RunOptions = {}): Promise<string | undefined> {
  try {
    const { out, err } = await outputOf(path, ['--version'], options)
    return extractVersion(out) ?? extractVersion(err)
  } catch {
    return undefined // the program could not be started, or the network guard refused it
  }
}

/** What a program prints until it ends, fails or runs out of time: any of it may hold the answer. Killed, it has no code. */
export async function outputOf(
  path: string,
  args: string[],
  { cwd, env, timeoutMs = EXEC_TIMEOUT }: RunOptions = {},
): Promise<{ out: string; err: string; code: number | null }> {
  if (cwd) requireFolder(cwd)
  const { bin, args: planned, verbatim } = platform.spawnPlan(path, args)
  const child = spawn(bin, planned, {
    cwd,
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
    windowsVerbatimArguments: verbatim,
  })
  return new Promise((resolve, reject) => {
    const texts = { out: '', err: '' }
    const finish = () => {
      clearTimeout(timer)
      resolve({ ...texts, code: child.exitCode })
    }
    const stop = async () => {
      // a helper that the program left behind may hold the pipes open for ever
      child.stdout.destroy()
      child.stderr.destroy()
      if (child.pid) await platform.killProcessTree(child.pid)
      finish()
    }
    const timer = setTimeout(stop, timeoutMs)
    for (const [key, stream] of [['out', child.stdout] as const, ['err', child.stderr] as const]) {
      stream.setEncoding('utf8').on('data', (piece: string) => {
        texts[key] += piece
        if (texts[key].length > OUTPUT_LIMIT) stop()
      })
    }
    child.once('close', finish).once('error', (error) => {
      clearTimeout(timer)
      reject(error)
    })
  })
}

/** The first version number that stands as a word of its own, else the first line. */
export function extractVersion(text: string): string | undefined {
  const number = /\bv?(\d+\.\d+(?:\.\d+)?(?:[-+][\w.]+)?)\b/.exec(text)?.[1]
  return number ?? (text.trim().split('\n', 1)[0]?.trim().slice(0, FIRST_LINE_LENGTH) || undefined)
}
