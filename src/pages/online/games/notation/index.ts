export { chessLine } from './line.ts'
export { isInBook, openingName } from './openings.ts'
export { pgn } from './pgn.ts'
export { san } from './san.ts'
