import { useSettingsStore } from '#pages/model/settings'
import { type SwitchPatch, useStore } from '#pages/model/workspaces'
import type { HandoffResult } from '#shared/programs/conversations'
import type { ProviderId } from '#shared/programs/sessions'
import { type AgentKind, cid } from '#shared/window/state'
import { PROVIDERS } from '../programs.ts'

/** What a pane turns into. Without a provider it holds no conversation. */
export interface HandoffTarget {
  provider?: ProviderId
  agent: AgentKind
  customCommand?: string
}

export function targetFor(provider: ProviderId): HandoffTarget {
  const { opencodeCmd } = useSettingsStore.getState().settings
  const command = provider === 'opencode' && { customCommand: opencodeCmd || 'opencode' }
  return { provider, agent: PROVIDERS[provider].agent, ...command }
}

function patchFromHandoff({ provider, customCommand }: HandoffTarget, result?: HandoffResult): SwitchPatch {
  const written: SwitchPatch = result?.patch ?? { agentSessionId: result?.sessionId, resume: !!result?.sessionId }
  return {
    ...written,
    customCommand: written.customCommand ?? customCommand,
    engineId: written.engineId ?? (provider === 'opencode' ? 'opencode' : undefined),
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
