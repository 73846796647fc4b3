import { onlyObjects, textOnly, wholeNumber } from '#shared/base'
import type { ChatEngineConfig, McpServers } from '../../engine.ts'

// What both ways of speaking to Codex have in common.

export const STILL_ANSWERING = 'Codex ещё отвечает'
export const START_CANCELLED = 'Запуск Codex отменён'

export const TEAM_SERVER = 'yelto_team'

export const mcpServersOf = ({ mcpUrl, mcpServers }: ChatEngineConfig): McpServers => ({
  ...(mcpUrl && { [TEAM_SERVER]: { url: mcpUrl } }),
  ...mcpServers,
})

export const changedPaths = (changes: unknown): string =>
  onlyObjects(changes)
    .flatMap(({ path }) => textOnly(path) ?? [])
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
