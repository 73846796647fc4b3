import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { openOnLoopback } from '#main/base/platform'
import { messageOf, objectOrEmpty, textOrEmpty, wellFormedJson } from '#shared/base'
import {
  hostAllowed,
  INVALID_PARAMS,
  METHOD_NOT_FOUND,
  negotiateProtocol,
  originAllowed,
  parseRpc,
  type RpcMessage,
  readBody,
  rpcError,
  rpcNotification,
  rpcResult,
} from './messages.ts'

/** HTTP clients give up on a silent answer after five minutes, and some models' programs after one without progress. */
const SIGN_OF_LIFE_MS = 15_000

export interface McpTool {
  name: string
  description: string
  /** JSON Schema of the arguments. */
  inputSchema: Record<string, unknown>
  /** Programs may ask the user before every tool that does not call itself harmless. */
  annotations?: { readOnlyHint: boolean; destructiveHint?: boolean; openWorldHint?: boolean }
  /** What only some programs know. */
  _meta?: Record<string, unknown>
}

export type ToolContent = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string }

export type ToolAnswer = string | { content: ToolContent[] }

export interface ToolCall<Caller> {
  name: string
  args: Record<string, unknown>
  caller: Caller
  /** Aborts when the program takes its call back, hangs up or loses its access. */
  signal: AbortSignal
}

export interface McpServerOptions<Caller> {
  name: string
  version: string
  /** When this port is taken, the system chooses one. */
  port: number
  /** Whose token this is. Compare with `sameToken`. Nobody's is refused. */
  callerOf(token: string): Caller | undefined
  /** What the programs' models are told about all tools together. */
  instructions(caller: Caller): string
  tools(caller: Caller): readonly McpTool[]
  /** Lets a program give its access back, by the method DELETE. */
  giveBack?(token: string): void
  /** Also refuses pages that have no origin of their own, such as sandboxed frames. */
  refusesNullOrigin?: true
  /** What `call` throws becomes the text of a failed answer, which the model reads. A call may take any time. */
  call(call: ToolCall<Caller>): Promise<ToolAnswer>
}

export interface McpServer {
  port: number
  urlFor(token: string): string
  /** Ends the running calls of a token that is no longer valid. */
  cancelCalls(token: string): void
  stop(): void
}

interface RunningCall {
  token: string
  id: RpcMessage['id']
  abort: AbortController
}

/** The token stands in the path or, when that has none, in the Authorization header. */
function tokenOf({ url = '/', headers }: IncomingMessage): string | undefined {
  const path = url.split('?')[0]!
  const inPath = /^\/mcp(?:\/([^/]*))?\/?$/.exec(path)
  if (!inPath) return undefined
  try {
    if (inPath[1]) return decodeURIComponent(inPath[1])
  } catch {
    return ''
  }
  return /^bearer\s+(.+)$/i.exec(headers.authorization ?? '')?.[1]?.trim() ?? ''
}

function sendJson(response: ServerResponse, status: number, value: unknown): void {
  const text = Buffer.from(wellFormedJson(JSON.stringify(value)))
  response.writeHead(status, { 'Content-Type': 'application/json; charset=utf-8', 'Content-Length': text.length })
  response.end(text)
}

/**
 * Keeps a client from giving up on a long call: its answer becomes an event stream that tells of progress. Returns what
 * sends the answer.
 */
