import { readdir, rm } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { activeProfileId, globalPath, liveProfiles } from '#main/base/platform'
import { awakeClock } from '#main/base/timing'
import { objectOrEmpty } from '#shared/base'
import { readWithBackup, sha256, withFileLock, writeJsonAtomic } from '#shared/platform'
import { AccountTurns, HOLD_MS } from './account-turns.ts'

const MINUTE = 60_000
/** A pane keeps its place only by asking again. */
const WAIT_SEEN_MS = 3 * MINUTE
/** So long the terminal daemon lets the programs of a profile run on whose application is gone, and a little more. */
const OUTLIVES_MS = 1.5 * MINUTE
const POLL_MS = 1000

interface Place {
  /** Copied profiles have panes with the same ids. */
  profile: string
  paneId: string
  since: number
  /** when the pane last asked or acted */
  touched: number
}

interface Queue {
  lock?: Place
  /** in the order of arrival */
  waiting: Place[]
}

export interface Waiting {
  /** from 1 */
  position: number
  /** or the first who waits, when the turn is free */
  holder: string
  since: number
}

/** Stands for the panes of other accounts. */
export const OTHER_ACCOUNT = ''

const FOLDER = 'releases'
const fileFor = (key: string) => globalPath(FOLDER, `${sha256(key).slice(0, 16)}.json`)

const isPlace = (value: unknown): value is Place => {
  const { profile, paneId, since, touched } = objectOrEmpty(value)
  return [profile, paneId].every((id) => typeof id === 'string') && [since, touched].every(Number.isFinite)
}

function queueIn(stored: unknown): Queue {
  const { lock, waiting } = objectOrEmpty(stored)
  return { ...(isPlace(lock) && { lock }), waiting: Array.isArray(waiting) ? waiting.filter(isPlace) : [] }
}

/** The clock may have been set back since. */
const agoOf = ({ touched }: Place) => Math.abs(Date.now() - touched)

const isOf = (paneId: string) => (place: Place | undefined) =>
  place?.paneId === paneId && place.profile === activeProfileId()

/**
 * Whose turn it is to release, for each repository. Kept in files, since the programs of panes outlive the application,
 * and other profiles may work on the same repository.
 */
export class ReleaseLocks {
  /** when each profile was first found closed */
  private readonly closed = new Map<string, number>()
  /** by file: the sign of life that the holder gave last, and when that was by `awakeNow` */
  private readonly signs = new Map<string, { touched: number; at: number }>()

  private readonly awakeNow = awakeClock()
  private readonly accounts = new AccountTurns()

  constructor(private readonly alive: (paneId: string) => boolean) {}

  /** Answers nothing once the pane has the turn, else where it stands when the time is up or the turn is not wanted. */
  async acquire(key: string, paneId: string, waitMs: number, wanted = () => true): Promise<Waiting | undefined> {
    const deadline = Date.now() + waitMs
    for (;;) {
      const waiting = (await this.tryAcquire(key, paneId)) ?? (await this.othersTurn(key, paneId))
      if (!waiting || Date.now() + POLL_MS > deadline) return waiting
      await pause(POLL_MS)
      if (!this.alive(paneId) || !wanted()) return waiting
    }
  }

  /** The holder is still at work. Never rejects: without this sign its turn only ends sooner. */
  async touch(key: string, paneId: string): Promise<void> {
    await this.change(fileFor(key), ({ lock }) => {
      if (lock && isOf(paneId)(lock)) lock.touched = Date.now()
    }).catch((error) => console.warn('[parallel] очередь выпуска не обновлена:', error))
  }

  /** True when the pane had the turn. */
  release(key: string, paneId: string): Promise<boolean> {
    this.accounts.end(paneId)
    return this.change(fileFor(key), (queue) => {
      const held = isOf(paneId)(queue.lock)
      if (held) queue.lock = undefined
      return held
    })
  }

