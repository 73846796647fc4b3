import { ofApplication } from '#pages/kit/system'
import { objectOrEmpty, onlyObjects } from '#shared/base'
import { isGameId } from '#shared/online/games'
import type { GameRecord } from './game-record.ts'
import type { LocalRating } from './rating.ts'

export type Ratings = Readonly<Record<string, LocalRating>>

/** What is kept over restarts. All windows share it. */
export interface Kept {
  records: readonly GameRecord[]
  ratings: Ratings
}

const KEYS = { records: 'yelto_games_history_v1', ratings: 'yelto_games_rating_v1' } as const

const isGameRecord = ({ id, game, players, moves, at }: Record<string, unknown>) =>
  typeof id === 'string' &&
  isGameId(game) &&
  onlyObjects(players).length === 2 &&
  Array.isArray(moves) &&
  Number.isFinite(at)

const isRating = (value: unknown) => {
  const { elo, games, points } = objectOrEmpty(value)
  return Number.isFinite(elo) && Number.isFinite(games) && Array.isArray(points)
}

export const readKept = (): Kept => ({
  records: onlyObjects(ofApplication.readJson(KEYS.records)).filter(isGameRecord) as unknown as GameRecord[],
  ratings: Object.fromEntries(
    Object.entries(objectOrEmpty(ofApplication.readJson(KEYS.ratings))).filter(([, rating]) => isRating(rating)),
  ) as Ratings,
})

/** Whether both are stored now. The small ratings go first: they fit where the games no longer do. */
export const writeKept = ({ records, ratings }: Kept): boolean =>
  ofApplication.write(KEYS.ratings, JSON.stringify(ratings)) &&
  ofApplication.write(KEYS.records, JSON.stringify(records))

/** Tells of what other windows write. */
export const onKept = (changed: (kept: Kept) => void): void =>
  ofApplication.follow(Object.values(KEYS), () => changed(readKept()))
