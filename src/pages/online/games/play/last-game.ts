import { type Common, shareValues } from '#pages/kit/system'
import type { LocalGame } from './local-game.ts'

const LAST = 'last'

let last: LocalGame | undefined
let common: Common<LocalGame> | undefined
let heard = (_game: LocalGame): void => {}

/** The local game that was played last, in whichever window: it can go on in another one. */
export const lastGame = (): LocalGame | undefined => last

export function noteGame(game: LocalGame | undefined): void {
  last = game
  common?.set(LAST, game)
}

/** `listener` hears what is played in other windows. */
export function onGameElsewhere(listener: typeof heard): void {
  heard = listener
}

export function shareLastGame(): () => void {
  common = shareValues<LocalGame>('local-game', (_, game) => {
    last = game
    if (game) heard(game)
  })
  return () => {
    common?.end()
    common = undefined
  }
}
