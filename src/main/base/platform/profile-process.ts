import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import { liveProfiles } from './instance-markers.ts'
import { ownNode } from './node-script.ts'

const UP_POLL_MS = 250
/** A cold start behind a virus scanner takes this long. */
const UP_TIMEOUT_MS = 25_000

/** Variables that the new process must not inherit: it has to open a visible window. */
const OWN_VARIABLES = { YELTO_BACKGROUND: undefined }

/**
 * Starts the application once more. The process outlives this one. What this process was asked to do at its start (a
 * screenshot, say) is not asked again. `command`: Node.js and the program, which may both be newer, and its arguments.
 */
export async function launchProfileProcess(
  id: string,
  command: readonly string[] = [ownNode(), ...process.argv.slice(1, 2)],
): Promise<void> {
  const [node = '', ...args] = command
  const child = spawn(node, [...process.execArgv, ...args], {
    detached: true,
    stdio: 'ignore',
    env: { ...process.env, ...OWN_VARIABLES, YELTO_PROFILE: id },
  })
  child.unref()
  await once(child, 'spawn')
}

export async function waitProfileUp(id: string, timeoutMs = UP_TIMEOUT_MS): Promise<boolean> {
  const started = performance.now()
  while (!liveProfiles().has(id)) {
    if (performance.now() - started > timeoutMs) return false
    await sleep(UP_POLL_MS)
  }
  return true
}
