import type { GlobalKeys, Power } from '#desktop'
import { serialQueue } from '#shared/base'
import type { ShotHotkey } from '#shared/screenshots'

type Grabbed = Exclude<Awaited<ReturnType<GlobalKeys['grab']>>, string>

export interface Hotkeys {
  /** Replaces all screenshot keys. */
  applyHotkeys(accelerators: readonly string[]): Promise<ShotHotkey[]>
  /** True when the user presses the key in time: another program may take what the system has given us. */
  verifyHotkey(accelerator: string, timeoutMs?: number): Promise<boolean>
  /** Another program had a key, perhaps ours with another profile, and may be closed by now. */
  retryTaken(): void
}

const VERIFY_MS = 5000
/** All screenshot keys rest meanwhile. */
const LONGEST_VERIFY_MS = 60_000
const LOGGED_CHARACTERS = 100
/** A program lets its keys go some time after its window is closed and ours has the focus. */
const RETRY_MS = 2000
const RETRIES = 5

/** The keys that start a screenshot, whichever program has the focus. `action` gets the accelerator. */
export function createHotkeys(keys: GlobalKeys, power: Power, action: (accelerator: string) => void): Hotkeys {
  let current: readonly string[] = []
  let grabbed: Grabbed[] = []
  /** One of the keys was another program's when they were last asked for. */
  let isTaken = false
  /** A change waits for the one before it: keys that it did not know of would stay grabbed. */
  const changes = serialQueue()

  const releaseAll = () => {
    for (const key of grabbed) key.release()
    grabbed = []
  }
  const grab = async (accel: string, onPress: () => void): Promise<ShotHotkey> => {
    const key = await keys.grab(accel, onPress)
    if (typeof key === 'object') {
      grabbed.push(key)
      return { accel, registered: true }
    }
    if (key === 'unavailable') return { accel, registered: false, unavailable: true }
    if (!isTaken) console.error(`[shot] хоткей ${accel.slice(0, LOGGED_CHARACTERS)} занят другим приложением`)
    return { accel, registered: false }
  }
  const press = (accel: string) => {
    try {
      action(accel)
    } catch (error) {
      console.error('[shot] обработчик хоткея упал:', error)
    }
  }
  const registerAll = async () => {
    releaseAll()
    const results: ShotHotkey[] = []
    for (const accel of current.filter(Boolean)) results.push(await grab(accel, () => press(accel)))
    isTaken = results.some(({ registered, unavailable }) => !registered && !unavailable)
    return results
  }

  for (const event of ['resume', 'unlock'] as const) {
    power.on(event, () => current.length > 0 && void changes.run(registerAll))
  }

  let retry: NodeJS.Timeout | undefined
  const tryTaken = (retries: number) => {
    clearTimeout(retry)
    if (!isTaken) return
    void changes.run(registerAll)
    if (retries > 0) retry = setTimeout(tryTaken, RETRY_MS, retries - 1).unref()
  }

  return {
    applyHotkeys: (accelerators) =>
      changes.run(() => {
        current = [...accelerators]
        isTaken = false
        return registerAll()
      }),

    verifyHotkey: (accelerator, timeoutMs = VERIFY_MS) =>
      changes.run(async () => {
        releaseAll()
        try {
          return await new Promise<boolean>((answer, fail) => {
            const timer = setTimeout(answer, Math.min(timeoutMs, LONGEST_VERIFY_MS), false)
            const end = (pressed: boolean) => {
              clearTimeout(timer)
              answer(pressed)
            }
            grab(accelerator, () => end(true)).then(({ registered }) => !registered && end(false), fail)
          })
        } finally {
          await registerAll()
        }
      }),

    retryTaken: () => tryTaken(RETRIES),
  }
}
