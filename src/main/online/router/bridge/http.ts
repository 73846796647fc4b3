import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { isRecord } from '#shared/base'
import { bytesUpTo } from '#shared/platform'
import { anthropicError, type ErrorAnswer } from '../translation/errors.ts'
import { parseBody } from './parse-body.ts'

/** What the vendor takes is half of it. */
const MAX_BODY = 64 * 1024 * 1024
/** A client that is still sending has to read its answer before the connection ends. */
const LAST_WORD_MS = 1000

/** A failure that already has the answer for the client. */
export class BridgeFailure extends Error {
  readonly answer: ErrorAnswer

  constructor(...error: Parameters<typeof anthropicError>) {
    const answer = anthropicError(...error)
    super(answer.body.error.message)
    this.answer = answer
  }
}

export function sendJson(response: ServerResponse, status: number, value: object, headers = {}): void {
  // A stream that broke has its answer already.
  if (response.headersSent) {
    response.end()
    return
  }
  const body = JSON.stringify(value)
  const own = { 'content-type': 'application/json; charset=utf-8', 'content-length': Buffer.byteLength(body) }
  response.writeHead(status, { ...own, ...headers }).end(body)
}

export const sendError = (response: ServerResponse, { status, body, headers }: ErrorAnswer): void =>
  sendJson(response, status, body, headers)

/** Waits while the client's side is full; a client that has gone takes everything. */
export async function write(response: ServerResponse, piece: string | Uint8Array): Promise<void> {
  if (response.destroyed || response.write(piece)) return
  const ended = new AbortController()
  const { signal } = ended
  await Promise.race([once(response, 'drain', { signal }), once(response, 'close', { signal })]).finally(() =>
    ended.abort(),
  )
}

interface JsonBody {
  bytes: Buffer<ArrayBuffer>
  value: Record<string, unknown>
}

export async function readBody(request: IncomingMessage): Promise<JsonBody> {
  const bytes = await bytesUpTo(request.iterator({ destroyOnReturn: false }), MAX_BODY)
  if (!bytes) {
    setTimeout(() => request.destroy(), LAST_WORD_MS)
    throw new BridgeFailure(413, 'request_too_large', 'Запрос больше 64 МБ')
  }
  try {
    const value = parseBody(bytes)
    if (isRecord(value)) return { bytes, value }
  } catch {
    // answered like any other body that is no object
  }
  throw new BridgeFailure(400, 'invalid_request_error', 'Тело запроса — не JSON-объект')
}
