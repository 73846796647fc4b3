import type { KeyStore } from '#main/base/platform'
import type { CatalogItem } from '#shared/library/items'
import { sha256 } from '#shared/platform'
import type { VariableOf } from '../recipe.ts'
import { steersPrograms } from './steering.ts'

/** Environment variables that the agent programs themselves or our own scripts obey. */
const OF_THE_AGENTS = /^(?:ANTHROPIC_|CLAUDE_|CODEX_|OPENAI_|YELTO_|(?:HTTPS?|ALL|NO)_PROXY$)/i

const isTaken = (name: string) => OF_THE_AGENTS.test(name) || steersPrograms(name)

/** The variable that holds one input of an item and nothing else. */
export const ownVariable = (itemId: string, name: string): string =>
  `YELTO_MCP_${sha256(itemId + name)
    .slice(0, 16)
    .toUpperCase()}`

type Keys = Pick<KeyStore, 'isOthers' | 'storedSecretEnv'>

/**
 * The variables that hold an item's keys. All agents get all variables, so two items that call their keys alike, as every
 * server with a bearer key does, must not share one: the second service would be sent the key of the first.
 */
export function variablesFor({ id, install }: CatalogItem, keys: Keys): VariableOf {
  // A plugin reads its variables by their names.
  if (install.via !== 'mcp-add-json') return (name) => name
  return (name) => {
    const own = ownVariable(id, name)
    // Once the item has a variable of its own, that is where its earlier installs look.
    const needsOwn = keys.isOthers(id, name) || isTaken(name) || own in keys.storedSecretEnv()
    return needsOwn ? own : name
  }
}

/** The first variable that would have to hold another item's key too. */
export const takenVariable = ({ id }: CatalogItem, env: Readonly<Record<string, string>>, keys: Keys) =>
  Object.keys(env).find((name) => keys.isOthers(id, name) && keys.storedSecretEnv()[name] !== env[name])

/** Adds what earlier installs of the item have stored: their places still need it. */
export function withEarlierKeys(
  { inputs }: CatalogItem,
  env: Readonly<Record<string, string>>,
  variableOf: VariableOf,
  stored: Readonly<Record<string, string>>,
): Record<string, string> {
  const known = inputs.map((input) => variableOf(input.env)).filter((name) => name in stored)
  return { ...Object.fromEntries(known.map((name) => [name, stored[name] ?? ''])), ...env }
}
