import type { Conversations } from '#main/programs/conversations'
import type { ChatEngineId, ChatEvent, ChatMeta } from '#shared/programs/chats'
import type { ProgramFailure } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import type { ChatEngine, ChatEngineConfig, McpServers } from './engine.ts'
import type { ChatAttention } from './event-rules.ts'
import type { ChatStorage } from './storage.ts'
import type { AgentContext, AgentSession } from './teammate.ts'

/** What the network guard says to one start of a program. */
export interface NetPlan {
  /** Why the program must not start. */
  block?: string
  /** What kind of failure that is, as far as it is known. */
  failure?: ProgramFailure
  /** Shown in the chat. */
  note?: string
  env: Record<string, string>
  /** For Claude Code's settings file, which has the last word over its environment. */
  settingsEnv?: Record<string, string>
  /** For the same file: the command by which Claude Code gets a key. Empty for none, whatever the user's settings name. */
  apiKeyHelper?: string
  mcpServers?: McpServers
  providerConfig?: Record<string, unknown>
  /** Takes the place of the chat's own. */
  model?: string
}

export type ChatSettings = Pick<AppSettings, 'chatMaxConcurrent' | 'chatIdleEvictMin' | 'chatBare' | 'claudeEffort'>

export interface ChatManagerDeps {
  storage: ChatStorage
  broadcast(...event: ['chat:event', ChatEvent] | ['chats:changed', ChatMeta[]]): void
  settings(): ChatSettings
  /** `project`: the project's own folder, also when the chat works in a copy of it. */
  netPlan(request: { chatId: string; cwd: string; project: string; engine: ChatEngineId }): Promise<NetPlan>
  /** What `netPlan` has given to the chat's program is needed no more. */
  programEnded?(chatId: string): void
  /** The disk takes nothing of some chat, or all is written again. */
  onStuck?(isAny: boolean): void
  handoff: Conversations['handoff']
  attention(item: ChatAttention, meta: ChatMeta): void
  /** The chat no longer waits for the human. */
  attentionDrop(chatId: string): void
  newChatId?(): string
  /** Without this function there are only threads. */
  agentContext?(agentId: string): Promise<AgentContext | undefined>
  /** The notes' folder of a project, if its agents are to know of any. */
  notesOf?(project: string): Promise<string>
  agentSession?(agentId: string, chatId: string): Promise<AgentSession | undefined>
  /** The record still has the status that it had during the turn. */
  onTurnEnd?(meta: ChatMeta, event: ChatEvent<'turn.end'>): void
  createEngine?(engine: ChatEngineId, config: ChatEngineConfig): ChatEngine
}