  /** The pane leaves every queue; true when it had a turn. */
  async forget(paneId: string): Promise<boolean> {
    this.accounts.end(paneId)
    const names = await readdir(globalPath(FOLDER)).catch(() => [])
    const held = names
      .filter((name) => name.endsWith('.json'))
      .map((name) =>
        this.change(globalPath(FOLDER, name), (queue) => {
          const had = isOf(paneId)(queue.lock)
          if (had) queue.lock = undefined
          queue.waiting = queue.waiting.filter((place) => !isOf(paneId)(place))
          return had
        }),
      )
    return (await Promise.all(held)).includes(true)
  }

  async view(key: string): Promise<Queue> {
    const queue = await this.change(fileFor(key), (queue) => queue)
    const since = queue.lock ? undefined : await this.accounts.takenSince(key)
    if (since === undefined) return queue
    return { ...queue, lock: { profile: '', paneId: OTHER_ACCOUNT, since, touched: since } }
  }

  /** No pane has the turn. */
  async isFree(key: string): Promise<boolean> {
    return !(await this.view(key)).lock
  }

  async whenFree(key: string, signal: AbortSignal): Promise<void> {
    while (!(await this.isFree(key))) await pause(POLL_MS, undefined, { signal })
  }

  private async othersTurn(key: string, paneId: string): Promise<Waiting | undefined> {
    const since = await this.accounts.begin(key, paneId)
    if (since === undefined) return undefined
    await this.release(key, paneId)
    return { position: 1, holder: OTHER_ACCOUNT, since }
  }

  private tryAcquire(key: string, paneId: string): Promise<Waiting | undefined> {
    return this.change(fileFor(key), (queue) => {
      const now = Date.now()
      const own = { profile: activeProfileId(), paneId, since: now, touched: now }
      const first = queue.lock ?? queue.waiting[0] ?? own
      const at = queue.waiting.findIndex(isOf(paneId))
      if (isOf(paneId)(first)) {
        queue.lock = { ...own, since: queue.lock?.since ?? now }
        if (at >= 0) queue.waiting.splice(at, 1)
        return undefined
      }
      const place = queue.waiting[at]
      if (place) place.touched = now
      else queue.waiting.push(own)
      const position = place ? at + 1 : queue.waiting.length
      return { position, holder: first.paneId, since: queue.lock?.since ?? now }
    })
  }

  private change<T>(file: string, change: (queue: Queue) => T): Promise<T> {
    return withFileLock(file, async () => {
      const { value, blocked } = await readWithBackup<unknown>(file)
      // Taken for an empty queue, it would let two deploy at once.
      if (blocked) throw new Error(`файл очереди не читается: ${file}`)
      const queue = queueIn(value)
      if (queue.lock && this.isVoid(queue.lock, this.silenceOf(file, queue.lock) > HOLD_MS)) queue.lock = undefined
      queue.waiting = queue.waiting.filter((place) => !this.isVoid(place, agoOf(place) > WAIT_SEEN_MS))
      const answer = change(queue)
      if (queue.lock) this.silenceOf(file, queue.lock)
      else this.signs.delete(file)
      const end = () => rm(file, { force: true })
      if (queue.lock) await writeJsonAtomic(file, queue, { backup: false })
      // A turn can be given back on a full disk too. Those who wait ask again.
      else if (queue.waiting.length > 0) await writeJsonAtomic(file, queue, { backup: false }).catch(end)
      else await end()
      return answer
    })
  }

  /** Without the time in which the machine slept: the holder did too, and deploys on when it wakes. */
  private silenceOf(file: string, holder: Place): number {
    const now = this.awakeNow()
    const { touched } = holder
    const known = this.signs.get(file)
    const at = known?.touched === touched ? known.at : now - agoOf(holder)
    this.signs.set(file, { touched, at })
    return now - at
  }

  private isVoid({ profile, paneId }: Place, isSilent: boolean): boolean {
    if (isSilent) return true
    if (profile === activeProfileId()) return !this.alive(paneId)
    if (liveProfiles().has(profile)) {
      this.closed.delete(profile)
      return false
    }
    const closedAt = this.closed.get(profile) ?? Date.now()
    this.closed.set(profile, closedAt)
    return Date.now() - closedAt > OUTLIVES_MS
  }
}
