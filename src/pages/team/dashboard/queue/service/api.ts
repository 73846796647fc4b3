import { objectOrEmpty, parsedOrNothing, QUEUE_SERVICE } from '#shared/base'

const ANSWER_MS = 70_000

export type Query = Readonly<Record<string, string>>

/** The text of an answer; anything but a success is a failure that says why. */
export async function ask(token: string, path: string, query: Query = {}, waitMs = ANSWER_MS): Promise<string> {
  const parameters = new URLSearchParams(query).toString().replaceAll('+', '%20')
  const response = await fetch(`${QUEUE_SERVICE.path}${path}${parameters && `?${parameters}`}`, {
    headers: { 'X-Tellum-Token': token },
    cache: 'no-store',
    signal: AbortSignal.timeout(waitMs),
  }).catch((error) => {
    throw new Error(error.name === 'TimeoutError' ? 'Пульт не ответил вовремя' : 'Пульт не отвечает')
  })
  const answer = await response.text()
  if (!response.ok) throw new Error(String(objectOf(answer).error || `Пульт ответил ${response.status}`))
  return answer
}

const objectOf = (answer: string): Record<string, unknown> => objectOrEmpty(parsedOrNothing(answer))

export const api = async (...request: Parameters<typeof ask>): Promise<Record<string, unknown>> =>
  objectOf(await ask(...request))

/** The source of a picture, film or sound. Its id is a path of the service's own, and may hold slashes and colons. */
export function mediaAddress(token: string, id: string): string {
  const path = encodeURI(id).replace(/[?#]/g, encodeURIComponent)
  return `${QUEUE_SERVICE.path}/media/${path}?t=${encodeURIComponent(token)}`
}
