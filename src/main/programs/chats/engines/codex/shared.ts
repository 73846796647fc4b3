import { codexServerWithToken } from '#main/base/rpc'
import { objectOrEmpty, onlyObjects, textOnly, wholeNumber } from '#shared/base'
import type { ChatStatus, EngineOptions } from '#shared/programs/chats'
import type { ChatEngineConfig, McpServers } from '../../engine.ts'
import { applyOptions } from '../options.ts'
import type { Emit } from '../outlet.ts'

// What both ways of speaking to Codex have in common.

export const STILL_ANSWERING = 'Codex ещё отвечает'
export const START_CANCELLED = 'Запуск Codex отменён'

/** Stands below the input until the user's next step, also when the turn has ended. */
const OLD_RIGHTS =
  'Новые права Codex получает со следующим ходом. Ход, который уже идёт, заканчивается с прежними, если его не остановить.'

/** Codex takes options with each turn. `status`: that of the turn under way. Answers those that have changed. */
export function takeOptions(config: ChatEngineConfig, options: EngineOptions, emit: Emit, status?: ChatStatus) {
  const changed = applyOptions(config, options)
  if (status && changed.includes('permissionMode')) emit({ type: 'status', status, detail: OLD_RIGHTS })
  return changed
}

export const TEAM_SERVER = 'yelto_team'

export const mcpServersOf = ({ mcpUrl, mcpServers, env }: ChatEngineConfig): McpServers => ({
  ...(mcpUrl && { [TEAM_SERVER]: codexServerWithToken(mcpUrl, env) }),
  ...mcpServers,
})

/** Of a file that gets another name both. */
export const changedPaths = (changes: unknown): string =>
  onlyObjects(changes)
    .flatMap(({ path, kind }) => [path, objectOrEmpty(kind).move_path])
    .flatMap((path) => textOnly(path) ?? [])
    .join(', ')

/** Codex counts the cached tokens among those of the input, and tells no cost. */
export const turnUsage = (input: unknown, cached: unknown, output: unknown, startedAt: number) => ({
  inputTokens: Math.max(0, wholeNumber(input) - wholeNumber(cached)),
  cacheReadTokens: wholeNumber(cached),
  outputTokens: wholeNumber(output),
  costSource: 'unavailable' as const,
  durationMs: Date.now() - startedAt,
  turns: 1,
})
