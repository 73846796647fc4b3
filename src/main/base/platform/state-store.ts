import { access, copyFile, readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, serialQueue } from '#shared/base'
import {
  copyFileAtomic,
  isMissing,
  readTextRetry,
  renameWithRetry,
  sweepAtomicTemps,
  writeJsonAtomic,
} from '#shared/platform'
import type { LoadedState } from '#shared/window/state'

export const STATE_VERSION = 2
/** Gathers the changes of a gesture into one write. */
const SAVE_DELAY_MS = 300
/** Changes that never pause are on disk within two seconds, of which the write itself may take a part. */
const LONGEST_SAVE_DELAY_MS = 1500
/** A disk may be full for a while. */
const RETRY_MS = 10_000
/** Removable drives keep times to two seconds: closer ones say nothing about which copy is newer. */
const COARSE_CLOCK_MS = 2000

const SET_ASIDE = /^state\.json(?:\.\w+)?\.broken-(\d+)$/

const NO_ACCESS =
  'Нет доступа к сохранённым проектам. Проверьте права на папку данных и повторите загрузку; исходные файлы не изменены.'
const UNREADABLE =
  'Не удалось прочитать сохранённые проекты и резервную копию. Файлы сохранены; восстановите state.json или повторите загрузку после устранения ошибки доступа.'
const REFUSED = 'Не удалось сохранить проекты: получено некорректное состояние.'
const NOT_WRITTEN =
  'Изменения проектов не сохранены. Проверьте место на диске и права доступа, затем повторите сохранение.'

/** Null: the latest state is on disk; a text: why it is not. */
export type SaveResultListener = (problem: string | null) => void

export interface StateStore {
  statePath(): string
  /** Reads the disk each time; a save that still waits for its delay is not seen. */
  loadState(): Promise<LoadedState>
  /** False when the state was refused. */
  saveState(state: unknown): state is LoadedState
  /** Writes what waits at once; resolves when nothing is left to write, rejects when that failed. */
  flush(): Promise<void>
  onStateSaveResult(listener: SaveResultListener): void
  /** Sets the unreadable files aside, so that the next load starts empty; resolves with their new paths. */
  quarantineState(now?: number): Promise<string[]>
  /** The time of the last file that was set aside, in this run or an earlier one; 0 when there is none. */
  lastSetAside(): Promise<number>
  /** When the copy was made that a load of this process had to take; it lacks what was changed later. */
  restoredFrom(): number | undefined
}

const isPane = (value: unknown) => isRecord(value) && typeof value.id === 'string'
const isWorkspace = (value: unknown) =>
  isRecord(value) &&
  typeof value.id === 'string' &&
  typeof value.root === 'string' &&
  Array.isArray(value.panes) &&
  value.panes.every(isPane)

/** Checks only the basic structure: the pages normalise the rest. */
export const validState = (value: unknown): value is LoadedState =>
  isRecord(value) && Array.isArray(value.workspaces) && value.workspaces.every(isWorkspace)

