export { GameGlyph } from './boards/glyph.tsx'
export { GamesView, joinMatch } from './lazy.ts'
