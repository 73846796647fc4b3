import { locateClaudeSession } from '#main/programs/sessions'
import type { ChatEngineConfig } from '../../engine.ts'
import { lastMatch } from '../last-match.ts'

const COST_RECORD = /^\{"type":"cost-state".*?"totalCostUSD":([\d.e+-]+)/gm

/**
 * The session as Claude Code has stored it; nothing when there is none to resume. A resumed program goes on counting
 * its running total from `costUsd`.
 */
export async function storedSession(id: string, { cwd, env, claudeHome }: ChatEngineConfig) {
  const { path } = await locateClaudeSession(id, { cwd, home: claudeHome ?? env.CLAUDE_CONFIG_DIR })
  return path ? { costUsd: Number(await lastMatch(path, COST_RECORD)) || 0 } : undefined
}
