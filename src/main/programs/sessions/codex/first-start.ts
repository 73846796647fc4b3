import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { admitProgram } from '#main/base/processes'
import { withDeadline } from '#shared/base'
import { platform } from '#shared/platform'
import { createFirstStarts } from '../first-starts.ts'
import { openDatabase } from '../sqlite.ts'
import { codexHome } from './rollouts.ts'
import { closeCodexSnapshots } from './snapshots.ts'

type Env = Readonly<Record<string, string | undefined>>

const STATE_DATABASE = /^state_\d+\.sqlite$/
const BUSY_TIMEOUT_MS = 100
/** So long every Codex takes the mark of one that was killed for the work of one that runs. */
const MARK_S = 900
const LOOK_AGAIN_MS = 1000
/** Right after the computer's start the program needs this long for nothing. */
const START_MS = 20_000
/** Whoever sees nothing happen for longer is told why. */
const UNTOLD_MS = 3000
const WAITS = 'Codex готовит свою базу бесед и начнёт работу, когда закончит.'

function isMarked(path: string): boolean {
  try {
    const db = openDatabase(path, { readonly: true, busyMs: BUSY_TIMEOUT_MS })
    try {
      const since = Math.floor(Date.now() / 1000) - MARK_S
      const marks = db.prepare("SELECT 1 FROM backfill_state WHERE status = 'running' AND updated_at > ?")
      return marks.get(since) !== undefined
    } finally {
      db.close()
    }
  } catch {
    return false // a version without the mark, or one that has only begun
  }
}

function stateDatabases(home: string): string[] {
  try {
    const names = readdirSync(home).filter((name) => STATE_DATABASE.test(name))
    return names.map((name) => join(home, name))
  } catch {
    return [] // it was never started
  }
}

/**
 * At the first start of a new version, Codex takes all earlier sessions into its database, which may last minutes. If it is
 * killed meanwhile, no Codex starts for a quarter of an hour. Left alone, it ends with its input.
 */
export const codexTakesSessionsIn = (env?: Env): boolean => stateDatabases(codexHome(env)).some(isMarked)

/** Resolves as soon as Codex can be killed without harm; rejects when the signal ends the wait. */
export async function codexMayEnd(env?: Env, signal?: AbortSignal): Promise<void> {
  while (codexTakesSessionsIn(env)) await pause(LOOK_AGAIN_MS, undefined, { ref: false, signal })
}

const firstStart = createFirstStarts('codex')

/** Without input it makes its database ready and ends. */
async function startAlone(path: string, env: Env): Promise<boolean> {
  const admitted = admitProgram(env)
  const { bin, args, verbatim } = platform.spawnPlan(path, ['app-server'])
  const child = spawn(bin, args, {
    cwd: homedir(),
    env: { ...env },
    stdio: 'ignore',
    windowsHide: true,
    windowsVerbatimArguments: verbatim,
  })
  admitted(child)
  const ended = once(child, 'exit')
  await withDeadline(ended, START_MS, () => {})
  await codexMayEnd(env)
  if (child.exitCode === null && child.signalCode === null && child.pid) await platform.killProcessTree(child.pid)
  return child.exitCode === 0
}

export interface CodexStart {
  /** the program, where that is known */
  path?: string | null
  env: Env
  /** ends the wait */
  signal?: AbortSignal
  /** Hears why the start takes so long. */
  tell?(text: string): void
}

async function readyToStart({ path, env, signal }: CodexStart): Promise<void> {
  const home = codexHome(env)
  const hasStore = () => stateDatabases(home).length > 0
  if (path) await firstStart({ path, home, hasStore, prepare: () => startAlone(path, env) })
  await closeCodexSnapshots(env)
  // Another than ours may be at it, such as the user's own in a terminal.
  await codexMayEnd(env, signal)
}

/**
 * Resolves when Codex can be started in this environment. While one takes the earlier sessions in, every other writes so into
 * its input line, waits for 30 seconds and then ends, calling its database damaged.
 */
export async function codexMayStart(start: CodexStart): Promise<void> {
  const ready = readyToStart(start)
  await withDeadline(ready, UNTOLD_MS, () => start.tell?.(WAITS))
  await ready
}
