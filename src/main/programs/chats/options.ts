import { oneOf } from '#shared/base'
import type { EngineOptions } from '#shared/programs/chats'
import { isModelName } from '#shared/programs/harness'

// These values end up on command lines.
export const asModel = (value: unknown) => (isModelName(value) ? value : undefined)
export const asEffort = oneOf(['low', 'medium', 'high', 'xhigh', 'max'], undefined)
export const asPermissionMode = oneOf(
  ['default', 'auto', 'dontAsk', 'acceptEdits', 'plan', 'bypassPermissions'],
  undefined,
)

const OPTION_RULES = { model: asModel, effort: asEffort, permissionMode: asPermissionMode }

export const OPTION_NAMES = Object.keys(OPTION_RULES) as (keyof EngineOptions)[]

/** The options that are given, checked. One that fails its rule becomes the empty text, which clears it. */
export function givenOptions(input: EngineOptions): EngineOptions {
  const given = OPTION_NAMES.filter((name) => input[name] !== undefined)
  return Object.fromEntries(given.map((name) => [name, OPTION_RULES[name](input[name]) ?? '']))
}

export function changedOptions(input: EngineOptions, present: EngineOptions): EngineOptions {
  const given = Object.entries(givenOptions(input)) as [keyof EngineOptions, string][]
  return Object.fromEntries(given.filter(([name, value]) => value !== (present[name] ?? '')))
}
