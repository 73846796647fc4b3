import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { accountOfSession, type HandoffResult } from '#shared/programs/conversations'
import { programCommand } from '#shared/programs/harness'
import type { ProviderId, SwitchPatch } from '#shared/programs/sessions'
import { cid, type PaneKind } from '#shared/window/state'
import { PROVIDERS } from '../programs.ts'

/** What the user has asked there meanwhile is not in the copy, and another program would cut the agent off. */
export const TURN_BEGAN =
  'Пока беседа переносилась, агент в панели начал новый ход. Дождитесь его конца и перенесите ещё раз.'

/** What a pane turns into. Without a provider it holds no conversation. */
export interface HandoffTarget {
  provider?: ProviderId
  agent: PaneKind
  customCommand?: string
}

/** A program in a pane of kind "custom", which says by `engineId` what it runs. */
const isNamed = (provider: ProviderId | undefined): provider is ProviderId =>
  provider !== undefined && provider !== 'generic' && PROVIDERS[provider].agent === 'custom'

export function targetFor(provider: ProviderId): HandoffTarget {
  const command = isNamed(provider) && {
    customCommand: programCommand(provider, useSettingsStore.getState().settings),
  }
  return { provider, agent: PROVIDERS[provider].agent, ...command }
}

function patchFromHandoff({ provider, customCommand }: HandoffTarget, result?: HandoffResult): SwitchPatch {
  const written: SwitchPatch = result?.patch ?? { agentSessionId: result?.sessionId, resume: !!result?.sessionId }
  return {
    ...written,
    customCommand: written.customCommand ?? customCommand,
    engineId: written.engineId ?? (isNamed(provider) ? provider : undefined),
    accountId: result && accountOfSession(result),
  }
}

/** Makes a pane the target's, with what a hand-off wrote for it; the caller restarts it. */
export function switchPane(workspaceId: string, paneId: string, target: HandoffTarget, result?: HandoffResult): void {
  const { setPaneConversation, switchPaneAgent } = useStore.getState()
  // Without history it begins a conversation of its own: else the list would lead here for the one that was left.
  if (!result) setPaneConversation(paneId, cid())
  else if (result.sessionId) setPaneConversation(paneId, result.conversationId)
  switchPaneAgent(workspaceId, paneId, result?.patch?.agent ?? target.agent, patchFromHandoff(target, result))
}
