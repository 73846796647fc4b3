// What the open windows of the application know together. It lives as long as one of them is there: what the user has
// begun in one can go on in another. Some of it outlives the application too.

import { parsedOrNothing } from '#shared/base'
import { type SharedEntry as Entry, LASTING_VALUES, type LastingName, lastingText } from '#shared/window/state'
import { knows } from './bridge.ts'
import { ofPage } from './storage.ts'

/** The other windows hear at most so often of a value that changes with every key. */
const TELL_MS = 200
/** A page that crashes has no last words: it goes on with what it had so long before. */
const KEEP_MS = 1000
/** A disk may be full for a while. */
const RETRY_MS = 10_000
/** So long after its last words a page has gone, or stays after all. */
export const GOES_MS = 5000

type Told<T> = 'ask' | Map<string, Entry<T>>

export interface Common<T> {
  /**
   * `undefined` takes the value away. `noticed`: it only follows from what was known here, and must not win over what the
   * user is doing in another window meanwhile.
   */
  set(key: string, value: T | undefined, noticed?: boolean): void
  /** For what must not wait for the next moment to be kept in the profile. */
  keepNow(): void
  end(): void
}

const PAGE = Math.random().toString(36).slice(2)

const isNewer = <T>(one: Entry<T>, other: Entry<T> | undefined) =>
  !other || one.at > other.at || (one.at === other.at && one.by > other.by)

/** Keeps in the profile what this window sets; what others set they keep themselves. `known`: the values as they are now. */
function lastingKeeper<T>(
  name: LastingName,
  known: ReadonlyMap<string, Entry<T>>,
  take: (key: string, entry: Entry<T>) => void,
) {
  const unkept = new Set<string>()
  let timer: ReturnType<typeof setTimeout> | undefined
  let retry: ReturnType<typeof setTimeout> | undefined
  let hasEnded = false
  function keepNow() {
    clearTimeout(timer)
    clearTimeout(retry)
    timer = undefined
    for (const key of unkept) {
      // Another window may have set a newer one meanwhile, and have kept it already.
      const entry = known.get(key)
      yelto.commonKeep(name, key, entry?.value === undefined ? null : lastingText(key, entry)).catch(() => {
        // A newer value has its own keeper.
        if (hasEnded || known.get(key) !== entry) return
        // The page may close before the next try.
        unkept.add(key)
        clearTimeout(retry)
        retry = setTimeout(keepNow, RETRY_MS)
      })
    }
    unkept.clear()
  }
  void yelto.commonRead(name).then(
    (kept) => {
      for (const text of kept ?? []) {
        const [key, entry] = (parsedOrNothing(text) ?? []) as [string?, Entry<T>?]
        if (key === undefined || !entry) continue
        take(key, entry)
        // What the page had kept before it was loaded anew is not written again.
        const present = known.get(key)
        if (present && !isNewer(present, entry)) unkept.delete(key)
      }
    },
    () => {},
  )
  return {
    keepNow,
    keepSoon(key: string) {
      unkept.add(key)
      // What was sent must not come back when the page crashes in the next moment.
      if (known.get(key)?.value === undefined) keepNow()
      else timer ??= setTimeout(keepNow, KEEP_MS)
    },
    /** Another window has set the value since, and keeps it: what is known here may soon be older than what that has kept. */
    leaveToOther: (key: string) => void unkept.delete(key),
    /** What can't be kept by then is not tried again: it could replace what others set later. */
    end() {
      hasEnded = true
      keepNow()
    },
  }
}

