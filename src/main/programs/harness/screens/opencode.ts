import type { AgentStatus } from '#shared/programs/harness'
import { filled, type Rows } from './rows.ts'

const STATUS_ROWS = 14
/** The frame of the input box stands this close above the footer. */
const BOX_ROWS = 6
const FOOTER = 'ctrl+p commands'
/** After the first Esc, and without the rest of the footer while a failed request is tried again. */
const INTERRUPTS = /\besc (?:again to )?interrupt\b/
const BOX_BOTTOM = /╹▀+/
/** In a low pane the start screen's footer is written over the edge. */
const COVERED_BOTTOM = /▀{3}/
const BOX_ROW = /^\s*┃/
const PROGRESS = /^\s*[⬝■]/
const LIST_TITLE = /(?<= {4})\S(?:\S| (?! ))* {4,}esc(?:\/enter)?(?: {2}|$)/
/** The last choice of a question. */
const OWN_ANSWER = /^\s*┃\s+\d+\.\s*Type your\b/
/** The placeholder is grey, not dim: only its words tell it from a draft. */
const PLACEHOLDER = /^Ask anything(?:…|\.{3})/

/** The lower edge of the input box, where it can be seen. */
function boxEdge(rows: Rows): { row: number; left: number; width: number } | undefined {
  const isEdge = (row: string, at: number) =>
    BOX_BOTTOM.test(row) || (COVERED_BOTTOM.test(row) && BOX_ROW.test(rows[at - 1] ?? ''))
  const row = rows.findLastIndex(isEdge)
  if (row < 0) return undefined
  const edge = BOX_BOTTOM.exec(rows[row] ?? '')
  if (edge) return { row, left: edge.index, width: edge[0].length }
  const left = rows[row - 1]?.indexOf('┃') ?? 0
  return { row, left, width: (rows[row]?.length ?? 0) - left }
}

const BLANK_IN_BOX = /^\s*┃\s*$/
/** "auto" stands there while the program uses its tools unasked. */
const NAMES = /^\s*┃\s+\S+(?:\s+auto)?\s+·/
/** The box lacks the names of agent and model, and until they are loaded an Enter in it is lost. */
function isLoading(tail: Rows): boolean {
  const bottom = boxEdge(tail)?.row ?? -1
  if (!BLANK_IN_BOX.test(tail[bottom - 1] ?? '')) return false
  // In a narrow pane the names are wrapped, each in a column of its own, and blank rows follow.
  const last = tail.slice(0, bottom).findLastIndex((row) => !BLANK_IN_BOX.test(row))
  const first = tail.slice(0, last).findLastIndex((row) => BLANK_IN_BOX.test(row)) + 1
  return !NAMES.test(tail[first] ?? '')
}

/** What OpenCode does by its screen; nothing when the screen does not tell. */
export function opencodeScreenStatus(rows: Rows): AgentStatus | undefined {
  const tail = filled(rows).slice(-STATUS_ROWS)
  if (isLoading(tail)) return undefined
  const asks = tail.some((row) => row.includes('△ Permission'))
  if (asks && tail.some((row) => /Allow once/.test(row))) return 'waiting'
  if (tail.some((row) => OWN_ANSWER.test(row))) return 'waiting'
  const footer = tail.findLastIndex((row) => row.includes(FOOTER) || INTERRUPTS.test(row))
  if (footer < 0) return narrowStatus(tail)
  if (INTERRUPTS.test(tail[footer] ?? '')) return 'working'
  const box = tail.slice(Math.max(0, footer - BOX_ROWS), footer).some((row) => /^\s*[┃╹]/.test(row))
  return box ? 'idle' : undefined
}

/** In a narrow pane the footer's words are wrapped or left out; the box and the progress bar below it stay. */
function narrowStatus(tail: Rows): AgentStatus | undefined {
  const edge = boxEdge(tail)
  if (!edge) return undefined
  return tail.slice(edge.row + 1).some((row) => PROGRESS.test(row)) ? 'working' : 'idle'
}

/** A list of commands, models or sessions lies over the screen and takes the keys; the box stays in view. */
const listOpen = (rows: Rows): boolean =>
  rows.some((row, at) => {
    const title = LIST_TITLE.exec(row)
    if (!title) return false
    // Two rows below the title stands what is searched for, or the word "Search".
    const [below = '', search = ''] = rows.slice(at + 1, at + 3).map((each) => each.slice(title.index - 2))
    return below.slice(0, title[0].length).trim() === '' && /^ {2}\S/.test(search)
  })

/** Whether the input box holds no draft; null when the rows show no box, or a list over it. */
export function opencodeInputEmpty(rows: Rows): boolean | null {
  const edge = boxEdge(rows)
  if (!edge || listOpen(rows)) return null
  const { row: bottom, left, width } = edge
  const top = rows.findLastIndex((row, at) => at < bottom && row[left] !== '┃') + 1
  // A side panel may stand to the right of the box.
  const lines = rows.slice(top, bottom).map((row) => row.slice(left + 1, left + width).trim())
  // The box ends with a blank row and the names of agent and model, or "Shell" when its text is run as a command.
  const gap = lines.lastIndexOf('')
  if (lines[gap + 1] === 'Shell') return false
  return lines.some((line) => PLACEHOLDER.test(line)) || !lines.slice(Math.max(0, gap - 2), gap).some(Boolean)
}

export interface OpencodeNames {
  agent: string
  /** It uses its tools without asking. */
  auto: boolean
  /** followed by the provider's name */
  model: string
}

/** Who gets the next prompt, as the input box says; nothing where the names are wrapped or missing. */
export function opencodeNames(rows: Rows): OpencodeNames | undefined {
  const edge = boxEdge(rows)
  const row = edge && rows[edge.row - 1]?.slice(edge.left + 1, edge.left + edge.width)
  const [, agent, auto, model] = /^\s+(\S+)(\s+auto)?\s+· (\S.*?)\s*$/.exec(row ?? '') ?? []
  return agent && model ? { agent, auto: auto !== undefined, model } : undefined
}

const MESSAGE_ROW = /^\s*[┃╹]/
/** Below an answer stand the agent, the model and the time taken. */
const ANSWER_FOOT = /^\s*(?:▣\s|\S+ · .*\d)/

/** The last answer, as far as it is in view; a side panel may stand to the right of it. */
export function opencodeAnswer(rows: Rows): string {
  const edge = boxEdge(rows)
  if (!edge) return ''
  const shown = rows.slice(0, edge.row).map((row) => row.slice(0, edge.left + edge.width).trimEnd())
  const isAnswer = (row: string) => row !== '' && !MESSAGE_ROW.test(row)
  const last = shown.findLastIndex(isAnswer)
  const question = shown.slice(0, last).findLastIndex((row) => MESSAGE_ROW.test(row))
  const answer = shown.slice(question + 1, last + 1)
  const foot = answer.findLastIndex((row) => ANSWER_FOOT.test(row))
  return answer
    .slice(0, foot < 0 ? undefined : foot)
    .map((row) => row.trim())
    .join('\n')
    .trim()
}

/** The conversation's title in the title that OpenCode gives its window; none while it has no name. */
export function opencodeTerminalTitle(raw: string): string | undefined {
  const title = /^OC \| (.+)$/.exec(raw.trim())?.[1]?.replace(/…$/, '').trim()
  return title && !/^(?:new session|untitled)\b/i.test(title) ? title : undefined
}
