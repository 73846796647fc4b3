import { localRecord, useGameHistory } from '../history/index.ts'
import { moveSound, playSound } from '../sounds/index.ts'
import { lastGame, noteGame } from './last-game.ts'
import { resultOf } from './local-game.ts'
import type { GamesState } from './state.ts'

/** After the sound of the last move. */
export const END_SOUND_MS = 180

/** Lets each change of the local game be heard, and keeps a finished game in the history. */
export function followLocalGame({ local }: GamesState, { local: before }: GamesState): void {
  // What another window has played was heard and kept there.
  if (local === before || local === lastGame()) return
  noteGame(local ?? undefined)
  if (!local) return
  const previous = before?.id === local.id ? before : undefined
  if (previous && local.log.length > previous.log.length) {
    moveSound(local.game, previous.state, local.state, local.log.at(-1)!)
  }
  const result = resultOf(local)
  if (!result || (previous && resultOf(previous))) return
  setTimeout(playSound, END_SOUND_MS, 'end')
  if (local.log.length > 0) useGameHistory.getState().add(localRecord(local, result))
}
