import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { PlainAnswer } from '#main/programs/network'
import { idOrNothing, messageOf, objectOrEmpty, onlyObjects, textOnly, timeLimit } from '#shared/base'
import { fromOpenAIResponse } from '../translation/answer.ts'
import { anthropicError, finishError, mapStreamError, mapUpstreamError } from '../translation/errors.ts'
import { estimateInputTokens } from '../translation/estimate.ts'
import { type CallIds, idsForClient } from '../translation/ids.ts'
import { pipeStream } from '../translation/pipe.ts'
import { requiredServerSearch, toOpenAIRequest } from '../translation/request.ts'
import { holdsToken, isClaudeCode, namesUs } from './callers.ts'
import { BridgeFailure, readBody, sendError, sendJson, write } from './http.ts'
import { createUpstream, type UpstreamDeps } from './upstream.ts'

const HOST = '127.0.0.1'
const TIMEOUTS = {
  headersTimeout: 60_000,
  keepAliveTimeout: 65_000,
  /** A request may take as long as its turn. */
  requestTimeout: 0,
}
const MODELS_TIMEOUT_MS = 15_000
const UNBUFFERED = { 'cache-control': 'no-cache', 'x-accel-buffering': 'no' }

export interface BridgeDeps extends UpstreamDeps {
  /** The local token, which every caller has to show. */
  token(): string
  /** The model for a turn whose client asked for this one. */
  model(requested?: string): { id: string; maxOutput?: number }
  /** The models known so far. */
  listModels(): readonly { id: string; label: string }[]
  /** The service has answered a turn. */
  onTurn(): void
  /** Programs other than Claude Code get no answer of the Messages API. */
  claudeOnly: boolean
}

/** Message by message: for a text of more than 100 KB the engine asks the system for memory, which takes milliseconds. */
function bytesOf({ model, messages, ...rest }: ReturnType<typeof toOpenAIRequest>): Buffer<ArrayBuffer> {
  const list = messages.map((message, place) => (place ? ',' : '') + JSON.stringify(message))
  const texts = [`{"model":${JSON.stringify(model)},"messages":[`, ...list, `],${JSON.stringify(rest).slice(1)}`]
  return Buffer.concat(texts.map((text) => Buffer.from(text)))
}

const succeeded = ({ statusCode }: PlainAnswer): boolean => statusCode >= 200 && statusCode < 300

const headerOf = ({ headers }: PlainAnswer, name: string): string | undefined => [headers[name] ?? []].flat()[0]

interface Call {
  request: IncomingMessage
  response: ServerResponse
  /** Aborted once the client has gone. */
  signal: AbortSignal
}

type Route = (call: Call) => Promise<void>