/** `changed` takes over what another window has set; what it sets meanwhile is not told back. */
export function shareValues<T>(name: string, changed: (key: string, value: T | undefined) => void): Common<T> {
  const known = new Map<string, Entry<T>>()
  const untold = new Set<string>()
  const windows = new BroadcastChannel(`common:${name}`)
  let timer: ReturnType<typeof setTimeout> | undefined
  let keeping: ReturnType<typeof setTimeout> | undefined
  let isTakingOver = false
  let isLeaving = false

  const tell = (told: Told<T>) => windows.postMessage(told)
  function tellNow() {
    if (untold.size > 0) tell(new Map([...known].filter(([key]) => untold.has(key))))
    untold.clear()
  }
  function tellSoon() {
    if (timer !== undefined) return
    tellNow()
    timer = setTimeout(() => {
      timer = undefined
      if (untold.size > 0) tellSoon()
    }, TELL_MS)
  }

  function take(key: string, entry: Entry<T>) {
    if (!isNewer(entry, known.get(key))) return
    known.set(key, entry)
    untold.delete(key)
    lasting?.leaveToOther(key)
    keepSoon(entry)
    isTakingOver = true
    try {
      changed(key, entry.value)
    } finally {
      isTakingOver = false
    }
  }

  windows.onmessage = ({ data }: MessageEvent<Told<T>>) => {
    if (data !== 'ask') for (const [key, entry] of data) take(key, entry)
    else if (known.size > 0) tell(known)
  }
  // When the only page crashes or is loaded anew, or all are at once, nobody else could answer.
  const ownNote = `yelto.common:${name}` as const
  function leave() {
    isLeaving = true
    setTimeout(() => {
      isLeaving = false
    }, GOES_MS)
    tellNow()
    keep()
    lasting?.keepNow()
  }
  function keep() {
    clearTimeout(keeping)
    keeping = undefined
    const present = [...known].filter(([, { value }]) => value !== undefined)
    const isKept = ofPage.write(ownNote, present.length > 0 ? JSON.stringify(present) : null)
    // Older values must not come back when there is no room for these.
    if (!isKept) ofPage.write(ownNote, null)
  }
  function keepSoon({ value }: Entry<T>) {
    if (value === undefined) keep()
    else keeping ??= setTimeout(keep, KEEP_MS)
  }
  const lasting =
    (LASTING_VALUES as readonly string[]).includes(name) && knows('commonRead')
      ? lastingKeeper<T>(name as LastingName, known, take)
      : undefined
  for (const [key, entry] of (ofPage.readJson(ownNote) ?? []) as [string, Entry<T>][]) {
    take(key, entry)
    // The page before this one may have found no room for it.
    lasting?.keepSoon(key)
  }
  tell('ask')
  addEventListener('pagehide', leave)

  return {
    set(key, value, noticed = false) {
      if (isTakingOver) return
      // Who only follows, a moment later, must not take away what has been set again meanwhile.
      if (value === undefined && known.get(key)?.value === undefined) return
      // Never older than what it replaces, whatever happens to the clock.
      const before = known.get(key)?.at ?? 0
      const at = noticed ? before + 0.5 : Math.max(Date.now(), Math.floor(before) + 1)
      const entry = { value, at, by: PAGE }
      known.set(key, entry)
      untold.add(key)
      lasting?.keepSoon(key)
      // Others of the page have last words too.
      if (isLeaving) {
        tellNow()
        keep()
        lasting?.keepNow()
        return
      }
      tellSoon()
      keepSoon(entry)
    },
    keepNow() {
      // The profile may have no room, and the page may crash at this moment.
      keep()
      lasting?.keepNow()
    },
    end() {
      clearTimeout(timer)
      clearTimeout(keeping)
      lasting?.end()
      tellNow()
      windows.close()
      removeEventListener('pagehide', leave)
    },
  }
}

/** A table that all windows know, from `share` on until the function that it returns is called. */
export interface CommonTable<T> {
  get(key: string): T | undefined
  keys(): string[]
  /** Without a value it takes the key away. */
  set(key: string, value?: T): void
  /**
   * Calls `use` with the value, as soon as another window has told it: they answer a moment after a new one has opened. The
   * returned function calls that off.
   */
  whenKnown(key: string, use: (value: T) => void): () => void
  share(): () => void
}

/** `told` hears of every value that another window has set, and may set others. */
export function commonTable<T>(name: string, told?: (key: string) => void): CommonTable<T> {
  const values = new Map<string, T>()
  const awaited = new Set<{ key: string; use(value: T): void }>()
  /** Nobody waits for the key any more; answers who did. */
  const forget = (key: string) => [...awaited].filter((waiting) => waiting.key === key && awaited.delete(waiting))
  let common: Common<T> | undefined
  const put = (key: string, value?: T) => {
    if (value === undefined) values.delete(key)
    else values.set(key, value)
  }
  return {
    get: (key) => values.get(key),
    keys: () => [...values.keys()],
    set(key, value) {
      put(key, value)
      forget(key)
      common?.set(key, value)
    },
    whenKnown(key, use) {
      const value = values.get(key)
      const waiting = { key, use }
      if (value === undefined) awaited.add(waiting)
      else use(value)
      return () => void awaited.delete(waiting)
    },
    share() {
      common = shareValues<T>(name, (key, value) => {
        put(key, value)
        if (value === undefined) return
        for (const { use } of forget(key)) use(value)
        // What is set while a value is taken over is not told.
        if (told) queueMicrotask(() => told(key))
      })
      return () => {
        common?.end()
        common = undefined
      }
    },
  }
}
