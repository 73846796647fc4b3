/** The rows of a pane's screen, top to bottom, without trailing blanks. */
export type Rows = readonly string[]

const OPERATING_SYSTEM_COMMAND = /\x1b\][\s\S]*?(?:\x07|\x1b\\|$)/g
const CONTROL_SEQUENCE = /\x1b\[[\x30-\x3f]*[\x20-\x2f]*[\x40-\x7e]/g
/** The input line of Claude Code or Codex, also where it is only the echo of a prompt. */
const PROMPT_ROW = /^[\s│]*[›❯](?:\s|$)/

export const isPromptRow = (row: string): boolean => PROMPT_ROW.test(row)

export const isRule = (row: string): boolean => /^─+$/.test(row.trim())

export const filled = (rows: Rows): string[] => rows.filter((row) => row.trim() !== '')

/** A pane that changes its size wraps the same words elsewhere, and shows more or fewer of those before. */
export function isResized(before: string, after: string): boolean {
  const [old, now] = [before.replace(/\s/g, ''), after.replace(/\s/g, '')]
  return old !== '' && (now.endsWith(old) || old.endsWith(now))
}

/** The lines of a screen that was taken as text. */
export const screenLines = (screen: string): string[] =>
  screen
    .replace(OPERATING_SYSTEM_COMMAND, '')
    .replace(CONTROL_SEQUENCE, '')
    .split(/\r\n?|\n/)

/** What stands below the last prompt that was sent; the input line at the bottom is a prompt row too. */
export function latestResponse(rows: Rows): Rows {
  const prompts = rows.flatMap((row, at) => (isPromptRow(row) ? [at] : []))
  const sent = prompts.at(-2)
  return sent === undefined ? rows : rows.slice(sent + 1)
}
