import { existsSync } from 'node:fs'
import { serialQueue } from '#shared/base'
import { type Normalizer, readWithBackup, readWithBackupSync, writeJsonAtomic } from './json-file.ts'

/** Long enough for one user action's burst of changes, short enough to lose nothing that the user remembers. */
const DEBOUNCE_MS = 300
/** A disk may be full for a while. */
const RETRY_MS = 10_000

export interface JsonStoreOptions<T> {
  /** a fresh initial value */
  fallback: () => T
  normalize?: Normalizer<T>
  debounceMs?: number
  backup?: boolean
  pretty?: boolean
}

export interface JsonStore<T> {
  readonly path: string
  load(): Promise<T>
  loadSync(): T
  /** Writes now; rejects when the write fails or the last load could not read the file. */
  write(value: T): Promise<void>
  /** Writes now, and again later what the disk refuses; failures go to the log. */
  keep(value: T): Promise<void>
  /** As `keep`, but a little later, once for a burst of calls. */
  save(value: T): void
  /** Writes what `keep` and `save` still hold back. Call it before the process ends. */
  flush(): Promise<void>
}

export function atomicJsonFile<T>(path: string, options: JsonStoreOptions<T>): JsonStore<T> {
  const { fallback, normalize, debounceMs = DEBOUNCE_MS, backup, pretty } = options
  let timer: NodeJS.Timeout | undefined
  let pending: { value: T } | undefined
  let revision = 0
  let readBlocked = false
  const writes = serialQueue()

  const copy = (value: T): T => JSON.parse(JSON.stringify(value))

  const queue = (value: T): Promise<void> => {
    if (readBlocked) {
      const reason = 'не прочитан при загрузке (занят или нет доступа) — запись отменена, чтобы не затереть данные'
      return Promise.reject(new Error(`${path} ${reason}`))
    }
    const write = () => writeJsonAtomic(path, value, { backup, pretty, normalize })
    return writes.run(write)
  }

  const flush = (): Promise<void> => {
    clearTimeout(timer)
    if (!pending) return writes.outcome()
    const { value } = pending
    const flushed = revision
    pending = undefined
    return queue(value).catch((error: unknown) => {
      // What came since has its own time.
      if (revision === flushed) {
        pending = { value }
        if (!readBlocked) flushLater(RETRY_MS)
      }
      throw error
    })
  }

  const flushOrLog = (): Promise<void> =>
    flush().catch((error: unknown) => console.error(`[json-file] не удалось записать ${path}:`, error))
  const flushLater = (ms: number) => {
    clearTimeout(timer)
    timer = setTimeout(flushOrLog, ms)
  }

  const hold = (value: T) => {
    pending = { value: copy(value) }
    revision++
  }

  return {
    path,
    async load() {
      const { value, blocked } = await readWithBackup(path, normalize)
      readBlocked = blocked
      if (value !== null) return value
      if (!blocked && existsSync(path)) {
        console.warn(`[json-file] ${path} нечитаем, .bak нет — начинаем с пустого`)
      }
      return fallback()
    },
    loadSync() {
      const { value, blocked } = readWithBackupSync(path, normalize)
      readBlocked = blocked
      return value ?? fallback()
    },
    async write(value) {
      const written = copy(value)
      revision++
      clearTimeout(timer)
      pending = undefined
      return queue(written)
    },
    keep(value) {
      hold(value)
      return flushOrLog()
    },
    save(value) {
      hold(value)
      flushLater(debounceMs)
    },
    flush,
  }
}
