import { fetchBySystemProxy } from '#main/base/http'
import { objectOrEmpty } from '#shared/base'
import { bytesUpTo } from '#shared/platform'
import type { IntegrationConnection, IntegrationProvider } from '#shared/project/integrations'
import { describeNetworkError, mayPass } from './network-error.ts'

const ATTEMPT_MS = 20_000
const MAX_BYTES = 4 * 1024 * 1024

export type Transport = typeof fetchBySystemProxy

/** What the provider answered could not be used. */
export class ProviderError extends Error {
  /** `status`: of an answer that was a refusal. */
  constructor(
    message: string,
    readonly status?: number,
  ) {
    super(message)
  }
}

const refusal = (status: number) =>
  new ProviderError(
    status === 401 || status === 403
      ? `Провайдер вернул HTTP ${status}: ключ недействителен или без нужных прав. Подключите сервис заново (Обновить ключ).`
      : `Провайдер вернул HTTP ${status}. Секреты и тело ответа скрыты.`,
    status,
  )

export interface Answer {
  value: unknown
  headers: Headers
}

type Sign = (secret: string, email: string) => Record<string, string>

const bearer: Sign = (secret) => ({ Authorization: `Bearer ${secret}` })

const SIGNS: Record<IntegrationProvider, Sign> = {
  github: (secret, email) => ({
    ...bearer(secret, email),
    Accept: 'application/vnd.github+json',
    'X-GitHub-Api-Version': '2026-03-10',
  }),
  gitlab: (secret) => ({ 'PRIVATE-TOKEN': secret }),
  jira: (secret, email) => ({ Authorization: `Basic ${Buffer.from(`${email}:${secret}`).toString('base64')}` }),
  linear: (secret) => ({ Authorization: secret }),
  sentry: bearer,
}

async function readBody({ body }: Response): Promise<string> {
  if (!body) throw new ProviderError('Пустой ответ провайдера')
  const bytes = await bytesUpTo(body, MAX_BYTES)
  if (!bytes) throw new ProviderError('Ответ превышает 4 МБ')
  return bytes.toString('utf8')
}

const hasErrors = (value: unknown) => {
  const { errors } = objectOrEmpty(value)
  return Array.isArray(errors) ? errors.length > 0 : !!errors
}

/** One call of a provider's web API. The token goes to the connection's own address and never follows a redirect. */
export function createRequest(
  { provider, baseUrl, email = '' }: IntegrationConnection,
  secret: string,
  transport: Transport = fetchBySystemProxy,
) {
  return async function request(path: string, body?: object): Promise<Answer> {
    const url = `${baseUrl.replace(/\/$/, '')}/${path.replace(/^\//, '')}`
    const headers = {
      Accept: 'application/json',
      'User-Agent': 'YeltoCode-Integrations',
      ...(body && { 'Content-Type': 'application/json' }),
      ...SIGNS[provider](secret, email),
    }
    const send = async () => {
      const signal = AbortSignal.timeout(ATTEMPT_MS)
      const how = body ? { method: 'POST', body: JSON.stringify(body) } : { method: 'GET' }
      const response = await transport(url, { ...how, headers, redirect: 'error', signal })
      if (response.ok) return { text: await readBody(response), headers: response.headers }
      await response.body?.cancel().catch(() => {})
      throw refusal(response.status)
    }
    const answer = await send()
      // A second POST could open a second request.
      .catch((error) => (!body && !(error instanceof ProviderError) && mayPass(error) ? send() : Promise.reject(error)))
      .catch((error) => {
        throw error instanceof ProviderError ? error : new Error(describeNetworkError(error, new URL(url).host))
      })

    let value: unknown
    try {
      value = JSON.parse(answer.text)
    } catch {
      throw new ProviderError('Провайдер вернул некорректный JSON')
    }
    if (hasErrors(value)) throw new ProviderError('Провайдер отклонил GraphQL-запрос. Проверьте права ключа.')
    return { value, headers: answer.headers }
  }
}

export type Request = ReturnType<typeof createRequest>
