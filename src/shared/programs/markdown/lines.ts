const FENCE = /^\s{0,3}(`{3,}|~{3,})\s*([\p{L}\p{N}_+#.-]*)$/u

export const linesOf = (text: string): string[] => text.split(/\r\n?|\n/)

export const isBlank = (line: string): boolean => !line.trim()

/** The character and the info word of a line that can open a code block. */
export function fenceOf(line: string): { char: string; lang: string } | undefined {
  const match = FENCE.exec(line.trimEnd())
  return match ? { char: match[1]!.charAt(0), lang: match[2]! } : undefined
}
