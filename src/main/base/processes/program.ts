import { spawn } from 'node:child_process'
import { closeSync, openSync, readSync } from 'node:fs'
import { wellFormedJson } from '#shared/base'
import { encodeFrame, pickEnv, platform, requireFolder } from '#shared/platform'
import { withDirectLoopback } from './environment.ts'
import { readMessages } from './read-messages.ts'
import { endWithApplication } from './watchdog.ts'
import { admitProgram } from './ways.ts'

const STDERR_KEPT = 4000
/** What the program started may keep its pipes open for ever; its own last words are read long before this. */
const LAST_WORDS_MS = 1000

export interface Place {
  cwd: string
  env: Record<string, string>
  /** The PATH for what it starts, in a project with a version of Node.js of its own. */
  commandPath?: string
  /** No agent program: the user's choice of a proxy for these is not meant for it. */
  isOwnService?: true
}

export interface Exit {
  /** null after a signal or a failed start */
  code: number | null
  /** the end of what the program complained about */
  stderr: string
  started: boolean
}

const SCRIPT_START_BYTES = 128
const NODE_SCRIPT = /^#!.*\benv (?:-S )?node\b/

function startOf(path: string): string {
  let file: number | undefined
  try {
    file = openSync(path, 'r')
    const buffer = Buffer.alloc(SCRIPT_START_BYTES)
    return buffer.toString('latin1', 0, readSync(file, buffer))
  } catch {
    return '' // no script, since those must be readable; of a program that is gone its start tells
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

/**
 * The project's Node.js may be too old for an agent program, which then starts with the one that it has everywhere else. Of
 * other scripts nobody knows how they look for it: what they start goes by that one too.
 */
function withCommandPath(path: string, args: readonly string[], { env, commandPath }: Place) {
  const own = { path, args, env }
  if (!commandPath) return own
  const changed = { ...env, PATH: commandPath }
  const start = startOf(path)
  if (!start.startsWith('#!')) return { path, args, env: changed }
  const node = NODE_SCRIPT.test(start) && platform.findExecutable('node', env)
  return node ? { path: node, args: [path, ...args], env: changed } : own
}

export type Program = ReturnType<typeof startProgram>

export const findProgram = (name: string, { env }: Pick<Place, 'env'>) => platform.locate(name, { env })

/** A program that we speak with. It ends with all that it started, at the latest when the application does. */
export function startProgram(program: string, given: readonly string[], place: Place) {
  const { cwd, isOwnService } = place
  requireFolder(cwd)
  const { path, args, env } = withCommandPath(program, given, place)
  const admitted = isOwnService ? undefined : admitProgram(env)
  const plan = platform.spawnPlan(path, args, pickEnv(env, 'ComSpec'))
  // On Windows Node itself keeps children that are not detached in a job that ends with this process.
  const child = spawn(plan.bin, plan.args, {
    cwd,
    env: withDirectLoopback(env),
    detached: !platform.isWindows,
    windowsHide: true,
    windowsVerbatimArguments: plan.verbatim,
  })
  const { pid, stdin, stdout } = child
  const release = pid && !platform.isWindows ? endWithApplication(pid) : undefined
  const timers: NodeJS.Timeout[] = []
  let stderr = ''
  let running = true
  let allRead = async () => {}

  const exited = new Promise<Exit>((resolve) => {
    const end = (code: number | null) => {
      running = false
      for (const timer of timers) clearTimeout(timer)
      for (const stream of child.stdio) stream?.destroy()
      void allRead().then(() => resolve({ code, stderr: stderr.trim(), started: pid !== undefined }))
    }
    child.on('error', (error) => {
      stderr += `\n${error.message}`
      end(null)
    })
    child.once('exit', (code) => {
      running = false
      release?.()
      timers.push(setTimeout(() => setImmediate(end, code), LAST_WORDS_MS))
    })
    child.once('close', end)
  })
  child.stderr.setEncoding('utf8').on('data', (piece: string) => {
    stderr = (stderr + piece).slice(-STDERR_KEPT)
  })

  function kill(afterMs = 0) {
    if (!running || !pid) return
    if (afterMs > 0) timers.push(setTimeout(kill, afterMs))
    else void platform.killProcessTree(pid)
  }
  admitted?.(child, (reason) => {
    stderr = `${reason}\n`
    kill()
  })
  // A program that no longer reads is usually ending, and its exit says why. Otherwise it is of no use.
  stdin.on('error', () => kill(LAST_WORDS_MS))

  return {
    stdout,
    stderr: child.stderr,
    exited,
    kill,
    /** Hands over each JSON record that the program prints on a line; `exited` comes after the last one. */
    onMessage(take: (message: Record<string, unknown>) => void) {
      allRead = readMessages(stdout, take)
    },
    /** False when its input is closed. */
    write(message: object): boolean {
      if (!stdin.writable) return false
      stdin.write(wellFormedJson(encodeFrame(message)))
      return true
    },
    closeInput(lastText = '') {
      if (stdin.writable) stdin.end(lastText)
    },
  }
}
