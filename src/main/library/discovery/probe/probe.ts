import { randomUUID } from 'node:crypto'
import { setMaxListeners } from 'node:events'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { ListToolsResultSchema } from '@modelcontextprotocol/sdk/types.js'
import { settledWithin } from '#shared/base'
import type { McpServerRecord } from '#shared/library/items'
import { platform, SPAWN_MARK, sha256 } from '#shared/platform'
import { discoveryEnvName } from '../names.ts'
import { connectionSettings } from './environment.ts'
import { guardedFetch, MAX_RESPONSE, type Reach, webAddress } from './guarded-fetch.ts'

const CLIENT = { name: 'yeltocode-capability-probe', version: '1.0.0' }
const TIMEOUT = { usual: 30_000, shortest: 100, longest: 60_000 }
const GOODBYE_MS = 1000
const MOST = { tools: 1000, cursors: 20 }
const TOOL_NAME = /^[\w.:-]{1,128}$/
const REFERENCE = /\$\{([A-Z_][A-Z0-9_]*)\}/g
/** A server that asks to be left alone is not asked again. */
const NO_RECONNECTION = {
  maxRetries: 0,
  initialReconnectionDelay: 0,
  maxReconnectionDelay: 0,
  reconnectionDelayGrowFactor: 1,
}

export interface ProbeRequest extends Reach {
  server: McpServerRecord
  /** What `${NAME}` in headers and variables stands for. */
  inputs: Readonly<Record<string, string>>
  /** Where a local server runs. */
  cwd: string
  /** The user has seen the address or the command, and allows it. */
  confirmed: boolean
  requiredTools: readonly string[]
  timeoutMs?: number
}

export interface ProbeResult {
  /** Without the keys that the server may have put into them. */
  toolNames: string[]
  /** Over the definitions of all tools. */
  toolsHash: string
}

function expandAll(record: Record<string, string> = {}, inputs: ProbeRequest['inputs']): Record<string, string> {
  const expand = (text: string) =>
    text.replace(REFERENCE, (_, name: string) => {
      if (!Object.hasOwn(inputs, name)) throw new Error('probe_missing_input')
      return inputs[name]!
    })
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, expand(value)]))
}

function remoteTransport(request: ProbeRequest, signal: AbortSignal) {
  const { server, inputs } = request
  const url = webAddress(server.url ?? '')
  const options = {
    requestInit: { headers: expandAll(server.headers, inputs) },
    fetch: guardedFetch(url.origin, request, signal),
  }
  return server.type === 'sse'
    ? new SSEClientTransport(url, options)
    : new StreamableHTTPClientTransport(url, { ...options, reconnectionOptions: NO_RECONNECTION })
}

/** Ends the server with all that it started, at the first word that it is no longer needed. */
class LocalTransport extends StdioClientTransport {
  private ended?: Promise<void>

  override close(): Promise<void> {
    const { pid } = this
    this.ended ??= Promise.resolve(pid ? platform.killProcessTree(pid) : undefined).then(() => super.close())
    return this.ended
  }
}

function localTransport({ server: { command, args = [], env = {} }, inputs, cwd }: ProbeRequest) {
  if (!command || command.includes('\0') || args.some((arg) => arg.includes('${'))) throw new Error('probe_command')
  if (!Object.keys(env).every(discoveryEnvName)) throw new Error('probe_env')
  return new LocalTransport({
    command,
    args,
    cwd,
    // By the mark all that the server starts is found again, also what has left its tree.
    env: { ...connectionSettings(), ...expandAll(env, inputs), [SPAWN_MARK]: randomUUID() },
    stderr: 'ignore',
    maxBufferSize: MAX_RESPONSE,
  })
}

async function listTools(client: Client, options: { signal: AbortSignal; timeout: number }) {
  const names = new Set<string>()
  const definitions: string[] = []
  const cursors = new Set<string>()
  let size = 0
  let cursor: string | undefined
  do {
    // The client's own `listTools` would compile each schema of the stranger.
    const params = cursor ? { cursor } : {}
    const page = await client.request({ method: 'tools/list', params }, ListToolsResultSchema, options)
    for (const { name, inputSchema, annotations } of page.tools) {
      if (!TOOL_NAME.test(name) || names.has(name) || names.size === MOST.tools) throw new Error('probe_tools')
      names.add(name)
      const definition = JSON.stringify({ name, inputSchema, annotations })
      definitions.push(definition)
      size += definition.length + 1
      if (size > MAX_RESPONSE) throw new Error('probe_size')
    }
    cursor = page.nextCursor
    if (cursor && (cursors.has(cursor) || cursors.size === MOST.cursors)) throw new Error('probe_pagination')
    if (cursor) cursors.add(cursor)
  } while (cursor)
  return { names: [...names], hash: sha256(`[${definitions.join()}]`) }
}

async function probe(request: ProbeRequest, timeout: number, signal: AbortSignal): Promise<ProbeResult> {
  signal.throwIfAborted()
  const { server, inputs, requiredTools } = request
  const isRemote = server.type === 'http' || server.type === 'sse'
  const transport = isRemote ? remoteTransport(request, signal) : localTransport(request)
  const client = new Client(CLIENT)
  const stopped = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true })
  })
  const options = { signal, timeout }
  const work = async () => {
    await client.connect(transport, options)
    return listTools(client, options)
  }
  try {
    const { names, hash } = await Promise.race([work(), stopped])
    if (names.length === 0 || !requiredTools.every((name) => names.includes(name))) throw new Error('probe_capability')
    const keys = Object.values(inputs).filter(Boolean)
    const redacted = names.map((name) => keys.reduce((rest, key) => rest.replaceAll(key, '[redacted]'), name))
    return { toolNames: redacted, toolsHash: hash }
  } finally {
    if (transport instanceof StreamableHTTPClientTransport && transport.sessionId && !signal.aborted) {
      await settledWithin(transport.terminateSession(), GOODBYE_MS)
    }
    await transport.close()
  }
}

/** Proves that a server answers and declares tools. None of them is called, and nothing of the server is left running. */
export async function probeMcp(request: ProbeRequest, signal: AbortSignal): Promise<ProbeResult> {
  const { confirmed, timeoutMs = TIMEOUT.usual } = request
  if (confirmed !== true) throw new Error('Подтвердите адрес или команду запуска MCP')
  if (!Number.isInteger(timeoutMs) || timeoutMs < TIMEOUT.shortest || timeoutMs > TIMEOUT.longest) {
    throw new Error('Некорректный таймаут проверки')
  }
  const own = new AbortController()
  const timer = setTimeout(() => own.abort(), timeoutMs)
  const either = AbortSignal.any([signal, own.signal])
  setMaxListeners(0, either) // the client adds one with each page
  try {
    return await probe(request, timeoutMs, either)
  } catch (cause) {
    const message = either.aborted
      ? 'Проверка MCP остановлена или истекло время ожидания'
      : 'MCP не прошёл проверку initialize/tools/list. Проверьте адрес, доступ и требуемые инструменты; подключение не активировано.'
    throw new Error(message, { cause })
  } finally {
    clearTimeout(timer)
    own.abort() // ends the connections that the server still holds open
  }
}
