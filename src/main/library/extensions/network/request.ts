import { checkedAddress, requestPinned } from '#main/base/http'
import { isRecord, textOnly } from '#shared/base'
import type { ExtensionManifest } from '#shared/library/items'
import { networkRule } from '../packages/index.ts'

/** Characters of a body that is sent, bytes of one that comes. */
const BODY = 2 * 1024 * 1024
/** A streamed body is never held whole, so it may be longer. */
const STREAMED_BODY = 16 * BODY
/** The first request and four redirects. */
const HOPS = 5

const HEADER_NAME = /^[a-z\d-]{1,60}$/i
/** Headers that are ours or the connection's. */
const RESERVED_NAME = /^(?:host|cookie|authorization|proxy-|connection|content-length|transfer-encoding|upgrade|sec-)/i
/** What a service tells a browser, and no program that was only lent its key. */
const WITHHELD = ['set-cookie', 'authorization', 'proxy-authenticate']

const CANCELLED = 'Запрос отменён или превышено время ожидания'

/** The key of a service, as it is sent there and nowhere else. */
export interface ServiceKey {
  origin: string
  header: string
  prefix: string
  secret: string
}

export interface ServiceAnswer {
  status: number
  headers: Record<string, string>
  /** Empty when it was streamed. */
  body: string
}

function checkedHeaders(given: unknown): Record<string, string> {
  const headers = Object.entries(isRecord(given) ? given : {})
  const isAllowed = ([name, value]: (typeof headers)[0]) =>
    HEADER_NAME.test(name) && !RESERVED_NAME.test(name) && typeof value === 'string' && !/[\r\n]/.test(value)
  if (!headers.every(isAllowed)) throw new Error('Недопустимый заголовок')
  return Object.fromEntries(headers) as Record<string, string>
}

/** What the extension may see of an answer's headers. */
function shownHeaders(headers: NodeJS.Dict<string | string[]>): Record<string, string> {
  const shown = Object.entries(headers).map(([name, value = '']) => [name, [value].flat().join(', ')] as const)
  return Object.fromEntries(shown.filter(([name, value]) => value && !WITHHELD.includes(name)))
}

async function readBody(body: AsyncIterable<Uint8Array>, onText: (text: string) => void, most: number) {
  const decoder = new TextDecoder()
  let size = 0
  for await (const piece of body) {
    size += piece.length
    // Leaving the loop ends the connection.
    if (size > most) throw new Error('Ответ слишком большой')
    onText(decoder.decode(piece, { stream: true }))
  }
  onText(decoder.decode())
}

/**
 * A request on behalf of an extension, to an address that its manifest declares. Every redirect is judged as the first
 * address was, and the connection goes to exactly the address that was judged. `onChunk` gets the body of a successful
 * answer piece by piece.
 */
export async function extensionRequest(
  manifest: ExtensionManifest,
  request: unknown,
  signal: AbortSignal,
  key?: ServiceKey,
  onChunk?: (text: string) => void,
): Promise<ServiceAnswer> {
  const { url: address, method: named, headers, body } = isRecord(request) ? request : {}
  const text = body === undefined || body === null ? undefined : textOnly(body)
  if (typeof address !== 'string' || (body && text === undefined) || (text && text.length > BODY)) {
    throw new Error('Неверный HTTP-запрос')
  }
  const method = (textOnly(named) || 'GET').toUpperCase()

  async function hop(url: URL): Promise<ServiceAnswer | URL> {
    if (signal.aborted) throw new Error('Запрос отменён')
    const rule = networkRule(manifest, url, method)
    const to = await checkedAddress(url, rule.local === true)
    if (!to) throw new Error('Доступ к локальной или специальной сети запрещён')
    const sent = checkedHeaders(headers)
    if (key && key.origin !== url.origin) throw new Error('Нельзя передать ключ другому сервису')
    if (key) sent[key.header] = key.prefix + key.secret

    const answer = await requestPinned(to, url, { method, headers: sent, body: text, signal }).catch((cause) => {
      const lost = 'Сетевая ошибка; результат изменяющей операции может быть неизвестен'
      throw new Error(signal.aborted ? CANCELLED : lost, { cause })
    })
    const status = answer.statusCode
    const streams = onChunk && status < 300
    let whole = ''
    const keep = (piece: string) => {
      whole += piece
    }
    try {
      await readBody(answer.body, (piece) => piece && (streams ? onChunk : keep)(piece), onChunk ? STREAMED_BODY : BODY)
    } catch (error) {
      throw signal.aborted ? new Error(CANCELLED, { cause: error }) : error
    }
    const { location } = answer.headers
    if (status < 300 || status > 399 || !location) return { status, headers: shownHeaders(answer.headers), body: whole }
    if (!['GET', 'HEAD'].includes(method)) throw new Error('Переадресация изменяющего запроса запрещена')
    return new URL([location].flat()[0]!, url)
  }

  let url = new URL(address)
  for (let hops = 0; hops < HOPS; hops++) {
    const answer = await hop(url)
    if (!(answer instanceof URL)) return answer
    url = answer
  }
  throw new Error('Слишком много переадресаций')
}