/** The workspaces of one profile in `state.json` of its user-data folder. */
export function createStateStore(folder: string): StateStore {
  const path = join(folder, 'state.json')
  const backup = `${path}.bak`
  const atStart = `${path}.start`
  const files = [path, backup, atStart]

  let pending: { text: string; revision: number } | undefined
  let revision = 0
  let timer: NodeJS.Timeout | undefined
  /** Runs from the oldest change that is not being written yet. */
  let longestTimer: NodeJS.Timeout | undefined
  const writes = serialQueue()
  let report: SaveResultListener = () => {}
  /** What the last load could not use is kept beside the new files before they replace it. */
  let damaged: string[] = []
  let restoredFrom: number | undefined

  const read = async (file: string): Promise<LoadedState | undefined> => {
    try {
      const value: unknown = JSON.parse(await readTextRetry(file))
      return validState(value) ? { ...value, version: STATE_VERSION } : undefined
    } catch {
      return undefined // the caller tries the next backup
    }
  }

  const writtenAt = (file: string): Promise<number> =>
    stat(file).then(
      ({ mtimeMs }) => mtimeMs,
      () => 0,
    )

  /** The newest copy that is whole: right after a start that is the one made then, later the one before the last save. */
  const readCopy = async (): Promise<LoadedState | undefined> => {
    const [previous, older] = await Promise.all([read(backup), read(atStart)])
    if (previous && !(older && (await writtenAt(atStart)) - (await writtenAt(backup)) > COARSE_CLOCK_MS)) {
      console.error('[store] state.json повреждён — восстановлено из state.json.bak')
      restoredFrom = await writtenAt(backup)
      return previous
    }
    if (!previous) damaged.push(backup)
    if (older) {
      const reason = previous ? 'state.json повреждён, .bak старше' : 'state.json и .bak нечитаемы'
      console.error(`[store] ${reason} — восстановлено из state.json.start`)
      restoredFrom = await writtenAt(atStart)
    }
    return older
  }

  const refuseToInvent = async () => {
    for (const file of files) {
      try {
        await access(file)
      } catch (error) {
        if (isMissing(error)) continue
        throw new Error(NO_ACCESS, { cause: error })
      }
      throw new Error(UNREADABLE)
    }
  }

  const write = async ({ text, revision: written }: { text: string; revision: number }) => {
    try {
      for (const file of damaged.splice(0)) {
        await copyFile(file, `${file}.broken-${Date.now()}`).catch(() => {
          // the file may be missing, and on a full disk the new state matters more
        })
      }
      await writeJsonAtomic(path, JSON.parse(text), { normalize: acceptValid })
    } catch (error) {
      if (revision === written && !pending) {
        pending = { text, revision: written }
        timer = flushAfter(RETRY_MS)
      }
      console.error('[store] не удалось сохранить state.json:', error)
      report(NOT_WRITTEN)
      throw error
    }
    if (revision === written) report(null)
  }

  const flush = (): Promise<void> => {
    if (!pending) return writes.outcome()
    const snapshot = pending
    pending = undefined
    clearTimeout(timer)
    clearTimeout(longestTimer)
    longestTimer = undefined
    return writes.run(() => write(snapshot))
  }

  const flushAfter = (ms: number) =>
    setTimeout(() => {
      flush().catch(() => {
        // reported by the write
      })
    }, ms)

  return {
    statePath: () => path,

    async loadState() {
      for (const file of [path, atStart]) void sweepAtomicTemps(file)
      const state = await read(path)
      damaged = state ? [] : [path]
      if (state) {
        await copyFileAtomic(path, atStart).catch(() => {
          // the older copy stays; the state itself is whole
        })
        return state
      }
      const copy = await readCopy()
      if (copy) return copy
      await refuseToInvent()
      return { version: STATE_VERSION, workspaces: [] }
    },

    saveState(state): state is LoadedState {
      if (!validState(state)) {
        console.error('[store] отклонено сохранение состояния без списка воркспейсов')
        report(REFUSED)
        return false
      }
      revision += 1
      pending = { text: JSON.stringify({ ...state, version: STATE_VERSION }), revision }
      clearTimeout(timer)
      timer = flushAfter(SAVE_DELAY_MS)
      longestTimer ??= flushAfter(LONGEST_SAVE_DELAY_MS)
      return true
    },

    flush,
    onStateSaveResult(listener) {
      report = listener
    },

    async quarantineState(now = Date.now()) {
      const moved: string[] = []
      for (const file of files) {
        const aside = `${file}.broken-${now}`
        try {
          await renameWithRetry(file, aside)
          moved.push(aside)
        } catch {
          // missing, or held by another program: the next load says so
        }
      }
      return moved
    },

    async lastSetAside() {
      const times = (await readdir(folder)).map((name) => Number(SET_ASIDE.exec(name)?.[1] ?? 0))
      return Math.max(0, ...times)
    },

    restoredFrom: () => restoredFrom,
  }
}

const acceptValid = (value: unknown) => (validState(value) ? value : null)
