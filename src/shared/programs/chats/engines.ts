import { oneOf } from '#shared/base'
import { type ProgramWith, programsWith } from '#shared/programs/harness'

export type ChatEngineId = ProgramWith<'chats'>
export const CHAT_ENGINES = programsWith('chats')

export const normalizeChatEngine = oneOf(CHAT_ENGINES, 'claude')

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
