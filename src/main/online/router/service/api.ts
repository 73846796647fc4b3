import { hostname } from 'node:os'
import { fetchBySystemProxy, networkReason } from '#main/base/http'
import { configuration } from '#main/base/platform'
import { objectOrEmpty, trimmed } from '#shared/base'
import { isRouterErrorCode, RouterClientError, type RouterErrorCode } from './error.ts'

const HTTP_TIMEOUT_MS = 15_000
const NAME_LENGTH = 64

const CODES: Partial<Record<number, RouterErrorCode>> = {
  400: 'invalid',
  401: 'account',
  402: 'account',
  403: 'account',
  422: 'invalid',
  429: 'rate',
}

type Answer = Readonly<Record<string, unknown>>

/** One call of the router's web API on behalf of an account. */
export async function callRouterApi(action: string, token: string, device: string, extra: object): Promise<Answer> {
  const { routerApi, accountApi: names } = configuration
  const body = {
    action,
    [names.token]: token,
    [names.device]: device,
    device: hostname().slice(0, NAME_LENGTH) || 'компьютер',
    ...extra,
  }
  const response = await fetchBySystemProxy(routerApi, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(HTTP_TIMEOUT_MS),
  }).catch((error: Error) => {
    if (error.name === 'TimeoutError') throw new RouterClientError('network', 'Сервер YeltoCode не ответил вовремя')
    throw new RouterClientError('network', `Нет связи с сервером YeltoCode: ${networkReason(error)}`)
  })
  const answer = objectOrEmpty(await response.json().catch(() => ({})))
  if (response.ok && answer.ok === true) return answer
  const code = isRouterErrorCode(answer.error) ? answer.error : (CODES[response.status] ?? 'unavailable')
  throw new RouterClientError(code, trimmed(answer.message), response.status)
}
