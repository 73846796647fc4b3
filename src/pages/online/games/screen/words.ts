import type { OnlineMatch } from '#shared/online/community'
import { LEVELS, type LocalGame, mySeat, sideName } from '../play/index.ts'
import { tcLabel } from '../time-controls.ts'
import { type LiveGame, outcomeOf, seatOf } from './live-game.ts'

export const joined = (...parts: (string | number | false | null | undefined)[]): string =>
  parts.filter(Boolean).join(' · ')

const OUTCOME_TITLE = { win: 'Победа!', lose: 'Поражение', draw: 'Ничья', end: 'Партия окончена' } as const

export function outcomeTitle(live: LiveGame): string {
  const { result, local } = live
  const winner = local && mySeat(local) === -1 && result && result.winner !== null && local.sides[result.winner]
  if (winner) return `Победил ${sideName(winner)}`
  return OUTCOME_TITLE[outcomeOf(live) ?? 'end']
}

function localLine(local: LocalGame): string {
  const seat = mySeat(local)
  if (seat === -1) return local.sides.map(sideName).join(' против ')
  const opponent = local.sides[seat === 0 ? 1 : 0]
  return opponent.kind === 'bot' ? `с ботом · ${LEVELS[opponent.level].toLowerCase()}` : `с ${sideName(opponent)}`
}

/** Against whom the game is played, and how fast. */
export function modeLine({ local, match }: LiveGame): string {
  if (local) return localLine(local)
  if (!match || match.status === 'waiting') return 'ждём соперника'
  return joined('с человеком', match.tc && tcLabel(match.tc), match.seats.some(({ agent }) => agent) && 'агенты')
}

/** What a match of the user waits for. */
export function matchNews(match: OnlineMatch, user: number | undefined): string {
  const seat = seatOf(match, user)
  const { offer, turn } = match
  if (offer && offer.by !== seat) return offer.kind === 'draw' ? 'предлагают ничью' : 'просят вернуть ход'
  return turn === seat ? 'ваш ход' : 'ход соперника'
}
