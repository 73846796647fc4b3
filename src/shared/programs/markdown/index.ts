export { type Block, parseMarkdown, plainText } from './blocks.ts'
export type { Inline } from './inline.ts'
export { type Fence, fenceAfter, isBlank, linesOf } from './lines.ts'