function patientAnswer(request: IncomingMessage, response: ServerResponse, { params }: RpcMessage) {
  if (!request.headers.accept?.includes('text/event-stream')) {
    return (value: object) => sendJson(response, 200, value)
  }
  const { progressToken } = objectOrEmpty(params._meta)
  let progress = 0
  const send = (value: object) => response.write(`event: message\ndata: ${wellFormedJson(JSON.stringify(value))}\n\n`)
  const timer = setInterval(() => {
    if (!response.headersSent) {
      response.writeHead(200, { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-cache' })
    }
    progress += 1
    if (progressToken === undefined) response.write(': в работе\n\n')
    else send(rpcNotification('notifications/progress', { progressToken, progress }))
  }, SIGN_OF_LIFE_MS)
  response.once('close', () => clearInterval(timer))
  return (value: object) => {
    clearInterval(timer)
    if (!response.headersSent) return sendJson(response, 200, value)
    send(value)
    response.end()
  }
}

/** Serves tools to agent programs of this user on this machine, by the Model Context Protocol over HTTP. */
export async function startMcpServer<Caller>(options: McpServerOptions<Caller>): Promise<McpServer> {
  const running = new Set<RunningCall>()

  function cancel(matches: (call: RunningCall) => boolean) {
    for (const call of running) if (matches(call)) call.abort.abort()
  }

  async function callTool({ params }: RpcMessage, caller: Caller, signal: AbortSignal) {
    try {
      const args = objectOrEmpty(params.arguments)
      const answer = await options.call({ name: textOrEmpty(params.name).trim(), args, caller, signal })
      return { content: typeof answer === 'string' ? [{ type: 'text', text: answer }] : answer.content, isError: false }
    } catch (error) {
      return { content: [{ type: 'text', text: messageOf(error) }], isError: true }
    }
  }

  async function reply(message: RpcMessage, caller: Caller, signal: AbortSignal) {
    const { id, method, params } = message
    switch (method) {
      case 'initialize':
        return rpcResult(id, {
          protocolVersion: negotiateProtocol(params.protocolVersion),
          capabilities: { tools: { listChanged: false } },
          serverInfo: { name: options.name, version: options.version },
          instructions: options.instructions(caller),
        })
      case 'ping':
        return rpcResult(id, {})
      case 'tools/list':
        return rpcResult(id, {
          tools: options.tools(caller).map(({ name, description, inputSchema, annotations, _meta }) => ({
            name,
            description,
            inputSchema,
            annotations,
            _meta,
          })),
        })
      case 'tools/call':
        if (!textOrEmpty(params.name).trim()) return rpcError(id, INVALID_PARAMS, 'не указано имя инструмента')
        return rpcResult(id, await callTool(message, caller, signal))
      default:
        return rpcError(id, METHOD_NOT_FOUND, `неизвестный метод: ${method}`)
    }
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const refuse = (status: number, error: string) => sendJson(response, status, { error })
    const { host, origin } = request.headers
    if (!hostAllowed(host)) return refuse(403, 'недопустимый Host')
    if (!originAllowed(origin) || (options.refusesNullOrigin && origin === 'null'))
      return refuse(403, 'недопустимый Origin')
    const token = tokenOf(request)
    if (token === undefined) return refuse(404, `не найдено: ${request.url?.split('?')[0]}`)
    const caller = token ? options.callerOf(token) : undefined
    if (caller === undefined) return refuse(401, `неверный токен MCP-сервера ${options.name}`)
    if (request.method === 'DELETE' && options.giveBack) {
      options.giveBack(token)
      cancel((call) => call.token === token)
      response.writeHead(200).end()
      return
    }
    if (request.method !== 'POST') {
      response.setHeader('Allow', 'POST')
      return refuse(405, 'поддерживается только POST')
    }

    const parsed = parseRpc(await readBody(request))
    if ('refusal' in parsed) return sendJson(response, 400, parsed.refusal)
    const { message } = parsed
    if (message.id === undefined) {
      const { requestId } = message.params
      if (message.method === 'notifications/cancelled') cancel((call) => call.token === token && call.id === requestId)
      response.writeHead(202).end()
      return
    }

    const call = { token, id: message.id, abort: new AbortController() }
    running.add(call)
    response.once('close', () => call.abort.abort())
    const answer = patientAnswer(request, response, message)
    try {
      const value = await reply(message, caller, call.abort.signal)
      if (!response.destroyed) answer(value)
    } finally {
      running.delete(call)
    }
  }

  const server = createServer((request, response) => {
    serve(request, response).catch((error) => {
      if (response.headersSent) response.destroy()
      else sendJson(response, 500, { error: messageOf(error) })
    })
  })
  const { port, stop } = await openOnLoopback(server, options.port)
  return {
    port,
    urlFor: (token) => `http://127.0.0.1:${port}/mcp/${token}`,
    cancelCalls: (token) => cancel((call) => call.token === token),
    stop,
  }
}
