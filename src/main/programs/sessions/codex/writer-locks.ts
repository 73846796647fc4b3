import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { isOpenElsewhere } from '../open-files.ts'
import { codexHome } from './rollouts.ts'

/** Codex keeps the conversation that "/clear" has ended for a minute. */
const KEPT_MS = 65_000
const LOOK_AGAIN_MS = 1000
const HELD =
  'Эту беседу ещё держит другой Codex. После /clear он отпускает её через минуту, и панель продолжит сама; ' +
  'если беседа открыта в другом терминале, закройте её там.'

/**
 * The file stays when its Codex has ended, and no process has it open. A Mac with a network drive out of reach may never tell:
 * each start would wait in vain.
 */
async function isHeld(lock: string): Promise<boolean> {
  const path = await realpath(lock).catch(() => undefined)
  return path !== undefined && (await isOpenElsewhere(path)) === true
}

/**
 * Resolves when no other Codex has the session: until then one that is to go on with it only shows it, and would wait for a
 * key. Whoever has it open for longer, Codex itself then tells the user.
 */
export async function codexLeaves(
  sessionId: string,
  env: Readonly<Record<string, string | undefined>>,
  tell: (text: string) => void,
): Promise<void> {
  const lock = join(codexHome(env), 'thread-writer-locks', `${sessionId}.lock`)
  const end = Date.now() + KEPT_MS
  for (let isTold = false; Date.now() < end && (await isHeld(lock)); isTold = true) {
    if (!isTold) tell(HELD)
    await pause(LOOK_AGAIN_MS, undefined, { ref: false })
  }
}
