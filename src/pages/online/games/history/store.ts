import { create } from 'zustand'
import { useCommunity } from '#pages/model/community'
import type { OnlineRatingCard } from '#shared/online/community'
import type { GameRecord } from './game-record.ts'
import { rate } from './rating.ts'
import { type Kept, onKept, type Ratings, readKept, writeKept } from './storage.ts'

const MOST_RECORDS = 400

interface GameHistory extends Kept {
  /** The storage took no more: the latest games are known only until the window closes. */
  unsaved: boolean
  /** The user's ratings against people. */
  online: OnlineRatingCard | null
  /** What the community service remembers. */
  remote: readonly GameRecord[]
  add(record: GameRecord): void
  /** Replaces what was there, unless it is appended. */
  setRemote(records: readonly GameRecord[], append?: boolean): void
  setOnline(card: OnlineRatingCard): void
  clear(): void
}

/** Each id once: the later record counts. */
const unique = (records: readonly GameRecord[]) => [...new Map(records.map((record) => [record.id, record])).values()]

/** The rating with more games is the newer one. */
function newest(stored: Ratings, known: Ratings): Ratings {
  const ahead = Object.entries(known).filter(([key, { games }]) => games > (stored[key]?.games ?? 0))
  return { ...stored, ...Object.fromEntries(ahead) }
}

/** What is stored, with what could not be stored and is known only here. */
const joined = (stored: Kept, known: Kept): Kept => ({
  records: unique([...known.records, ...stored.records]).sort((one, other) => other.at - one.at),
  ratings: newest(stored.ratings, known.ratings),
})

export const useGameHistory = create<GameHistory>((set, get) => ({
  ...readKept(),
  unsaved: false,
  online: null,
  remote: [],
  add(given) {
    // Another window may have finished a game since this one read them.
    const { records: others, ratings: before } = joined(readKept(), get())
    let ratings = before
    let record = given
    const key = given.source !== 'online' && given.rated && given.outcome !== 'none' ? given.ratingKey : undefined
    if (key && !others.some(({ id }) => id === given.id)) {
      const after = rate(given, ratings[key])
      ratings = { ...ratings, [key]: after.rating }
      record = after.record
    }
    const records = [record, ...others.filter(({ id }) => id !== given.id)].slice(0, MOST_RECORDS)
    set({ records, ratings, unsaved: !writeKept({ records, ratings }) })
  },
  setRemote: (records, append) => set({ remote: unique([...(append ? get().remote : []), ...records]) }),
  setOnline: (online) => set({ online }),
  clear() {
    const nothing: Kept = { records: [], ratings: {} }
    set({ ...nothing, unsaved: !writeKept(nothing) })
  },
}))

onKept((kept) => useGameHistory.setState((known) => (known.unsaved ? joined(kept, known) : kept)))

// A user who signs out leaves no games from the service for the next one to read.
useCommunity.subscribe(({ me }, { me: before }) => {
  if (before && me?.id !== before.id) useGameHistory.setState({ online: null, remote: [] })
})
