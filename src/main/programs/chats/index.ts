export { MAX_AGENT_CHATS } from './chat-rules.ts'
export type { ChatManagerDeps, NetPlan } from './deps.ts'
export { createChatEngine } from './engines/index.ts'

export { type ChatAttention, UNANSWERED } from './event-rules.ts'

export { ChatManager } from './manager.ts'
export { isAtWork, safeChatId } from './meta.ts'
export { asEffort, asModel, asPermissionMode, OPTION_NAMES } from './options.ts'
export { ownPrograms } from './own-programs.ts'
export { SlashCommands } from './slash-commands.ts'
export { isolatedChatStorage, profileChatStorage } from './storage.ts'
export type { AgentContext, AgentSession } from './teammate.ts'
export { purgeOldTrash, returnUserFiles, salvageUserFiles } from './trash.ts'
