import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import { paneFile, yeltoPath } from '#main/base/platform'
import { serialQueues } from '#shared/base'
import {
  isNowhere,
  orMissing,
  PRIVATE_FILE,
  PRIVATE_FOLDER,
  readTextRetry,
  readTextRetrySync,
  renameWithRetry,
} from '#shared/platform'
import { tagSnapshotSize, untagSnapshot } from '#shared/programs/terminals'
import { endedHistory, type SavedHistory, type ScrollbackMirror } from './mirror.ts'

/** UTF-16 units of history in one file. */
const SCROLLBACK_FILE_CAP = 8_000_000
/** Serialising stops the main process for a moment, which someone who types would notice. */
const PERIODIC_TYPING_IDLE_MS = 2000
const PERIODIC_TYPING_MAX_WAIT_MS = 15_000
const PERIODIC_PANE_GAP_MS = 250
const QUIT_POLL_MS = 15
/** The state file may be an old copy: what it no longer names stays for a week. */
const ORPHAN_AGE_MS = 7 * 24 * 60 * 60 * 1000

const EXTENSION = '.ans'

/** Takes out of a history what must not reach the disk. When one throws, nothing is written. */
export type HistoryFilter = (text: string) => string

export interface ScrollbackFilesDeps {
  mirror: ScrollbackMirror
  /** Whether the back-end has a process for the pane. */
  isAlive(paneId: string): boolean
  filters: readonly HistoryFilter[]
  /** When any pane was last typed into, in the time of `performance.now()`. */
  lastInputAt(): number
  /** The pane's history is on the disk, with all that its program printed up to the batch `seq`. */
  saved(paneId: string, seq: number): void
}

/** Without a number where the program that printed it has ended: the next one has numbers of its own. */
type KnownHistory = Pick<SavedHistory, 'text'> & Partial<SavedHistory>

const folder = () => yeltoPath('scrollback')

/** The pane's file; none for an id that is no safe file name. */
const fileOf = (paneId: string): string | undefined => paneFile(folder(), paneId, EXTENSION)

/** Keeps the history of every pane on the disk, beyond the life of its process and of the application. */
export class ScrollbackFiles {
  private temporaryFiles = 0
  /** writes, reads and removals of each pane's file, so that an old text never lands after a newer one */
  private readonly accesses = serialQueues()
  /** histories that the disk has refused, and the mirror holds only with the line that ends them */
  private readonly refused = new Map<string, string>()
  /**
   * Histories that could not be read as their panes went on, as soon as they can be: the mirror knows nothing of them, and
   * what it has belongs behind them.
   */
  private readonly earlier = new Map<string, string | undefined>()
  private periodicRunning = false
  private periodicStopped = false

  constructor(private readonly deps: ScrollbackFilesDeps) {}

  /** Never fails: the previous file stays, and the mirror brings the text again at the next save. */
  async write(paneId: string, { text, seq }: KnownHistory): Promise<boolean> {
    const file = fileOf(paneId)
    if (!file) return false
    try {
      await this.accesses.run(paneId, async () => {
        const whole = await this.behindEarlier(paneId, file, text)
        await this.replace(file, fileText(this.filtered(whole)))
      })
      this.refused.delete(paneId)
      if (seq !== undefined) this.deps.saved(paneId, seq)
      return true
    } catch (error) {
      console.error(`[scrollback] история панели ${paneId} не записана:`, error)
      this.deps.mirror.saveFailed(paneId)
      return false
    }
  }

  /** One pass over the panes that printed since the last one. */
  async savePeriodic(): Promise<void> {
    if (this.periodicRunning || this.periodicStopped) return
    this.periodicRunning = true
    try {
      for (const paneId of this.deps.mirror.takeDirty()) {
        await this.whileTyping()
        if (this.periodicStopped) return
        const history = await this.changed(paneId, true)
        if (!history) {
          await nextTurn()
          continue
        }
        await this.write(paneId, history)
        await sleep(PERIODIC_PANE_GAP_MS)
      }
    } finally {
      this.periodicRunning = false
    }
  }

  /** Saves every pane that changed, the ones that printed last first, and stops the periodic saves for good. */
  async saveOnQuit(budgetMs: number): Promise<void> {
    const deadline = performance.now() + budgetMs
    this.periodicStopped = true
    while (this.periodicRunning && performance.now() < deadline) await sleep(QUIT_POLL_MS)
    const { mirror } = this.deps
    const writes: Promise<boolean>[] = []
    for (const paneId of new Set([...mirror.takeDirty(), ...mirror.all()])) {
      if (performance.now() >= deadline) break
      const history = await this.changed(paneId)
      if (history) writes.push(this.write(paneId, history))
    }
    await Promise.all(writes)
  }

  async savePanes(paneIds: readonly string[]): Promise<void> {
    const save = async (paneId: string) => {
      const history = await this.deps.mirror.serialize(paneId)
      if (history) await this.write(paneId, history)
    }
    await Promise.all(paneIds.map(save))
  }

  /** What an ended program printed last, which the daemon no longer has. */
  async saveEnded(paneId: string): Promise<void> {
    const history = await this.changed(paneId, true)
    // By now another program may run in the pane, which has numbers of its own.
    if (history) await this.write(paneId, { text: history.text })
  }

  /** For a pane that starts without a window. */
  async loadMirrorHistory(paneId: string): Promise<void> {
    const { mirror } = this.deps
    const text = mirror.hasBegun(paneId) ? '' : await this.read(paneId)
    if (text && !mirror.hasBegun(paneId)) this.goOnFrom(paneId, text)
  }

