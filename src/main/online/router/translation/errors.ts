// What went wrong at the service, in the error form of the Messages API.

import { configuration } from '#main/base/platform'
import { idOrNothing, isRecord, parsedOrNothing, textOrEmpty } from '#shared/base'

export interface ErrorAnswer {
  status: number
  body: { type: 'error'; error: { type: string; message: string } }
  headers: Record<string, string>
}

export const anthropicError = (
  status: number,
  type: string,
  message: string,
  headers: Record<string, string> = {},
): ErrorAnswer => ({ status, body: { type: 'error', error: { type, message } }, headers })

const TEXT_LENGTH = 2000
/** The balance pays for the start of an answer only. */
const CAN_ONLY_AFFORD = /can only afford/i
const CONTEXT = /context[_ ]length|context window|maximum context|too many tokens|prompt is too long|input is too long/i

export const TOPUP_PATH = '/router/keys'
const topupPlace = configuration.site
  ? configuration.site.replace(/^https?:\/\//, '') + TOPUP_PATH
  : 'Настройки → Yelto Router'

// A failed turn is told from others by the first words of these two.
const NO_BALANCE_MESSAGE = `Баланс Yelto Router закончился — пополните ${configuration.site ? 'на' : 'в'} ${topupPlace}`
export const RATE_PREFIX = 'Yelto Router ограничил частоту запросов, подождите минуту: '

interface UpstreamError {
  code: string
  message: string
}

const fieldsOf = (error: Record<string, unknown>): UpstreamError => ({
  code: typeof error.code === 'number' ? String(error.code) : textOrEmpty(error.code),
  message: textOrEmpty(error.message),
})

function parseUpstreamError(body: string): UpstreamError {
  const answer = parsedOrNothing(body)
  if (isRecord(answer)) {
    if (isRecord(answer.error)) return fieldsOf(answer.error)
    const message = idOrNothing(answer.error) ?? idOrNothing(answer.message)
    if (message) return { code: '', message }
  }
  // A page of a proxy, or plain text.
  return { code: '', message: body.trim().slice(0, TEXT_LENGTH) }
}

/** Claude Code knows its vendor's own words, with both numbers, and compacts the conversation then. */
function contextTooLongMessage(text: string): string {
  const limit = /maximum context length is (\d+)|(\d+)\s*maximum/i.exec(text)
  const used = /resulted in (\d+)|requested (\d+) tokens|(\d+) tokens?\s*>\s*\d+/i.exec(text)
  const numberIn = (match: RegExpExecArray | null) => match?.slice(1).find(Boolean)
  if (!limit || !used) return `prompt is too long: ${text || 'context length exceeded'}`
  return `prompt is too long: ${numberIn(used)} tokens > ${numberIn(limit)} maximum (${text})`
}

const KINDS: Partial<Record<number, string>> = {
  403: 'permission_error',
  404: 'not_found_error',
  413: 'request_too_large',
  503: 'overloaded_error',
  529: 'overloaded_error',
}

export function mapUpstreamError(status: number, body: string, retryAfter?: string | null): ErrorAnswer {
  const { code, message } = parseUpstreamError(body)
  const text = message || `HTTP ${status}`
  const later = retryAfter ? { 'retry-after': retryAfter } : undefined
  switch (status) {
    case 400:
    case 422: {
      const tooLong = code === 'context_length_exceeded' || CONTEXT.test(text)
      return anthropicError(400, 'invalid_request_error', tooLong ? contextTooLongMessage(text) : text)
    }
    case 401: {
      const refused = `Yelto Router не принял ключ устройства: ${text}. Откройте Настройки → Yelto Router.`
      return anthropicError(401, 'authentication_error', refused)
    }
    case 402: {
      const reason = CAN_ONLY_AFFORD.test(body) ? '' : ` (${text})`
      return anthropicError(402, 'billing_error', NO_BALANCE_MESSAGE + reason)
    }
    case 403:
    case 404:
    case 413:
      return anthropicError(status, KINDS[status] ?? 'api_error', text)
    case 429:
      return anthropicError(429, 'rate_limit_error', RATE_PREFIX + text, later)
    default:
      return anthropicError(status >= 400 && status <= 599 ? status : 502, KINDS[status] ?? 'api_error', text, later)
  }
}

/** Two reasons to end an answer are failures of the service. */
export function finishError(reason: unknown): ErrorAnswer | undefined {
  if (reason === 'insufficient_credit') return anthropicError(402, 'billing_error', NO_BALANCE_MESSAGE)
  if (reason !== 'interrupted') return undefined
  return anthropicError(502, 'api_error', 'Yelto Router прервал ответ модели — повторите запрос')
}

const NO_CREDIT = /afford|credit|balance/i

/** An error that came inside a stream or a successful answer, where no status tells its kind. */
export function mapStreamError(error: unknown): ErrorAnswer {
  const fields = isRecord(error) ? error : { message: textOrEmpty(error) }
  const { code, message } = fieldsOf(fields)
  const status = Number(fields.status ?? fields.code)
  const known = Number.isInteger(status) && status >= 400 && status <= 599
  const otherwise = NO_CREDIT.test(`${code} ${message}`) ? 402 : 502
  return mapUpstreamError(known ? status : otherwise, JSON.stringify({ error: fields }))
}
