import type { EngineOptions } from '#shared/programs/chats'
import { type ChatEngineConfig, requireReadOnlyOptions } from '../engine.ts'

const OPTIONS = ['model', 'effort', 'permissionMode'] as const

/** Writes the given options into the configuration, and answers those that have changed. */
export function applyOptions(config: ChatEngineConfig, options: EngineOptions): (keyof EngineOptions)[] {
  requireReadOnlyOptions(config.readOnly, options)
  const changed = OPTIONS.filter((name) => options[name] !== undefined && options[name] !== (config[name] ?? ''))
  for (const name of changed) config[name] = options[name] || undefined
  return changed
}
