import { randomBytes } from 'node:crypto'
import { asEffort, asModel } from '#main/programs/chats'
import type { AgentPlan, PaneSpec, PlanAction } from '#shared/assistant'
import { objectOnly, oneOf, onlyObjects, text, textOrEmpty } from '#shared/base'
import { LAST_PANE } from './references.ts'

const SUMMARY_LENGTH = 200

/** Of the command grammar ("p") or of a planner ("b"). */
export const newPlanId = (origin: 'p' | 'b'): string => origin + randomBytes(6).toString('hex')

/** What a planner says of a pane, as far as it makes sense. */
function coercePane({ agent, model, effort, title }: Record<string, unknown>): PaneSpec {
  const [knownModel, knownEffort] = [asModel(model), asEffort(effort)]
  return {
    agent: oneOf(['claude', 'codex', 'shell'], 'claude')(agent),
    ...(knownModel && { model: knownModel }),
    ...(knownEffort && { effort: knownEffort }),
    ...(textOrEmpty(title) && { title: textOrEmpty(title) }),
  }
}

/** Nothing for a kind of action that there is not. */
function coerceAction(given: Record<string, unknown>): PlanAction | undefined {
  const pane = typeof given.pane === 'string' ? given.pane : LAST_PANE
  switch (given.kind) {
    case 'createWorkspace': {
      const root = textOrEmpty(given.root)
      const panes = onlyObjects(given.panes).map(coercePane)
      return { kind: 'createWorkspace', name: text(given.name), ...(root && { root }), panes }
    }
    case 'createPane': {
      const { workspaceId, background } = given
      return {
        kind: 'createPane',
        workspaceId: text(workspaceId),
        ...coercePane(given),
        background: background !== false,
      }
    }
    case 'sendPrompt':
      return { kind: 'sendPrompt', pane, text: text(given.text) }
    case 'setActiveWorkspace':
      return { kind: 'setActiveWorkspace', workspaceId: text(given.workspaceId) }
    case 'renamePane':
      return { kind: 'renamePane', pane, title: text(given.title) }
    case 'closePane':
      return { kind: 'closePane', pane, destructive: true }
    case 'report':
      return { kind: 'report', text: text(given.text) }
    default:
      return undefined
  }
}

export const closesPanes = (actions: readonly PlanAction[]): boolean => actions.some(({ kind }) => kind === 'closePane')

export const asConfidence = (value: unknown): number => Math.min(1, Math.max(0, Number(value) || 0))

/** The plan in a planner's answer; nothing when the answer is none. */
export function coercePlan(raw: unknown): AgentPlan | undefined {
  const given = objectOnly(raw)
  if (!Array.isArray(given?.actions)) return undefined
  const coerced = onlyObjects(given.actions).map(coerceAction)
  const actions = coerced.filter((action) => action !== undefined)
  if (actions.length < coerced.length) return undefined
  return {
    planId: newPlanId('b'),
    source: 'brain',
    confidence: asConfidence(given.confidence),
    summary: text(given.summary).slice(0, SUMMARY_LENGTH),
    actions,
    needsConfirm: given.needsConfirm === true || closesPanes(actions),
  }
}
