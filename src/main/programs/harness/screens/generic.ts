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

/** What is typed into such a line. Gemini CLI marks it with "*" when it may do anything, and with "!" for a shell command. */
export const GENERIC_INPUT = /^[\s│┃║]*[❯›⟩>→*!]\s+(.*?)[\s│┃║]*$/

const FRAME = /^[\s│┃║]+/
const CHOICE = /^\d+[.)]\s/
const MARKED_CHOICE = /^[●❯›⟩>▶→]\s*\d+[.)]\s/
const INPUT_LINE = /^[❯›⟩>→*!](?:\s|$)/
const QUESTION_ROWS = 20

/** Numbered answers stand in place of the input line, one of them marked: an Enter takes that one. */
export function genericAsks(rows: Rows): boolean {
  const tail = filled(rows)
    .slice(-QUESTION_ROWS)
    .map((row) => row.replace(FRAME, ''))
  const marked = tail.findLastIndex((row) => MARKED_CHOICE.test(row))
  const beside = [tail[marked - 1], tail[marked + 1]]
  const isList = marked >= 0 && beside.some((row) => CHOICE.test(row ?? ''))
  return isList && !tail.slice(marked + 1).some((row) => INPUT_LINE.test(row))
}

/** The last rows that say something, without frames and the input line: the answer of a program that reports none. */
export function screenTail(rows: Rows, max = TAIL_LINES): string {
  const lines = rows
    .map((row) => row.trimEnd())
    .filter((row) => !DECORATION.test(row) && !BARE_PROMPT.test(row.replace(/\s*[│┃║]$/, '')))
    .map((row) => row.replace(/^[│┃║]\s?/, '').replace(/\s?[│┃║]$/, ''))
  while (PROMPT_WITH_TEXT.test(lines.at(-1) ?? '')) lines.pop()
  return lines.slice(-max).join('\n').trim().slice(0, TAIL_LENGTH)
}
