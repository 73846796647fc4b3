export { inOneWindow } from './in-one-window.ts'
export {
  DRAWABLE,
  LEVELS,
  type LocalGame,
  mySeat,
  type PlayerSide,
  resultOf,
  sideName,
  UNDOABLE,
} from './local-game.ts'
export type { GameMode, GamesTab } from './state.ts'
export { useGames } from './use-games.ts'
