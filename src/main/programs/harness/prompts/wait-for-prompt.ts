import type { Clock } from '#main/base/timing'
import { pause } from '#main/base/timing'
import type { Rows } from '../screens/rows.ts'
import { promptReady } from './readiness.ts'

const POLL_MS = 250
const FLOOR_MS = 2500
const QUIET_MS = 1000
const CEILING_MS = 60_000
/** OpenCode goes on turning one beside what was cut off. */
const SPINNERS = /[\u2800-\u28ff]/g

export interface PromptWatch {
  screen(): Rows
  /** False once the wait is cancelled. */
  alive(): boolean
  /** The program can't take a prompt yet: the human is asked something first, or it still does something else. */
  isHeldUp(): boolean
  clock: Clock
}

/** Waits for the input line of an agent that has just been started again; only its screen decides. */
export async function waitForPrompt(agent: string, { screen, alive, isHeldUp, clock }: PromptWatch): Promise<boolean> {
  let frame: string | undefined
  let still = 0
  for (let waited = POLL_MS; waited <= CEILING_MS; waited += POLL_MS) {
    await pause(clock, POLL_MS)
    if (!alive()) return false
    if (isHeldUp()) {
      waited = 0
      continue
    }
    const rows = screen()
    const now = rows.join('\n').replace(SPINNERS, '')
    still = now === frame ? still + POLL_MS : 0
    frame = now
    if (waited >= FLOOR_MS && still >= QUIET_MS && promptReady(agent, rows)) return true
  }
  return false
}
