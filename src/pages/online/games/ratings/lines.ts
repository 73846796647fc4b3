import type { OnlineRating, OnlineRatingCard } from '#shared/online/community'
import { GAMES, type GameId, isGameId } from '#shared/online/games'
import { BOT_ELO, type LocalRating, START_ELO } from '../history/index.ts'
import { LEVELS } from '../play/index.ts'
import { SPEED_LABEL, type Speed } from '../time-controls.ts'
import type { RatingPoint } from './chart-shape.ts'

/** One rating of the user: against bots or, online, against people. */
export interface RatingLine extends Omit<OnlineRating, 'key'> {
  key: string
  game: GameId
  title: string
  sub: string
  points: readonly RatingPoint[]
  online: boolean
}

const isSpeed = (speed: string): speed is Speed => Object.hasOwn(SPEED_LABEL, speed)

/** Only chess has a rating for each speed. */
export function speedLabel(game: GameId, key: string): string | undefined {
  if (game !== 'chess') return undefined
  const speed = key.split(':')[1] ?? ''
  return isSpeed(speed) ? SPEED_LABEL[speed] : SPEED_LABEL.free
}

function botLine(key: string, { points, ...rating }: LocalRating): RatingLine | [] {
  const game = key.slice('bot:'.length)
  if (!isGameId(game)) return []
  const start = points[0] && { at: points[0].at - 1, elo: START_ELO }
  return {
    ...rating,
    key,
    game,
    title: GAMES[game].title,
    sub: 'против ботов',
    online: false,
    points: start ? [start, ...points] : [],
  }
}

function peopleLine({ key, ...rating }: OnlineRating, log: OnlineRatingCard['log']): RatingLine | [] {
  const game = key.split(':')[0]
  if (!isGameId(game)) return []
  const entries = log.filter((entry) => entry.key === key)
  const [first] = entries
  const start = first && { at: first.at - 1, elo: first.elo - first.delta }
  const speed = speedLabel(game, key)
  return {
    ...rating,
    key,
    game,
    title: GAMES[game].title,
    sub: speed ? `с людьми · ${speed}` : 'с людьми',
    online: true,
    points: start ? [start, ...entries.map(({ at, elo }) => ({ at, elo }))] : [],
  }
}

/** The most played first. */
export const ratingLines = (
  ratings: Readonly<Record<string, LocalRating>>,
  card: OnlineRatingCard | null,
): RatingLine[] =>
  [
    ...Object.entries(ratings).flatMap(([key, rating]) => botLine(key, rating)),
    ...(card?.ratings.flatMap((rating) => peopleLine(rating, card.log)) ?? []),
  ].sort((one, other) => other.games - one.games)

/** What the last game changed. */
export const lastChange = ({ points }: RatingLine): number =>
  (points.at(-1)?.elo ?? 0) - ((points.at(-2) ?? points.at(-1))?.elo ?? 0)

/** The user among the bots, the strongest first. */
export const ladder = (elo: number) =>
  [
    ...([3, 2, 1] as const).map((level) => ({
      name: `Бот · ${LEVELS[level].toLowerCase()}`,
      elo: BOT_ELO[level],
      me: false,
    })),
    { name: 'Вы', elo, me: true },
  ].sort((one, other) => other.elo - one.elo)
