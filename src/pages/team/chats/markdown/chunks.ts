import { type Fence, fenceAfter, isBlank, linesOf } from '#shared/programs/markdown'

/** After a blank line, such a line may go on with a list, a quote or a table. */
const MAY_CONTINUE = /^[\s>|*+\-\d]/

/** Cuts a text where nothing that follows can change what came before: a growing answer parses only its last chunk. */
export function splitMarkdownChunks(text: string): string[] {
  const lines = linesOf(text)
  if (!lines.slice(1, -1).includes('')) return [lines.join('\n')]
  const chunks: string[] = []
  let start = 0
  /** One past the last line of the chunk that is not blank. */
  let end = 0
  let fence: Fence | undefined
  for (const [index, line] of lines.entries()) {
    if (isBlank(line)) continue
    if (!fence && end > start && end < index && !MAY_CONTINUE.test(line)) {
      chunks.push(lines.slice(start, end).join('\n'))
      start = index
    }
    end = index + 1
    fence = fenceAfter(line, fence)
  }
  if (end > start) chunks.push(lines.slice(start).join('\n'))
  return chunks
}
