export { type Clock, pause, systemClock } from './clock.ts'
export { jsonPieces } from './json-pieces.ts'
export { createPacer, forEachPaced, type OnProgress, withProgress } from './pacer.ts'
export { AT_ONCE_BYTES, parseJson } from './parse-json.ts'
