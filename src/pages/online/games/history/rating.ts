import type { BotLevel } from '#shared/online/games'
import type { GameRecord } from './game-record.ts'

/** The user's strength against the bots in one game. */
export interface LocalRating {
  elo: number
  games: number
  wins: number
  losses: number
  draws: number
  best: number
  /** After each game, oldest first. */
  points: readonly { at: number; elo: number }[]
}

export const START_ELO = 800
export const BOT_ELO: Readonly<Record<BotLevel, number>> = { 1: 600, 2: 1000, 3: 1400 }

const LEAST_ELO = 100
const MOST_POINTS = 300

const UNRATED: LocalRating = { elo: START_ELO, games: 0, wins: 0, losses: 0, draws: 0, best: START_ELO, points: [] }

/** How much one game may change: a newcomer's rating has to find its place fast. */
const weightOf = (games: number) => (games < 10 ? 40 : games < 30 ? 28 : 20)

/** The score is 1 for a win, 0.5 for a draw and 0 for a loss; `games` were played before. */
export function eloDelta(elo: number, opponent: number, score: number, games: number): number {
  const expected = 1 / (1 + 10 ** ((opponent - elo) / 400))
  return Math.round(weightOf(games) * (score - expected))
}

const SCORES = { win: 1, draw: 0.5, loss: 0, none: 0 }

/** The rating after a rated game, and the record that tells about it. */
export function rate(record: GameRecord, before = UNRATED): { rating: LocalRating; record: GameRecord } {
  const { outcome, seat, players, at } = record
  const change = eloDelta(before.elo, players[1 - seat]?.elo ?? START_ELO, SCORES[outcome], before.games)
  const elo = Math.max(LEAST_ELO, before.elo + change)
  const rating = {
    elo,
    games: before.games + 1,
    wins: before.wins + Number(outcome === 'win'),
    losses: before.losses + Number(outcome === 'loss'),
    draws: before.draws + Number(outcome === 'draw'),
    best: Math.max(before.best, elo),
    points: [...before.points, { at, elo }].slice(-MOST_POINTS),
  }
  const rated = players.map((player, index) => (index === seat ? { ...player, elo: before.elo } : player))
  return { rating, record: { ...record, players: rated, elo: { before: before.elo, after: elo } } }
}
