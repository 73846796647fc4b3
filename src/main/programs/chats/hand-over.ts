import { profileEnv } from '#main/base/platform'
import { ownEnvironment } from '#main/base/processes'
import type { ChatEngineId, ChatMeta } from '#shared/programs/chats'
import type { ChatManagerDeps } from './deps.ts'

/** OpenCode's chats have a program and a store of their own, apart from what the user runs in panes. */
async function managedOpenCode() {
  const { managedOpenCodeBinary, managedOpenCodeEnvironment } = await import('./engines/index.ts')
  const program = await managedOpenCodeBinary(ownEnvironment())
  return { env: { ...profileEnv(), ...managedOpenCodeEnvironment() }, providerCommands: { opencode: `"${program}"` } }
}

/** What a session lacks of its model: a chat names that with each turn. */
const ABOUT_MODEL = /модел/

/** Writes the chat's conversation into a session of another program. A chat that never ran has none to carry. */
export async function handOver(meta: ChatMeta, to: ChatEngineId, handoff: ChatManagerDeps['handoff']) {
  const { engine: provider, nativeSessionId, conversationId, cwd } = meta
  if (!nativeSessionId) return { sessionId: undefined, conversationId, warnings: [] }
  const stores = provider === 'opencode' || to === 'opencode' ? await managedOpenCode() : { env: profileEnv() }
  const from = { provider, sessionId: nativeSessionId, cwd }
  const result = await handoff({ conversationId, from, to, cwd, ...stores })
  if (!result.ok || !result.sessionId) throw new Error(result.error || 'Не удалось перенести беседу')
  return { ...result, warnings: result.warnings.filter((warning) => !ABOUT_MODEL.test(warning)) }
}
