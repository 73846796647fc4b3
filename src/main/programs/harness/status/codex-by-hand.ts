import type { Clock } from '#main/base/timing'
import { type CodexPrompt, recentCodexPrompts } from '#main/programs/sessions'
import type { Rows } from '../screens/rows.ts'

/** A turn is looked for from its first output on, which may come late on a busy machine. */
const RECENT_MS = 20_000
const PAUSE_MS = 1000
/** Enough of a prompt to know it again; a long one is not on the screen whole. */
const START_CHARS = 100

const squeezed = (text: string) => text.replace(/\s+/g, '')

/** The session in which the last prompt on the screen was just sent; nothing when it was sent in several. */
function sessionOnScreen(prompts: readonly CodexPrompt[], rows: Rows, now: number): string | undefined {
  const screen = squeezed(rows.join(''))
  const shown = prompts.filter(
    ({ text, at }) => now - at < RECENT_MS && screen.includes(`›${squeezed(text).slice(0, START_CHARS)}`),
  )
  const last = shown.filter(({ text }) => text === shown.at(-1)?.text)
  const [sessionId, ...others] = new Set(last.map((prompt) => prompt.sessionId))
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
  const lookedAt = new Map<string, number>()
  return {
    /** Such a program works on a prompt. */
    async works(paneId: string, rows: Rows): Promise<void> {
      const now = clock.now()
      if (Math.abs(now - (lookedAt.get(paneId) ?? Number.NEGATIVE_INFINITY)) < PAUSE_MS) return
      lookedAt.set(paneId, now)
      const prompts = await recentCodexPrompts(homeOf(paneId)).catch(() => [])
      const own = prompts.filter((prompt) => !isOfOther(paneId, prompt.sessionId))
      const sessionId = sessionOnScreen(own, rows, now)
      if (sessionId && lookedAt.has(paneId)) onFound(paneId, sessionId)
    },
    forget: (paneId: string): unknown => lookedAt.delete(paneId),
  }
}
