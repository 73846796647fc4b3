import { oneOf } from '#shared/base'

export const CHAT_ENGINES = ['claude', 'codex', 'opencode'] as const
export type ChatEngineId = (typeof CHAT_ENGINES)[number]

export const normalizeChatEngine = oneOf(CHAT_ENGINES, 'claude')

export const CHAT_ENGINE_LABELS: Record<ChatEngineId, string> = {
  claude: 'Claude Code',
  codex: 'Codex',
  opencode: 'OpenCode',
}

/** What can be changed in a running chat. The empty text clears a value. */
export interface EngineOptions {
  model?: string
  effort?: string
  permissionMode?: string
}

/** What a teammate agent may do to files. */
export type AgentAccess = 'read' | 'edits' | 'full'

export function accessToPermissionMode(access: AgentAccess | undefined): string {
  if (access === 'full') return 'bypassPermissions'
  return access === 'edits' ? 'acceptEdits' : 'plan'
}
