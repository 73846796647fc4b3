import { join } from 'node:path'
import { claudeHome, readForeignObject } from '#main/base/platform'
import { locateClaudeSession } from '#main/programs/sessions'
import { platform } from '#shared/platform'
import { programsInFront } from '../prompts/waiting-shell.ts'
import { type CompletedTurn, readCompletedClaudeTurn } from '../transcripts/claude-transcript.ts'

/**
 * Where Claude Code keeps the conversation of the pane, though none of our hooks run: the user may have switched them off, or an
 * alias or the project may give it a home that we don't know. In its home it notes for each of its running programs in which
 * session that works: "/clear" begins another one.
 */
export async function unheardSession(paneId: string): Promise<{ sessionId: string; path: string } | undefined> {
  // What the user starts by the name of Claude Code may be a script of his.
  for (const pid of await programsInFront(paneId)) {
    const home = (await platform.variableOf?.(pid, 'CLAUDE_CONFIG_DIR')) || claudeHome()
    const { sessionId, cwd } = (await readForeignObject(join(home, 'sessions', `${pid}.json`))) ?? {}
    if (typeof sessionId !== 'string' || typeof cwd !== 'string') continue
    const { path = '' } = await locateClaudeSession(sessionId, { home, cwd })
    return { sessionId, path }
  }
  return undefined
}

/** What it has answered there since that time. */
export async function unheardAnswer(path: string, since: number): Promise<CompletedTurn | undefined> {
  const turn = await readCompletedClaudeTurn(path)
  return turn?.committedAt && turn.committedAt >= since ? turn : undefined
}
