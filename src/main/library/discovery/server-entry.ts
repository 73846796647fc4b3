import { buildMcpJson, ownVariable, secretEnv } from '#main/library/items'
import type { CatalogInput, CatalogItem, McpServerRecord } from '#shared/library/items'
import { namesSecret } from '#shared/secrets'
import { discoveryEnvName } from './names.ts'

const LONGEST = 32_000
/** An unclosed `${` is matched too, and stays: from each of thousands the rest of the text would be searched. */
const REFERENCE = /\$\{([^}]*)\}?/g
const SEALED_REFERENCE = /\$\{[A-Z_][A-Z0-9_]*\}/

export const isSecret = ({ type }: CatalogInput): boolean => type === 'secret'

/** By the key of the input; what is missing counts as empty. */
export type InputValues = Readonly<Record<string, string>>

export const inputValue = (values: InputValues, { key }: CatalogInput): string =>
  Object.hasOwn(values, key) ? values[key]! : ''

const isRemote = ({ type }: McpServerRecord): boolean => type === 'http' || type === 'sse'

const OWN_VARIABLE = /^YELTO_MCP_[\dA-F]{16}$/

/**
 * All agents get all stored keys, so each key stands in a variable of its own: two services may both call theirs API_KEY,
 * and ANTHROPIC_API_KEY would change the agent's own account.
 */
const variablesOf =
  ({ id }: CatalogItem) =>
  (name: string): string =>
    OWN_VARIABLE.test(name) ? name : ownVariable(id, name)

/** The item's inputs, each with the variable that its value stands in. */
export function namedInputs(item: CatalogItem): CatalogInput[] {
  const variableOf = variablesOf(item)
  return item.inputs.map((input) => ({ ...input, env: variableOf(input.env) }))
}

/** The keys that the user gave, by their variables. */
export const keysOf = (item: CatalogItem, values: InputValues): Record<string, string> =>
  secretEnv(item, values, variablesOf(item))

/**
 * The server as it is probed and later written into the project: plain values stand in it, keys only as references to
 * the key store.
 */
export function discoveryServer(item: CatalogItem, values: InputValues): McpServerRecord {
  const template = buildMcpJson(item, values, variablesOf(item))
  const inputs = new Map(namedInputs(item).map((input) => [input.env, input]))
  // The inputs of a remote server are named after its headers.
  const areNamed = isRemote(template) || item.inputs.every(({ env }) => discoveryEnvName(env))
  if (inputs.size < item.inputs.length || !areNamed) throw new Error('Некорректные переменные подключения')
  const keys = item.inputs.filter(isSecret).map((input) => inputValue(values, input))

  function expand(text: unknown, keysAllowed: boolean): string {
    if (typeof text !== 'string' || text.length > LONGEST || text.includes('\0')) {
      throw new Error('Некорректная конфигурация подключения')
    }
    const expanded = text.replace(REFERENCE, (reference, name: string) => {
      if (!reference.endsWith('}')) return reference
      const input = inputs.get(name)
      if (!input) throw new Error('Неизвестная переменная подключения')
      if (isSecret(input)) {
        if (!keysAllowed) throw new Error('Ключ нельзя передавать в URL или аргументах')
        return reference
      }
      const value = inputValue(values, input)
      if (value.includes('${')) throw new Error('В параметре недопустима вложенная переменная')
      return value
    })
    if (keys.some((key) => key && expanded.includes(key))) throw new Error('Открытый ключ в конфигурации запрещён')
    return expanded
  }

  /** Agents hand on the reference itself where nothing is stored, and the server would take that for the key. */
  const lacksKey = (text: string) =>
    [...inputs.values()].some(
      (input) => isSecret(input) && !inputValue(values, input).trim() && text.includes(`\${${input.env}}`),
    )

  const expandAll = (record: Record<string, string> = {}) =>
    Object.fromEntries(
      Object.entries(record).flatMap(([name, value]) => {
        if (namesSecret(name) && value && !SEALED_REFERENCE.test(value)) {
          throw new Error('Ключ должен быть ссылкой на защищённое хранилище')
        }
        const expanded = expand(value, true)
        return lacksKey(expanded) ? [] : [[name, expanded]]
      }),
    )

  const { type, url = '', headers, command, args = [], env = {} } = template
  if (isRemote(template)) return { type, url: expand(url, false), headers: expandAll(headers) }
  if (!Object.keys(env).every(discoveryEnvName)) throw new Error('Опасная переменная окружения')
  return { command: expand(command, false), args: args.map((arg) => expand(arg, false)), env: expandAll(env) }
}
