import type { IncomingMessage } from 'node:http'
import { isRecord } from '#shared/base'
import { bytesUpTo } from '#shared/platform'

const MAX_BODY_BYTES = 1_000_000
const JSONRPC = '2.0'
/** The newest comes first: it is offered to a client that asks for an unknown one. */
const PROTOCOLS = ['2025-06-18', '2025-03-26', '2024-11-05']

const PARSE_ERROR = -32700
const INVALID_REQUEST = -32600
export const METHOD_NOT_FOUND = -32601
export const INVALID_PARAMS = -32602

export interface RpcMessage {
  /** Absent in a notification. */
  id?: string | number
  method: string
  params: Record<string, unknown>
}

type Id = RpcMessage['id'] | null

export const rpcError = (id: Id, code: number, message: string) => ({
  jsonrpc: JSONRPC,
  id: id ?? null,
  error: { code, message },
})

export const rpcResult = (id: Id, result: unknown) => ({ jsonrpc: JSONRPC, id: id ?? null, result })

export const rpcNotification = (method: string, params: object) => ({ jsonrpc: JSONRPC, method, params })

type Parsed = { message: RpcMessage } | { refusal: ReturnType<typeof rpcError> }

/** One message of the protocol, or the error that answers the text with status 400. */
export function parseRpc(text: string): Parsed {
  const refuse = (code: number, reason: string, id?: Id) => ({ refusal: rpcError(id, code, reason) })
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    return refuse(PARSE_ERROR, 'тело запроса — не JSON')
  }
  if (Array.isArray(value)) return refuse(INVALID_REQUEST, 'пакетные запросы не поддерживаются')
  if (!isRecord(value)) return refuse(PARSE_ERROR, 'тело запроса — не объект')
  const { jsonrpc, method, params } = value
  const id = typeof value.id === 'string' || typeof value.id === 'number' ? value.id : undefined
  if (jsonrpc !== JSONRPC || typeof method !== 'string' || !method) {
    return refuse(INVALID_REQUEST, 'не JSON-RPC 2.0', id)
  }
  return { message: { id, method, params: isRecord(params) ? params : {} } }
}

export async function readBody(request: IncomingMessage): Promise<string> {
  const body = await bytesUpTo(request, MAX_BODY_BYTES)
  if (!body) throw new Error('тело запроса слишком большое')
  return body.toString('utf8')
}

export const negotiateProtocol = (requested: unknown): string =>
  PROTOCOLS.find((version) => version === requested) ?? PROTOCOLS[0]!

const OWN_NAMES = ['127.0.0.1', 'localhost', '[::1]', '::1']

/** Against DNS rebinding: a web page whose name resolves to this machine still sends that name as Host. */
export function hostAllowed(host: string | undefined): boolean {
  if (host === undefined) return true
  const name = host.startsWith('[') ? host.slice(0, host.indexOf(']') + 1) : host.split(':')[0]!
  return OWN_NAMES.includes(name)
}

/** Agent programs send no origin; a web page sends its own. */
export function originAllowed(origin: string | undefined): boolean {
  if (!origin || origin === 'null') return true
  try {
    return OWN_NAMES.includes(new URL(origin).hostname)
  } catch {
    return false
  }
}
