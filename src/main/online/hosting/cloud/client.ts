import { randomUUID } from 'node:crypto'
import { fetchBySystemProxy, networkReason } from '#main/base/http'
import { objectOrEmpty, parsedOrNothing, textOnly } from '#shared/base'
import { isLoopbackEndpoint } from '#shared/programs/harness'
import { CloudError } from '../errors.ts'
import { type CloudTokenDeps, createCloudToken } from './token.ts'

const ANSWER_MS = 20_000
/** Requests that move money or change a server take longer. */
const IDEMPOTENT_MS = 45_000
const REVOKE_MS = 8_000

export interface CloudRequest {
  method?: 'GET' | 'POST' | 'DELETE'
  body?: object
  /** Repeats of one key are one request to the cloud; true for a key of this call alone. */
  idempotent?: true | string
}

export interface CloudDeps extends CloudTokenDeps {
  /** Empty when the build names none. */
  address: string
  /** For work on the cloud: used as it is, and never renewed. */
  fixedToken: string
}

/** The token travels in the clear only within this computer. */
const isPrivate = (address: string) =>
  URL.canParse(address) && (new URL(address).protocol === 'https:' || isLoopbackEndpoint(address))

export const newKey = () => `desktop-${randomUUID()}`

export function createCloud({ address, fixedToken, ...deps }: CloudDeps) {
  const tokens = createCloudToken(deps)

  async function send(path: string, { method = 'GET', body }: CloudRequest, token: string, key?: string) {
    const options: RequestInit = {
      method,
      headers: {
        authorization: `Bearer ${token}`,
        ...(body && { 'content-type': 'application/json' }),
        ...(key && { 'idempotency-key': key }),
      },
      body: body && JSON.stringify(body),
      // The token must not follow to another address.
      redirect: 'error',
    }
    // Without an answer nobody knows whether the request arrived; with its key it can safely go again.
    let failure: unknown
    for (let tries = key ? 2 : 1; tries > 0; tries--) {
      try {
        const signal = AbortSignal.timeout(key ? IDEMPOTENT_MS : ANSWER_MS)
        const response = await fetchBySystemProxy(address + path, { ...options, signal })
        // Read here: one that breaks off is no answer either.
        return { ok: response.ok, status: response.status, said: await response.text() }
      } catch (error) {
        failure = error
      }
    }
    throw new CloudError('UNAVAILABLE', `Облако YeltoCode не отвечает: ${networkReason(failure)}.`)
  }

  /** Answers what the cloud says; rejects with a `CloudError`. */
  async function cloud(path: string, request: CloudRequest = {}): Promise<unknown> {
    if (!address) throw new CloudError('ABSENT', 'Облако не настроено: в этой сборке нет его адреса')
    if (!isPrivate(address)) throw new CloudError('INSECURE', 'Адрес облака должен начинаться с https://')
    const key = request.idempotent === true ? newKey() : request.idempotent
    for (let attempt = 1; ; attempt++) {
      const token = fixedToken || (await tokens.current())
      const { ok, status, said } = await send(path, request, token, key)
      const answer = parsedOrNothing(said)
      // The page of a hotel's network, for one, is no consent: nobody knows whether anything was done.
      if (ok && said.trim() && answer === undefined) {
        throw new CloudError('UNAVAILABLE', 'Облако вернуло непонятный ответ')
      }
      if (ok) return answer
      if (status === 401 && attempt === 1 && !fixedToken) await tokens.refused(token)
      else {
        const { code, message } = objectOrEmpty(answer)
        throw new CloudError(textOnly(code) ?? `HTTP_${status}`, textOnly(message) ?? 'Облако вернуло ошибку', status)
      }
    }
  }

  return {
    cloud,
    /** The account is signed out: its access ends here and in the cloud. Never fails. */
    async forgetToken(): Promise<void> {
      const stored = await tokens.read()
      await tokens.forget().catch(() => {})
      if (!stored || fixedToken || !isPrivate(address)) return
      const options = { method: 'DELETE', headers: { authorization: `Bearer ${stored.token}` } }
      const signal = AbortSignal.timeout(REVOKE_MS)
      await fetchBySystemProxy(`${address}/v1/desktop/token`, { ...options, redirect: 'error', signal }).catch(() => {})
    },
  }
}

export type Cloud = ReturnType<typeof createCloud>
