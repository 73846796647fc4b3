import type { AgentStatus } from '#shared/harness'
import { filled, type Rows } from './rows.ts'

const STATUS_ROWS = 14
/** The frame of the input box stands this close above the footer. */
const BOX_ROWS = 6
const FOOTER = 'ctrl+p commands'
/** After the first Esc, and without the rest of the footer while a failed request is tried again. */
const INTERRUPTS = /\besc (?:again to )?interrupt\b/

/** What OpenCode does by its screen; nothing when the screen does not tell. */
export function opencodeScreenStatus(rows: Rows): AgentStatus | undefined {
  const tail = filled(rows).slice(-STATUS_ROWS)
  const asks = tail.some((row) => row.includes('Permission required'))
  if (asks && tail.some((row) => /Allow once.*Reject/.test(row))) return 'waiting'
  const footer = tail.findLastIndex((row) => row.includes(FOOTER) || INTERRUPTS.test(row))
  if (footer < 0) return undefined
  if (INTERRUPTS.test(tail[footer] ?? '')) return 'working'
  const box = tail.slice(Math.max(0, footer - BOX_ROWS), footer).some((row) => /^\s*[┃╹]/.test(row))
  return box ? 'idle' : undefined
}

/** The conversation's title in the title that OpenCode gives its window; none while it has no name. */
export function opencodeTerminalTitle(raw: string): string | undefined {
  const title = /^OC \| (.+)$/.exec(raw.trim())?.[1]?.replace(/…$/, '').trim()
  return title && !/^(?:new session|untitled)\b/i.test(title) ? title : undefined
}