  /** For a window that opens a pane without a process; window and mirror go on from the same lines. */
  async load(paneId: string): Promise<string> {
    if (!fileOf(paneId)) return ''
    // What an ended program printed last may not be on the disk yet.
    const history = this.deps.isAlive(paneId) ? undefined : await this.changed(paneId)
    if (history && !(await this.write(paneId, history))) this.refused.set(paneId, history.text)
    const refused = this.refused.get(paneId)
    const text = refused ?? (await this.read(paneId))
    // A program that was started meanwhile draws on the mirror already.
    if (this.deps.isAlive(paneId)) return text
    if (text && refused === undefined) this.goOnFrom(paneId, text)
    else this.deps.mirror.reset(paneId, text && endedHistory(text))
    return text
  }

  /** The history of a pane whose program outlived the last run; its new output must not get in before. */
  readAtOnce(paneId: string): string {
    const file = fileOf(paneId)
    try {
      return file ? readTextRetrySync(file) : ''
    } catch (error) {
      return this.withoutHistory(paneId, error)
    }
  }

  async remove(paneId: string): Promise<void> {
    this.refused.delete(paneId)
    this.earlier.delete(paneId)
    const file = fileOf(paneId)
    if (file) await this.accesses.run(paneId, () => rm(file, { force: true })).catch(() => {}) // swept up later
  }

  /** Removes old files of panes that no longer exist. */
  async sweepOrphans(paneIds: () => Promise<ReadonlySet<string>>): Promise<void> {
    try {
      const known = await paneIds()
      const names = await readdir(folder()).catch(() => [])
      // Also what a write that was killed has left.
      const orphans = names.filter((name) => !known.has(name.replace(`${EXTENSION}.unread`, '').replace(EXTENSION, '')))
      const removed = await Promise.all(orphans.map((name) => removeWhenOld(join(folder(), name))))
      const count = removed.filter(Boolean).length
      if (count > 0) console.log(`[scrollback] убрано снимков сирот: ${count}`)
    } catch (error) {
      console.error('[scrollback] уборка сирот:', error)
    }
  }

  private filtered(text: string): string {
    return this.deps.filters.reduce((rest, filter) => filter(rest), text)
  }

  private async changed(paneId: string, paced = false): Promise<KnownHistory | undefined> {
    const history = await this.deps.mirror.serializeIfChanged(paneId, paced)
    const text = this.refused.get(paneId)
    return history ?? (text === undefined ? undefined : { text })
  }

  private async whileTyping() {
    const end = performance.now() + PERIODIC_TYPING_MAX_WAIT_MS
    const typing = () => performance.now() - this.deps.lastInputAt() < PERIODIC_TYPING_IDLE_MS
    while (typing() && performance.now() < end && !this.periodicStopped) await sleep(PERIODIC_PANE_GAP_MS)
  }

  /** The empty text when there is no history or it cannot be read. */
  private async read(paneId: string): Promise<string> {
    const file = fileOf(paneId)
    if (!file) return ''
    return this.accesses.run(paneId, () => readTextRetry(file)).catch((error) => this.withoutHistory(paneId, error))
  }

  private withoutHistory(paneId: string, error: unknown): string {
    if (!isNowhere(error)) {
      console.error(`[scrollback] история панели ${paneId} не прочитана:`, error)
      this.earlier.set(paneId, undefined)
    }
    return ''
  }

  /** The mirror has the pane's whole history from now on. */
  private goOnFrom(paneId: string, text: string) {
    this.deps.mirror.reset(paneId, endedHistory(text))
    this.earlier.delete(paneId)
  }

  /** Rejects as long as the earlier history can't be read: it stays then, at the quit beside the new one. */
  private async behindEarlier(paneId: string, file: string, text: string): Promise<string> {
    if (!this.earlier.has(paneId)) return text
    const read = () =>
      orMissing(readTextRetry(file)).catch(async (error) => {
        if (!this.periodicStopped) throw error
        // Perhaps nobody can ever read it, and each day's history would be lost.
        await renameWithRetry(file, `${file}.unread`)
      })
    const earlier = this.earlier.get(paneId) ?? (await read()) ?? ''
    this.earlier.set(paneId, earlier)
    if (!earlier) return text
    const { size, body } = untagSnapshot(text)
    const whole = endedHistory(untagSnapshot(earlier).body) + body
    return size ? tagSnapshotSize(whole, size.cols, size.rows) : whole
  }

  private async replace(file: string, text: string) {
    const temporary = `${file}.${++this.temporaryFiles}.tmp`
    await mkdir(folder(), { recursive: true, mode: PRIVATE_FOLDER })
    try {
      await writeFile(temporary, text, { mode: PRIVATE_FILE })
      await renameWithRetry(temporary, file)
    } catch (error) {
      await rm(temporary, { force: true }).catch(() => {}) // the first error is the one that matters
      throw error
    }
  }
}

/** What a file holds: the newest part of a long history, from the start of a line. */
export function fileText(serialised: string): string {
  const { size, body } = untagSnapshot(serialised)
  const kept = body.length > SCROLLBACK_FILE_CAP ? fromLineStart(body.slice(-SCROLLBACK_FILE_CAP)) : body
  return size ? tagSnapshotSize(kept, size.cols, size.rows) : kept
}

function fromLineStart(text: string): string {
  const lineFeed = text.indexOf('\n')
  return lineFeed > 0 ? text.slice(lineFeed + 1) : text
}

async function removeWhenOld(path: string): Promise<boolean> {
  try {
    const { mtimeMs } = await stat(path)
    if (Date.now() - mtimeMs < ORPHAN_AGE_MS) return false
    await rm(path)
    return true
  } catch {
    return false // nothing waits for the space
  }
}
