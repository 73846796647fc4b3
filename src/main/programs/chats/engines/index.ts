import type { ChatEngineId } from '#shared/programs/chats'
import type { ChatEngine, ChatEngineConfig } from '../engine.ts'
import { createClaudeChatEngine } from './claude/engine.ts'
import { createAutoCodexEngine } from './codex/engine.ts'
import { createOpenCodeChatEngine } from './opencode/engine.ts'

export { managedOpenCodeBinary } from './opencode/component.ts'
export { managedOpenCodeEnvironment } from './opencode/environment.ts'

const ENGINES: Record<ChatEngineId, (config: ChatEngineConfig) => ChatEngine> = {
  claude: createClaudeChatEngine,
  codex: createAutoCodexEngine,
  opencode: createOpenCodeChatEngine,
}

/**
 * Starts nothing: the program is started by the first turn. By the mark in its environment `ChatManager.endWork` finds what
 * its agent has left running.
 */
export const createChatEngine = (engine: ChatEngineId, config: ChatEngineConfig): ChatEngine =>
  ENGINES[engine]({ ...config, env: { ...config.env, YELTO_CHAT_ID: config.chatId } })
