import type { AgentStatus } from '../status/types.ts'
import { filled, type Rows } from './rows.ts'

const STATUS_ROWS = 14
/** The frame of the input box stands this close above the footer. */
const BOX_ROWS = 6
const FOOTER = 'ctrl+p commands'

/** What OpenCode does by its screen; nothing when the screen does not tell. */
export function opencodeScreenStatus(rows: Rows): AgentStatus | undefined {
  const tail = filled(rows).slice(-STATUS_ROWS)
  const asks = tail.some((row) => row.includes('Permission required'))
  if (asks && tail.some((row) => /Allow once.*Reject/.test(row))) return 'waiting'
  const footer = tail.findLastIndex((row) => row.includes(FOOTER))
  if (footer < 0) return undefined
  if (tail[footer]?.includes('esc interrupt')) return 'working'
  const box = tail.slice(Math.max(0, footer - BOX_ROWS), footer).some((row) => /^\s*[┃╹]/.test(row))
  return box ? 'idle' : undefined
}

/** The conversation's title in the title that OpenCode gives its window; none while it has no name. */
export function opencodeTerminalTitle(raw: string): string | undefined {
  const title = /^OC \| (.+)$/.exec(raw.trim())?.[1]?.replace(/…$/, '').trim()
  return title && !/^(?:new session|untitled)\b/i.test(title) ? title : undefined
}
