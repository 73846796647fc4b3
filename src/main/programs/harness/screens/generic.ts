import { filled, type Rows } from './rows.ts'

const TAIL_LINES = 14
const TAIL_LENGTH = 4000

const PROMPT_WITH_TEXT = /^[\s│┃║╭╰]*[❯›⟩>]\s/
const BARE_PROMPT = /^[\s│┃║╭╰]*[❯›⟩>]\s*$/
const DECORATION = /^[\s─━═│┃║╭╮╰╯╹▀▄■⬝·•-]*$/

/** An input line of an agent program whose screen we know nothing else about. */
export const genericPromptReady = (rows: Rows): boolean =>
  filled(rows)
    .slice(-8)
    .some((row) => PROMPT_WITH_TEXT.test(row.trimEnd()))

/** The last rows that say something, without frames and the input line: the answer of a program that reports none. */
export function screenTail(rows: Rows, max = TAIL_LINES): string {
  const lines = rows
    .map((row) => row.trimEnd())
    .filter((row) => !DECORATION.test(row) && !BARE_PROMPT.test(row.replace(/\s*[│┃║]$/, '')))
    .map((row) => row.replace(/^[│┃║]\s?/, '').replace(/\s?[│┃║]$/, ''))
  while (PROMPT_WITH_TEXT.test(lines.at(-1) ?? '')) lines.pop()
  return lines.slice(-max).join('\n').trim().slice(0, TAIL_LENGTH)
}
