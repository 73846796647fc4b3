/** Blanks and the marks of list items may stand before it, and behind it anything that can't end a piece of code. */
const FENCE = /^((?:\s|[-*+]\s|\d{1,9}[.)]\s)*)(`{3,}(?=[^`]*$)|~{3,})\s*(\S*)/
const CLOSING_FENCE = /^\s*(`+|~+)\s*$/

export interface Fence {
  before: string
  marks: string
  lang: string
}

export const linesOf = (text: string): string[] => text.split(/\r\n?|\n/)

export const isBlank = (line: string): boolean => !line.trim()

/** The code block that is open behind a line; `open` is the one that was open before it. */
export function fenceAfter(line: string, open?: Fence): Fence | undefined {
  if (open) return CLOSING_FENCE.exec(line)?.[1]?.startsWith(open.marks) ? undefined : open
  const [, before = '', marks, lang = ''] = FENCE.exec(line) ?? []
  return marks ? { before, marks, lang } : undefined
}
