import { displayName, useCommunity } from '#pages/model/community'
import type { CommunityProfile, OnlineMatch } from '#shared/online/community'
import {
  type ChessState,
  fromFen,
  type GameResult,
  type GameState,
  isGameId,
  type Seat,
  toFen,
} from '#shared/online/games'
import { LEVELS, type LocalGame, mySeat, type PlayerSide, sideName } from '../play/local-game.ts'
import { tcLabel } from '../time-controls.ts'
import type { GameOutcome, GamePlayer, GameRecord } from './game-record.ts'
import { BOT_ELO } from './rating.ts'

type Profiles = Readonly<Record<number, CommunityProfile>>

function outcomeOf({ winner, draw }: GameResult, seat: Seat | -1): GameOutcome {
  if (seat === -1 || (winner === null && !draw)) return 'none'
  if (draw) return 'draw'
  return winner === seat ? 'win' : 'loss'
}

function sidePlayer(side: PlayerSide): GamePlayer {
  if (side.kind === 'me') return { name: 'Вы', kind: 'me', avatar: useCommunity.getState().me?.avatar }
  if (side.kind === 'ai') return { name: sideName(side), kind: 'ai', engine: side.engine }
  const { level } = side
  return { name: `Бот · ${LEVELS[level].toLowerCase()}`, kind: 'bot', level, elo: BOT_ELO[level] }
}

function sourceOf(local: LocalGame): GameRecord['source'] {
  if (mySeat(local) === -1) return 'aivai'
  return local.sides.some(({ kind }) => kind === 'ai') ? 'ai' : 'bot'
}

/** Without the positions that a chess game had before: they would fill the storage. */
const startOf = ({ game, start }: LocalGame): GameState | undefined =>
  game === 'chess' && start ? fromFen(toFen(start as ChessState)) : start

export function localRecord(local: LocalGame, result: GameResult): GameRecord {
  const { game, startedAt, log, seed, start, sides, hints, takebacks } = local
  const seat = mySeat(local)
  const source = sourceOf(local)
  const outcome = outcomeOf(result, seat)
  const helped = hints + takebacks > 0
  // A game that began in the middle says nothing about how well the user plays.
  const rated = source === 'bot' && !helped && !start && log.length >= 2 && outcome !== 'none'
  return {
    id: `l:${startedAt}`,
    game,
    at: Date.now(),
    startedAt,
    source,
    seat: seat === -1 ? 0 : seat,
    players: sides.map(sidePlayer),
    outcome,
    winner: result.winner,
    reason: result.reason,
    moves: log,
    seed,
    start: startOf(local),
    rated,
    ratingKey: rated ? `bot:${game}` : undefined,
    helped,
  }
}

/** Null for a match that has not ended, or of a game that is not known here. */
export function matchRecord(match: OnlineMatch, me: number, profiles: Profiles): GameRecord | null {
  const { id, game, status, result, seats, elo, delta, tc, updatedAt = Date.now() } = match
  if (status !== 'finished' || !result || !isGameId(game)) return null
  const seat = seats.slice(0, 2).findIndex(({ user }) => user === me) as Seat | -1
  const change = seat === -1 || !elo || !delta ? undefined : { before: elo[seat], after: elo[seat] + delta[seat] }
  const players = [0, 1].map((index): GamePlayer => {
    const user = seats[index]?.user
    if (user === undefined) return { name: '—', kind: 'human' }
    const { nick, avatar } = profiles[user] ?? {}
    const isMe = user === me
    const name = isMe ? 'Вы' : displayName({ id: user, nick })
    return { name, kind: isMe ? 'me' : 'human', user, avatar, elo: elo?.[index] }
  })
  return {
    id,
    game,
    at: match.finishedAt ?? updatedAt,
    startedAt: match.startedAt ?? updatedAt,
    source: 'online',
    seat: seat === -1 ? 0 : seat,
    players,
    outcome: outcomeOf(result, seat),
    winner: result.winner,
    reason: result.reason,
    moves: match.history ?? [],
    rated: match.rated === true && delta !== undefined,
    ratingKey: match.ratingKey,
    elo: change,
    tc: tc ? tcLabel(tc) : undefined,
  }
}
