import { asEffort, asModel } from '#main/programs/chats'
import type { Network } from '#main/programs/network'
import type { PlanEffort } from '#shared/assistant'
import type { AppSettings } from '#shared/programs/settings'

const CLAUDE_MODEL = 'claude-sonnet-5-5'

export interface BrainSettings {
  engine: 'claude' | 'codex'
  /** Empty for the program's own default. */
  model: string
  effort: PlanEffort
}

/** The agent program that thinks for the application's own agent. */
export function resolveBrain(settings: Pick<AppSettings, 'yeltEngine' | 'yeltModel' | 'yeltEffort'>): BrainSettings {
  const { yeltEngine: engine, yeltModel, yeltEffort } = settings
  const model = asModel(yeltModel) ?? (engine === 'claude' ? CLAUDE_MODEL : '')
  return { engine, model, effort: asEffort(yeltEffort) ?? 'medium' }
}

/** Names all by which the user chooses who works for him, but for the model router: see `Network.choicesMade`. */
export const workChoices = (settings: AppSettings, network: Pick<Network, 'choicesMade'>): string =>
  JSON.stringify([resolveBrain(settings), network.choicesMade()])

/** The model router too: a question costs little, and much may wait for it. */
export const brainChoices = (settings: AppSettings, network: Pick<Network, 'choicesMade' | 'getPolicy'>): string =>
  JSON.stringify([workChoices(settings, network), network.getPolicy().claudeAccountId])
