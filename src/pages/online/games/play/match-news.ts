import { useCommunity } from '#pages/model/community'
import type { OnlineMatch } from '#shared/online/community'
import { type ChessState, type GameState, inCheck, isGameId, isSeatView } from '#shared/online/games'
import { matchRecord, useGameHistory } from '../history/index.ts'
import { moveSound, playSound } from '../sounds/index.ts'
import { inOneWindow } from './in-one-window.ts'
import { END_SOUND_MS } from './watch-local.ts'

/** The service's word for a position is a stranger's word. */
const position = ({ game, view }: OnlineMatch): GameState | undefined =>
  isGameId(game) && isSeatView(game, view) ? view : undefined

function playMove(match: OnlineMatch, previous: OnlineMatch): void {
  const { game, history, last } = match
  const after = position(match)
  const before = position(previous)
  const move = game === 'chess' ? history?.at(-1) : (last ?? '')
  if (after && before && move !== undefined) moveSound(game, before, after, move)
  else playSound(after && game === 'chess' && inCheck(after as ChessState) ? 'check' : 'move')
}

/** Lets a change of the user's match be heard, and keeps a finished one in the history. */
export function tellMatchNews(match: OnlineMatch, previous: OnlineMatch | undefined, me: number): void {
  const { id, moves, offer, status, seats } = match
  const once = (news: string, act: () => void) => inOneWindow(`${id} ${news} ${moves}`, act)
  // Whoever looked for an opponent may be at something else by now, and his clock runs.
  if (previous?.status === 'waiting' && status === 'playing') once('begin', () => playSound('offer'))
  if (previous && moves > previous.moves) once('move', () => playMove(match, previous))
  if (offer && !previous?.offer && seats[offer.by]?.user !== me) once('offer', () => playSound('offer'))
  if (status !== 'finished') return
  if (previous?.status === 'playing') once('end', () => setTimeout(playSound, END_SOUND_MS, 'end'))
  const { records, add } = useGameHistory.getState()
  const record = records.some((known) => known.id === id)
    ? null
    : matchRecord(match, me, useCommunity.getState().profiles)
  if (record) once('record', () => add(record))
}
