export { GameGlyph } from './boards/glyph.tsx'
export { GamesView, joinMatch } from './lazy.ts'
export { AGENT_LABEL, paneShare, STATUS_LABEL, workCard } from './sharing/cards.ts'
