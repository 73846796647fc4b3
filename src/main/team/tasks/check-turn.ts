import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { commonDirOf, GitBusyError, underLock } from '#main/base/git'
import { serialQueues } from '#shared/base'
import { pathKey } from '#shared/platform'

const LOOK_EVERY_MS = 1000

const checks = serialQueues()

/**
 * One check of a project after the other, those of the window and of the executor alike: tests that run side by side
 * answer each other on fixed ports, and each merge would make the other checks void. Tells by `onWait` that it has to wait.
 */
export async function withCheckTurn<T>(
  root: string,
  signal: AbortSignal,
  onWait: () => unknown,
  check: () => Promise<T>,
): Promise<T> {
  const common = await commonDirOf(root)
  let waits = checks.isBusy(pathKey(common))
  if (waits) await onWait()

  async function inTurn(): Promise<T> {
    for (;;) {
      signal.throwIfAborted()
      let began = false
      const begin = () => {
        began = true
        return check()
      }
      try {
        return await underLock(join(common, 'yelto-check.lock'), begin)
      } catch (error) {
        if (began || !(error instanceof GitBusyError)) throw error
      }
      if (!waits) await onWait()
      waits = true
      await pause(LOOK_EVERY_MS, undefined, { signal })
    }
  }

  signal.throwIfAborted()
  return new Promise((resolve, reject) => {
    // Whoever is stopped before its turn doesn't wait for it.
    const giveUp = () => reject(signal.reason)
    signal.addEventListener('abort', giveUp, { once: true })
    const job = () => {
      signal.removeEventListener('abort', giveUp)
      return inTurn()
    }
    checks.run(pathKey(common), job).then(resolve, reject)
  })
}
