import { configuration } from '#main/base/platform'
import { listOrEmpty } from '#shared/base'
import type { CatalogItem, McpServerRecord } from '#shared/library/items'
import { sha256 } from '#shared/platform'
import { namesSecret } from '#shared/secrets'
import { discoveryEnvName, steersConnection } from '../names.ts'
import { createInputs, type Inputs, Refused, refuseUnless } from './inputs.ts'
import { addressOf, fieldsOf, lineOf, type ServerRow, serverRow } from './rows.ts'

const MOST = { rows: 150, choices: 8, headers: 32, variables: 32, arguments: 40 }

const HEADER = /^[a-z\d-]{1,100}$/i
const PACKAGE = /^(?:@[a-z0-9_.-]+\/)?[a-z0-9][a-z0-9_.-]*$/
const EXACT_VERSION = /^\d+\.\d+\.\d+(?:-[a-zA-Z0-9.-]+)?$/
const OPTION = /^--?[a-z][a-z0-9-]*$/i

const SAFETY =
  'Официальный реестр подтверждает публикацию, не безопасность. Удалённый код может меняться; npm-версия закреплена, зависимости и install scripts выполняются с правами пользователя.'

/** One way of running a server of the list. */
interface Choice {
  runtime: 'remote' | 'npx'
  mcpJson: McpServerRecord
  pins: CatalogItem['pins']
}

/** Headers or variables by name, each with the text that stands in the configuration. */
function placeAll(list: unknown, most: number, { place }: Inputs, allowed: (name: string) => boolean) {
  const placed: Record<string, string> = {}
  const seen = new Set<string>()
  for (const specification of listOrEmpty(list).slice(0, most)) {
    const name = lineOf(fieldsOf(specification).name)
    refuseUnless(allowed(name) && !seen.has(name.toLowerCase()))
    seen.add(name.toLowerCase())
    placed[name] = place(specification, name, namesSecret(name))
  }
  return placed
}

function remoteChoice(remote: unknown, { version }: ServerRow, inputs: Inputs): Choice {
  const { type, url, headers } = fieldsOf(remote)
  const address = addressOf(url)
  refuseUnless(address && (type === 'sse' || type === 'streamable-http'))
  const isHeader = (name: string) => HEADER.test(name) && !steersConnection(name)
  const placed = placeAll(headers, MOST.headers, inputs, isHeader)
  const mcpJson = { type: type === 'sse' ? 'sse' : 'http', url: address, headers: placed }
  return { runtime: 'remote', mcpJson, pins: { version } }
}

function argumentsOf(specification: unknown): string[] {
  const { type, name, value, isSecret, isRepeated, variables } = fieldsOf(specification)
  const text = lineOf(value, 2000)
  refuseUnless(text && !isSecret && !isRepeated && variables === undefined)
  if (type === 'positional') return [text]
  const option = lineOf(name)
  refuseUnless(type === 'named' && OPTION.test(option))
  return [option, text]
}

function packageChoice(entry: unknown, npmRegistry: string, inputs: Inputs): Choice {
  const { registryType, transport, runtimeHint, runtimeArguments, registryBaseUrl, fileSha256, ...rest } =
    fieldsOf(entry)
  const identifier = lineOf(rest.identifier)
  const version = lineOf(rest.version)
  refuseUnless(npmRegistry && registryType === 'npm' && fieldsOf(transport).type === 'stdio')
  refuseUnless((!runtimeHint || runtimeHint === 'npx') && listOrEmpty(runtimeArguments).length === 0 && !fileSha256)
  refuseUnless(!registryBaseUrl || lineOf(registryBaseUrl).replace(/\/$/, '') === npmRegistry)
  refuseUnless(PACKAGE.test(identifier) && EXACT_VERSION.test(version))

  const own = listOrEmpty(rest.packageArguments).slice(0, MOST.arguments).flatMap(argumentsOf)
  const args = ['--yes', `--registry=${npmRegistry}`, `${identifier}@${version}`, ...own]
  const env = placeAll(rest.environmentVariables, MOST.variables, inputs, discoveryEnvName)
  return { runtime: 'npx', mcpJson: { command: 'npx', args, env }, pins: { version, package: identifier } }
}

function itemOf(row: ServerRow, way: string, kind: string, make: (inputs: Inputs) => Choice): CatalogItem {
  const { name, title, description, updatedAt } = row
  const id = `registry:${name}@${row.version}:${way}`
  const inputs = createInputs(id)
  const { runtime, mcpJson, pins } = make(inputs)
  const repo = row.repository ? addressOf(row.repository) : null
  refuseUnless(repo !== undefined)
  const slug = `registry-${sha256(id).slice(0, 16)}`
  return {
    id,
    slug,
    kind: 'mcp',
    category: 'registry',
    tags: [name],
    icon: null,
    license: null,
    popularity: {},
    title: { ru: `${title || name} · ${kind}`, en: title || name },
    summary: { ru: description, en: description },
    vendor: { name: name.split('/')[0], verified: false, firstParty: false },
    homepage: `${configuration.mcpRegistry}/?q=${encodeURIComponent(name)}`,
    repo,
    updatedAt,
    runtime,
    inputs: inputs.inputs,
    install: { via: 'mcp-add-json', name: slug, mcpJson },
    pins,
    safety: { toolCount: null, toolsHash: '', notes: SAFETY },
  }
}

const waysToRun = (row: ServerRow, npmRegistry: string): (() => CatalogItem)[] =>
  [
    ...row.remotes.map(
      (remote, place) => () => itemOf(row, `remote-${place}`, 'remote', (inputs) => remoteChoice(remote, row, inputs)),
    ),
    ...row.packages.map(
      (entry, place) => () =>
        itemOf(row, `package-${place}`, 'npm', (inputs) => packageChoice(entry, npmRegistry, inputs)),
    ),
  ].slice(0, MOST.choices)

/**
 * The rows as items of the library, one for each way of running a server; what can't be offered is only counted.
 * Without an npm registry only remote servers can.
 */
export function registryItems(rows: readonly unknown[], npmRegistry: string) {
  const items = new Map<string, CatalogItem>()
  let skipped = 0
  for (const answer of rows.slice(0, MOST.rows)) {
    const row = serverRow(answer)
    const ways = row ? waysToRun(row, npmRegistry) : []
    if (ways.length === 0) skipped++
    for (const make of ways) {
      try {
        const item = make()
        items.set(item.id, item)
      } catch (error) {
        if (!(error instanceof Refused)) throw error
        skipped++
      }
    }
  }
  return { items: [...items.values()], skipped }
}
