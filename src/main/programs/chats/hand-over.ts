import { profileEnv } from '#main/base/platform'
import { ownEnvironment } from '#main/base/processes'
import type { HandoffRequest } from '#main/programs/conversations'
import type { CanonSession } from '#shared/programs/canon'
import type { ChatEngineId, ChatMeta } from '#shared/programs/chats'
import type { ChatManagerDeps } from './deps.ts'

/** OpenCode's chats have a program and a store of their own, apart from what the user runs in panes. */
async function managedOpenCode() {
  const { managedOpenCodeBinary, managedOpenCodeEnvironment } = await import('./engines/index.ts')
  const program = await managedOpenCodeBinary(ownEnvironment())
  return { env: { ...profileEnv(), ...managedOpenCodeEnvironment() }, opencode: `"${program}"` }
}

/** What the new program has of its own, and how it stores what it gets, is no loss to the user. */
const NO_LOSS = /^(?:системные врезки|opencode не умеет дозапись)/

/**
 * Writes the chat's conversation into a session of the program `to`. `history` is read when that of the present program is
 * gone, which the program itself may have said (`lost`).
 */
export async function handOver(
  meta: ChatMeta,
  to: ChatEngineId,
  handoff: ChatManagerDeps['handoff'],
  history: () => Promise<CanonSession>,
  lost?: Pick<HandoffRequest, 'isLost' | 'crossAccount'>,
  /** the one of an extension, with which Codex will run */
  modelProvider?: unknown,
) {
  const { engine: provider, conversationId, cwd } = meta
  const usesOpenCode = provider === 'opencode' || to === 'opencode'
  const { env, opencode } = usesOpenCode ? await managedOpenCode() : { env: profileEnv(), opencode: undefined }
  // Chats start Codex without the options of the user's command.
  const codex = modelProvider ? `codex -c model_provider=${modelProvider}` : 'codex'
  const providerCommands = { codex, opencode }
  // A program that has begun no session has none by the chat's id either.
  const from = { provider, sessionId: meta.nativeSessionId ?? meta.id, cwd }
  const result = await handoff({ conversationId, from, to, cwd, history, ...lost, inChat: true, env, providerCommands })
  if (!result.ok || !result.sessionId) throw new Error(result.error || 'Не удалось перенести беседу')
  return { ...result, warnings: result.warnings.filter((warning) => !NO_LOSS.test(warning)) }
}