/** Speaks the Messages API and the chat-completions API to agent programs on this computer, and answers from the service. */
export function createRouterBridge(deps: BridgeDeps) {
  const { token, model, listModels, onTurn, claudeOnly } = deps
  const { ask, pass: newPass } = createUpstream(deps)
  let server: Server | undefined

  async function answerMessages({ request, response, signal }: Call) {
    const pass = newPass()
    const { value: turn } = await readBody(request)
    if (requiredServerSearch(turn)) {
      throw new BridgeFailure(400, 'invalid_request_error', 'Поиск в интернете через Yelto Router недоступен')
    }
    const stream = turn.stream === true
    const { id, maxOutput } = model(textOnly(turn.model))
    const body = bytesOf(toOpenAIRequest(turn, { model: id, maxOutput, stream }))
    const asked = ask({ pass, path: '/chat/completions', body, stream, signal })
    // Counted while the service works: the first piece of its answer must not wait for it.
    const inputTokens = stream ? estimateInputTokens(turn) : 0
    const callId = idsForClient(turn.messages)
    const answer = await asked
    if (!succeeded(answer)) {
      const text = await answer.body.text().catch(() => '')
      sendError(response, mapUpstreamError(answer.statusCode, text, headerOf(answer, 'retry-after')))
      return
    }
    if (!stream) return answerWhole(response, answer, id, callId)
    response.writeHead(200, {
      'content-type': 'text/event-stream; charset=utf-8',
      connection: 'keep-alive',
      ...UNBUFFERED,
    })
    const streamed = {
      model: id,
      inputTokens,
      callId,
      body: answer.body,
      write: (text: string) => write(response, text),
      signal,
    }
    if (await pipeStream(streamed)) onTurn()
    response.end()
  }

  async function answerWhole(response: ServerResponse, answer: PlainAnswer, modelId: string, callId: CallIds) {
    const whole = await answer.body.json().catch(() => {
      throw new BridgeFailure(502, 'api_error', 'Yelto Router вернул не JSON')
    })
    const { error, choices } = objectOrEmpty(whole)
    const [choice] = onlyObjects(choices)
    // What fails after the service has begun to answer comes with the status of a success.
    const failure = error && !choice ? mapStreamError(error) : finishError(choice?.finish_reason)
    if (failure) return sendError(response, failure)
    sendJson(response, 200, fromOpenAIResponse(objectOrEmpty(whole), modelId, callId))
    onTurn()
  }

  async function countTokens({ request, response }: Call) {
    const { value } = await readBody(request)
    sendJson(response, 200, { input_tokens: estimateInputTokens(value) })
  }

  /** For OpenCode, which speaks the service's own language. */
  async function passThrough({ request, response, signal }: Call) {
    const pass = newPass()
    const { bytes: body, value } = await readBody(request)
    const answer = await ask({ pass, path: '/chat/completions', body, stream: value.stream === true, signal })
    const type = headerOf(answer, 'content-type') ?? 'application/json; charset=utf-8'
    response.writeHead(answer.statusCode, { 'content-type': type, ...UNBUFFERED })
    try {
      for await (const piece of answer.body) await write(response, piece)
    } catch {
      // An answer that ends in the middle must not look complete.
      response.destroy()
      return
    }
    response.end()
    if (succeeded(answer)) onTurn()
  }

  async function servicesModels(signal: AbortSignal) {
    const answer = await ask({
      pass: newPass(),
      path: '/models',
      signal: AbortSignal.any([signal, timeLimit(MODELS_TIMEOUT_MS)]),
    })
    if (!succeeded(answer)) throw new Error(`HTTP ${answer.statusCode}`)
    const { data } = objectOrEmpty(await answer.body.json())
    if (!Array.isArray(data)) throw new Error('no list')
    return onlyObjects(data).flatMap(({ id, name }) =>
      idOrNothing(id) ? { id: String(id), label: textOnly(name) } : [],
    )
  }

  async function answerModels({ response, signal }: Call) {
    const models = await servicesModels(signal).catch(listModels)
    const data = models.map(({ id, label }) => ({
      type: 'model',
      id,
      display_name: label || id,
      created_at: '1970-01-01T00:00:00Z',
    }))
    sendJson(response, 200, {
      data,
      has_more: false,
      first_id: data[0]?.id ?? null,
      last_id: data.at(-1)?.id ?? null,
    })
  }

  const routes: Record<string, Route> = {
    'POST /v1/messages': answerMessages,
    'POST /v1/messages/count_tokens': countTokens,
    'GET /v1/models': answerModels,
  }

  async function answer(call: Call): Promise<void> {
    const { request, response } = call
    const { method = '' } = request
    if (!namesUs(request)) throw new BridgeFailure(403, 'permission_error', 'недопустимый Host')
    const path = request.url?.replace(/\?.*/s, '').replace(/\/+$/, '') || '/'
    if (method === 'HEAD' || (method === 'GET' && ['/', '/api/hello'].includes(path))) {
      response.writeHead(200).end()
      return
    }
    if (!holdsToken(request, token())) {
      const refused = 'Мост Yelto Router: неверный локальный токен. Перезапустите панель.'
      throw new BridgeFailure(401, 'authentication_error', refused)
    }
    if (`${method} ${path}` === 'POST /v1/chat/completions') return passThrough(call)
    if (claudeOnly && !isClaudeCode(request)) {
      const refused =
        'Мост Yelto Router отвечает только Claude Code. Приложению проекта нужен свой ключ (например, из .env).'
      throw new BridgeFailure(403, 'permission_error', refused)
    }
    const route = routes[`${method} ${path}`]
    if (!route) throw new BridgeFailure(404, 'not_found_error', `Мост Yelto Router не знает ${method} ${path}`)
    return route(call)
  }

  async function serve(request: IncomingMessage, response: ServerResponse) {
    const gone = new AbortController()
    response.on('close', () => response.writableFinished || gone.abort())
    try {
      await answer({ request, response, signal: gone.signal })
    } catch (error) {
      if (gone.signal.aborted) return
      sendError(
        response,
        error instanceof BridgeFailure ? error.answer : anthropicError(500, 'api_error', messageOf(error)),
      )
    }
  }

  return {
    /** 0 while it is closed. */
    port: () => (server?.address() as AddressInfo | null | undefined)?.port ?? 0,

    /** Rejects with the system's error when the port cannot be had. */
    async listen(port: number): Promise<void> {
      const starting = createServer(TIMEOUTS, serve)
      starting.listen(port, HOST)
      await once(starting, 'listening')
      starting.on('error', (error) => console.error('[router] мост:', error))
      server = starting
    },

    async close(): Promise<void> {
      const closing = server
      if (!closing) return
      server = undefined
      const closed = once(closing, 'close')
      closing.close()
      closing.closeAllConnections()
      await closed
    },
  }
}

export type RouterBridge = ReturnType<typeof createRouterBridge>
