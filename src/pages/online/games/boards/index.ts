export { Board } from './board.tsx'
export { chessCaptured } from './captured.ts'
export { PIECE_CREDIT, PieceSvg } from './chess-piece.tsx'
export { GameGlyph } from './glyph.tsx'
