import { type EngineOutcome, type EngineQuestion, engineFailureText } from '#main/programs/one-shot'
import type { AgentPlan, AgentRefusal } from '#shared/assistant'
import { objectIn } from '#shared/base'
import { coercePlan } from '../plans/coerce.ts'
import type { Snapshot } from '../snapshot.ts'
import { buildSystemPrompt, buildUserPrompt, type PlannerOptions } from './prompts.ts'

const FENCE = /```(?:json)?/gi

/** The object in a program's answer. Fences go only when they are in the way: tasks for agents may hold some too. */
export const extractJson = (answer: string): unknown => objectIn(answer) ?? objectIn(answer.replace(FENCE, ''))

export interface PlannerQuestion
  extends PlannerOptions,
    Pick<EngineQuestion, 'engine' | 'model' | 'effort' | 'cwd' | 'env'> {
  phrase: string
  /** What was said before it. */
  before: string
  snapshot: Snapshot
}

/** Has an agent program think out a plan, which is not checked yet. Never rejects. */
export async function askBrain(
  { phrase, before, snapshot, allowScreen, maxPanes, workspacesRoot, ...run }: PlannerQuestion,
  runEngine: (question: EngineQuestion) => Promise<EngineOutcome>,
): Promise<{ plan: AgentPlan } | AgentRefusal> {
  const outcome = await runEngine({
    ...run,
    system: buildSystemPrompt({ allowScreen, maxPanes, workspacesRoot }),
    user: buildUserPrompt(phrase, before, snapshot),
    slot: 'yelt',
  })
  if (!outcome.ok) {
    const error = engineFailureText(run.engine, outcome.code, outcome.detail)
    if (outcome.code === 'no-cli') return { error, code: 'no-cli' }
    console.warn('[YeltoAgent] движок молчит:', error)
    return { error, code: 'unparsed' }
  }
  const plan = coercePlan(extractJson(outcome.text))
  return plan?.actions.length ? { plan } : { error: 'не понял команду', code: 'unparsed' }
}
