import { locateCodexRollout } from '#main/programs/sessions'
import { wholeNumber } from '#shared/base'
import type { ChatEngineConfig } from '../../engine.ts'
import type { Fields } from '../fields.ts'
import { lastMatch } from '../last-match.ts'
import { turnUsage } from './shared.ts'

// `codex exec` reports the tokens of the whole thread, so a turn's own are what it has added to the stored ones.

const TOTALS = /"total_token_usage":(\{(?:"\w+":\d+,?)+\})/g

export async function storedTokens({ sessionId, env }: ChatEngineConfig): Promise<Fields> {
  const rollout = sessionId && (await locateCodexRollout(sessionId, env.CODEX_HOME))
  return JSON.parse((rollout && (await lastMatch(rollout, TOTALS))) || '{}')
}

export function execUsage(totals: Fields, before: Fields, startedAt: number) {
  const added = (name: string) => wholeNumber(totals[name]) - wholeNumber(before[name])
  return turnUsage(added('input_tokens'), added('cached_input_tokens'), added('output_tokens'), startedAt)
}
