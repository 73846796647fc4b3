import type { PagePart } from '#pages/model/parts'
import { GamesView } from './lazy.ts'
import { shareLastGame } from './play/last-game.ts'
import { watchMatches } from './play/watch-matches.ts'

export const gamesPart: PagePart = {
  screens: { games: GamesView },
  watchers: { matches: watchMatches, lastGame: shareLastGame },
}
