export { type Block, parseMarkdown, plainText } from './blocks.ts'
export type { Inline } from './inline.ts'
export { fenceOf, isBlank, linesOf } from './lines.ts'
