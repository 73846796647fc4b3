// What an item's install recipe comes to: the MCP server's record, and the commands of Claude Code.

import { textOnly } from '#shared/base'
import type { CatalogInput, CatalogItem, InstallScope, McpServerRecord } from '#shared/library/items'

type Values = Readonly<Record<string, string>>

/** The environment variable that holds the key which an item calls `name`. */
export type VariableOf = (name: string) => string

const asNamed: VariableOf = (name) => name

const reference = (variable: string): string => `\${${variable}}`

const typedFor = ({ key }: CatalogInput, values: Values): string => (values[key] ?? '').trim()
const isSecret = ({ type }: CatalogInput): boolean => type === 'secret'

// Of a recipe only its kind was checked when the catalog came.

export const mcpName = ({ install, slug }: CatalogItem): string =>
  (install.via === 'mcp-add-json' && textOnly(install.name)) || slug

/** The plugin's name without its marketplace. */
export const pluginName = ({ install, slug }: CatalogItem): string =>
  ((install.via === 'plugin' && textOnly(install.pluginId)) || slug).split('@', 1)[0] as string

/** Claude Code hands a server the reference itself, as if it were the key, when its variable has no value. */
const withoutReference = (members: Record<string, string>, variable: string): Record<string, string> =>
  Object.fromEntries(Object.entries(members).filter(([, value]) => !String(value).includes(reference(variable))))

function secretHeader({ env }: CatalogInput): Record<string, string> {
  const bearer = env.toLowerCase() === 'authorization'
  return bearer ? { Authorization: `Bearer ${reference(env)}` } : { [env]: reference(env) }
}

/** The template with the inputs in their places: plain values as they are, keys only as references to variables. */
export function buildMcpJson(item: CatalogItem, values: Values, variableOf = asNamed): McpServerRecord {
  if (item.install.via !== 'mcp-add-json') return {}
  const record = structuredClone(item.install.mcpJson ?? {})
  const place = record.type === 'http' || record.type === 'sse' ? 'headers' : 'env'
  for (const input of item.inputs) {
    const value = typedFor(input, values)
    const isLeftOut = !value && !(isSecret(input) && input.required === true)
    if (JSON.stringify(record).includes(reference(input.env))) {
      if (isLeftOut && record[place]) record[place] = withoutReference(record[place], input.env)
      continue
    }
    if (isLeftOut) continue
    const added = isSecret(input)
      ? place === 'headers'
        ? secretHeader(input)
        : { [input.env]: reference(input.env) }
      : { [input.env]: value }
    record[place] = { ...record[place], ...added }
  }
  return withVariables(item, record, variableOf)
}

function withVariables(item: CatalogItem, record: McpServerRecord, variableOf: VariableOf): McpServerRecord {
  const renamed = item.inputs.map(({ env }) => [env, variableOf(env)] as const).filter(([old, now]) => old !== now)
  if (renamed.length === 0) return record
  const rename = (text: string) =>
    renamed.reduce((now, [old, variable]) => now.replaceAll(reference(old), reference(variable)), text)
  return JSON.parse(JSON.stringify(record), (_key, value) => (typeof value === 'string' ? rename(value) : value))
}

/** Many services show their key together with "Bearer", which the server's header may already have. */
function valueFor(item: CatalogItem, input: CatalogInput, values: Values): string {
  const hasWord = JSON.stringify(buildMcpJson(item, values)).includes(`Bearer ${reference(input.env)}`)
  return hasWord ? typedFor(input, values).replace(/^Bearer\s+/i, '') : typedFor(input, values)
}

/** The keys that the user typed, by the variables that the item names. */
export const secretEnv = (item: CatalogItem, values: Values, variableOf = asNamed): Record<string, string> =>
  Object.fromEntries(
    item.inputs
      .filter((input) => isSecret(input) && typedFor(input, values))
      .map((input) => [variableOf(input.env), valueFor(item, input, values)]),
  )

/**
 * All variables that the installed server will look for: the keys, and plain values to which its template refers, because
 * nothing else would ever set those.
 */
export function serverEnv(item: CatalogItem, values: Values, variableOf = asNamed): Record<string, string> {
  const template = JSON.stringify(item.install)
  const needed = item.inputs.filter((input) => isSecret(input) || template.includes(reference(input.env)))
  const filled = needed.filter((input) => typedFor(input, values))
  return Object.fromEntries(filled.map((input) => [variableOf(input.env), valueFor(item, input, values)]))
}

export const missingInputs = (item: CatalogItem, values: Values): CatalogInput[] =>
  item.inputs.filter((input) => input.required === true && !typedFor(input, values))

export function installArgs(
  item: CatalogItem,
  scope: InstallScope,
  values: Values,
  { marketplace, variableOf }: { marketplace: string; variableOf?: VariableOf },
): string[] {
  if (item.install.via === 'mcp-add-json') {
    return addServerArgs(mcpName(item), buildMcpJson(item, values, variableOf), scope)
  }
  const options = item.inputs
    .filter((input) => !isSecret(input) && typedFor(input, values))
    .flatMap((input) => ['--config', `${input.key}=${typedFor(input, values)}`])
  return ['plugin', 'install', `${pluginName(item)}@${marketplace}`, '-s', scope, ...options]
}

/** "local" is Claude Code's own word for what only this user has in the folder. */
type ClaudeScope = InstallScope | 'local'

export const uninstallArgs = (item: CatalogItem, scope: ClaudeScope, marketplace: string): string[] =>
  item.install.via === 'mcp-add-json'
    ? removeServerArgs(mcpName(item), scope)
    : ['plugin', 'uninstall', `${pluginName(item)}@${marketplace}`, '-s', scope]

const addServerArgs = (name: string, record: object, scope: InstallScope): string[] => [
  'mcp',
  'add-json',
  name,
  JSON.stringify(record),
  '-s',
  scope,
]

export const removeServerArgs = (name: string, scope: ClaudeScope): string[] => ['mcp', 'remove', name, '-s', scope]

/** The command as the user may read and repeat it. */
export const commandLine = (args: readonly string[]): string =>
  ['claude', ...args.map((arg) => (/[\s"']/.test(arg) ? `'${arg.replaceAll("'", "\\'")}'` : arg))].join(' ')

/** Hiding one or two characters would leave nothing readable, and hide nothing. */
const SHORTEST_HIDDEN = 3

/** The longest first: one may be the beginning of another. */
export const redactText = (text: string, secrets: readonly string[]): string =>
  secrets
    .filter(({ length }) => length >= SHORTEST_HIDDEN)
    .toSorted((a, b) => b.length - a.length)
    .reduce((now, secret) => now.replaceAll(secret, '***'), text)
