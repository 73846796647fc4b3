import { appendFile, rename, stat } from 'node:fs/promises'
import { serialQueue } from '#shared/base'

/** One repeating fault must not fill the log, nor hide the others. */
const REPEAT_MS = 60_000
const KEYS_KEPT = 200
const KEY_LENGTH = 300
const RECORDS_PER_WINDOW = 20
const ROTATE_ABOVE_BYTES = 1_048_576
/** Far more than a stack takes. */
const RECORD_CHARACTERS = 20_000

export type LogCrash = (tag: string, info: unknown) => void

export interface CrashLog {
  log: LogCrash
  /** Rotates a log that has grown too large. */
  rotate(): Promise<void>
}

/** The file of the present profile, which may change between two records. */
export function createCrashLog(file: () => string, now: () => number = Date.now): CrashLog {
  const written = new Map<string, number>()
  let windowStart = 0
  let windowCount = 0
  const appends = serialQueue()

  const admit = (key: string, time: number) => {
    const last = written.get(key)
    if (last !== undefined && time - last < REPEAT_MS) return false
    if (written.size > KEYS_KEPT) written.clear()
    if (time - windowStart > REPEAT_MS) {
      windowStart = time
      windowCount = 0
    }
    if (++windowCount > RECORDS_PER_WINDOW) return false
    written.set(key, time)
    return true
  }

  return {
    log(tag, info) {
      const whole = typeof info === 'string' ? info : (JSON.stringify(info) ?? String(info))
      const text = whole.slice(0, RECORD_CHARACTERS)
      console.error('[crash]', tag, text)
      const time = now()
      if (!admit(`${tag}|${(text.split('\n', 1)[0] ?? '').slice(0, KEY_LENGTH)}`, time)) return
      const record = `[${new Date(time).toISOString()}] ${tag}: ${text}\n`
      // A log that cannot be written must not become a second fault; the console has the line.
      appends.run(() => appendFile(file(), record)).catch(() => {})
    },
    async rotate() {
      const path = file()
      try {
        if ((await stat(path)).size > ROTATE_ABOVE_BYTES) await rename(path, `${path}.1`)
      } catch {
        // Usually there is no log yet.
      }
    },
  }
}
