// Ostrel, the protected network, needs a system component that this application does not bring: it is always off.
// Its web API also serves others.

import type { Handlers } from '#bridge'
import type { AppPage } from '#desktop'
import { fetchBySystemProxy } from '#main/base/http'
import { idOrNothing, objectOrEmpty } from '#shared/base'
import type { OstrelView } from '#shared/programs/network'

const REQUEST_MS = 15_000
const UNAVAILABLE = 'Ostrel в этой сборке недоступен'
const NO_ANSWER = 'Ostrel временно недоступен'

const view = (): OstrelView => ({ available: false, enabled: false, reason: UNAVAILABLE })

export const ostrelRequests = {
  'ostrel:snapshot': view,
  'ostrel:check': view,
  'ostrel:disable': view,
  'ostrel:orders': () => Promise.reject(new Error(UNAVAILABLE)),
  async 'ostrel:connect'(orderId, mode) {
    const sound = /^[0-9a-f-]{36}$/i.test(orderId) && ['application', 'computer'].includes(mode)
    throw new Error(sound ? UNAVAILABLE : 'Некорректный заказ или режим')
  },
} satisfies Handlers<AppPage>

interface OstrelApiDeps {
  /** Empty when the build names none. */
  address: string
  /** Of the signed-in online account. */
  token(): string | undefined
}

/** Makes `ostrelRequest`: one call of the web API on behalf of the signed-in account. */
export const createOstrelRequest =
  ({ address, token }: OstrelApiDeps) =>
  async (action: string, payload: object = {}, key?: string): Promise<unknown> => {
    if (!address) throw new Error('Служба Ostrel не настроена: в сборке нет её адреса')
    const sent = token()
    if (!sent) throw new Error('Войдите в аккаунт YeltoCode')
    const { ok, data, error } = await fetchBySystemProxy(address, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ token: sent, action, payload, key }),
      signal: AbortSignal.timeout(REQUEST_MS),
    })
      .then((response) => response.json())
      .then(objectOrEmpty, () => objectOrEmpty({ error: NO_ANSWER }))
    if (token() !== sent) throw new Error('Аккаунт изменился')
    if (ok !== true) throw new Error(idOrNothing(error) ?? NO_ANSWER)
    return data
  }
