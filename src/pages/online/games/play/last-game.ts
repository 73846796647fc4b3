import { commonTable } from '#pages/kit/system'
import type { LocalGame } from './local-game.ts'

const games = commonTable<LocalGame>('local-game')
export const shareLastGame = games.share

const LAST = 'last'

/** The local game that was played last, in whichever window: it can go on in another one. */
export const lastGame = (): LocalGame | undefined => games.get(LAST)
export const noteGame = (game: LocalGame): void => games.set(LAST, game)
