import { fetchBySystemProxy, networkReason } from '#main/base/http'
import { messageOf, objectOrEmpty } from '#shared/base'

const ANSWER_MS = 12_000

export type WebAnswer = Readonly<Record<string, unknown>>

async function answerTo(url: string, options: RequestInit): Promise<WebAnswer> {
  let response: Response
  let body: string
  try {
    response = await fetchBySystemProxy(url, { ...options, signal: AbortSignal.timeout(ANSWER_MS) })
    body = await response.text()
  } catch (error) {
    if (error instanceof Error && error.name === 'TimeoutError')
      throw new Error('Сервер не отвечает. Проверьте интернет-соединение.')
    // The engine's own "fetch failed" says nothing; what it wraps goes to the log.
    console.error('[account]', messageOf((error as Error).cause ?? error))
    throw new Error(`Сетевая ошибка: ${networkReason(error)}`)
  }
  try {
    return objectOrEmpty(JSON.parse(body))
  } catch {
    throw new Error(`Сервер вернул некорректный ответ (HTTP ${response.status})`)
  }
}

/** The status counts for nothing: the answer says itself whether it succeeded. */
export const fetchJson = (url: string, body: object): Promise<WebAnswer> =>
  answerTo(url, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) })

export const getJson = (url: string): Promise<WebAnswer> => answerTo(url, {})
