import type { Clock } from '#main/base/timing'
import { type CodexPrompt, recentCodexPrompts } from '#main/programs/sessions'
import type { Rows } from '../screens/rows.ts'

/** How long before its first output a turn's prompt was sent: that may come late on a busy machine. */
const RECENT_MS = 20_000
const PAUSE_MS = 1000
/** Enough of a prompt to know it again; a long one is not on the screen whole. */
const START_CHARS = 100

const startOf = (text: string): string => text.replace(/\s+/g, '').slice(0, START_CHARS)

/** The start of the last prompt that was sent: below it stand the answer, which is not indented, and the input line. */
function lastPrompt(rows: Rows): string | undefined {
  const at = rows.flatMap((row, index) => (row.startsWith('›') ? index : [])).at(-2)
  if (at === undefined) return undefined
  const below = rows.slice(at + 1)
  const end = below.findIndex((row) => /^\S/.test(row))
  return startOf([rows[at]!.slice(1), ...below.slice(0, end)].join(''))
}

/** The session in which the last prompt on the screen was sent when the turn began; nothing when it was sent in several. */
function sessionOnScreen(prompts: readonly CodexPrompt[], rows: Rows, since: number): string | undefined {
  const shown = lastPrompt(rows)
  const sent = prompts.filter(
    ({ text, at }) => at > since - RECENT_MS && at < since + PAUSE_MS && startOf(text) === shown,
  )
  const [sessionId, ...others] = new Set(sent.map((prompt) => prompt.sessionId))
  return others.length === 0 ? sessionId : undefined
}

export interface CodexByHandDeps {
  clock: Clock
  homeOf(paneId: string): string
  /** Another pane works in the session. */
  isOfOther(paneId: string, sessionId: string): boolean
  onFound(paneId: string, sessionId: string): void
}

/**
 * Finds the session of a Codex that the user has started anew in its pane's shell. Its title doesn't tell it, and others may
 * work in the same folder.
 */
export function createCodexByHand({ clock, homeOf, isOfOther, onFound }: CodexByHandDeps) {
  const turns = new Map<string, { since: number; lookedAt: number }>()
  return {
    /** Such a program works on a prompt. Others may be asked the same while it does. */
    async works(paneId: string, rows: Rows): Promise<void> {
      const now = clock.now()
      const { since, lookedAt } = turns.get(paneId) ?? { since: now, lookedAt: Number.NEGATIVE_INFINITY }
      // Its prompt was sent at the beginning of the turn, and stands in the history soon after.
      if (Math.abs(now - lookedAt) < PAUSE_MS || now - since > RECENT_MS) return
      turns.set(paneId, { since, lookedAt: now })
      const prompts = await recentCodexPrompts(homeOf(paneId)).catch(() => [])
      const own = prompts.filter((prompt) => !isOfOther(paneId, prompt.sessionId))
      const sessionId = sessionOnScreen(own, rows, since)
      if (sessionId && turns.get(paneId)?.since === since) onFound(paneId, sessionId)
    },
    /** The turn has ended, or the program tells its session itself. */
    forget: (paneId: string): unknown => turns.delete(paneId),
  }
}
