import type { KeyStore } from '#main/base/platform'
import type { CatalogItem, InstallRequest } from '#shared/library/items'
import { sha256 } from '#shared/platform'
import { serverEnv, type VariableOf } from '../recipe.ts'
import { steersPrograms } from './steering.ts'

/** Many programs obey these in any case, other variables only in capitals. */
const PROXY = /^(?:https?|all|no)_proxy$/i
/** The user's shell starts the agent, and some shells hand on no variable with another name, such as that of a header. */
const HANDED_ON = /^\w+$/

/**
 * Agents run the programs of the user's projects with all stored keys in their environment, where a variable counts before
 * the project's own .env: under its usual name, a server's DATABASE_URL would lead the tests of every project to its database.
 */
const apart = (name: string): string => (name === name.toUpperCase() ? `YELTO_KEY_${name}` : name)

/** The variable that holds one input of an item and nothing else. */
export const ownVariable = (itemId: string, name: string): string =>
  `YELTO_MCP_${sha256(itemId + name)
    .slice(0, 16)
    .toUpperCase()}`

type Keys = Pick<KeyStore, 'isOthers' | 'storedSecretEnv'>

/**
 * The variables that hold an item's keys. All agents get all variables, so two items that call their keys alike, as every
 * server with a bearer key does, must not share one: the second service would be sent the key of the first. Nor may two
 * projects with one server: the agents of the first would work in the database of the second.
 */
export function variablesFor(
  item: CatalogItem,
  keys: Keys,
  { scope, cwd = '', inputs = {} }: Omit<InstallRequest, 'itemId'>,
): VariableOf {
  const { id, install } = item
  // A plugin reads its variables by their names.
  if (install.via !== 'mcp-add-json') return (name) => name
  const stored = keys.storedSecretEnv()
  const given = serverEnv(item, inputs)
  return (name) => {
    const usual = apart(name)
    const own = ownVariable(id, name)
    // Once the item has a variable of its own, that is where its earlier installs look.
    const isUsable = HANDED_ON.test(usual) && !PROXY.test(usual) && !steersPrograms(usual)
    const shared = isUsable && !keys.isOthers(id, usual) && !(own in stored) ? usual : own
    const ofPlace = ownVariable(`${id} ${scope === 'project' ? cwd : ''}`, name)
    const differs = shared in stored && name in given && given[name] !== stored[shared]
    return differs || ofPlace in stored ? ofPlace : shared
  }
}

/** The first variable that would have to hold another item's key too. */
export const takenVariable = ({ id }: CatalogItem, env: Readonly<Record<string, string>>, keys: Keys) =>
  Object.keys(env).find((name) => keys.isOthers(id, name) && keys.storedSecretEnv()[name] !== env[name])
