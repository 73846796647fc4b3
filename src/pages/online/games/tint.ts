import type { CSSProperties } from 'react'
import type { GameId } from '#shared/online/games'
import { META } from './panel/index.ts'

/** Gives an element the colour of a game, as `--game`. */
export const tint = (game: GameId) => ({ '--game': META[game].color }) as CSSProperties
