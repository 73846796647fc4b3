import { createHash, randomBytes } from 'node:crypto'
import { createServer } from 'node:http'
import { openOnLoopback, sameToken } from '#main/base/platform'
import { hostAllowed } from '#main/base/rpc'
import { isRecord, textOnly } from '#shared/base'
import type { ExtensionManifest } from '#shared/library/items'
import { networkRule } from '../packages/index.ts'
import { extensionRequest } from './request.ts'

const CONNECTION_ID = /^[\w-]{1,80}$/
const SCOPE = /^[\w:./-]{1,100}$/
const CLIENT_LENGTH = 200
const CODE_LENGTH = 4000
const TOKEN_LENGTH = 20_000

const randomText = (bytes: number) => randomBytes(bytes).toString('base64url')

interface SignIn {
  clientId: string
  scopes: string[]
  authorizationUrl: URL
  tokenUrl: URL
}

function checkedSignIn(manifest: ExtensionManifest, given: unknown): SignIn {
  const { id, clientId, scopes = [], authorizationUrl, tokenUrl } = isRecord(given) ? given : {}
  const areScopes = (value: unknown): value is string[] =>
    Array.isArray(value) && value.every((scope) => typeof scope === 'string' && SCOPE.test(scope))
  const isClient = typeof clientId === 'string' && clientId.length <= CLIENT_LENGTH
  if (typeof id !== 'string' || !CONNECTION_ID.test(id) || !isClient || !areScopes(scopes)) {
    throw new Error('Неверные параметры OAuth')
  }
  const addresses = [new URL(String(authorizationUrl)), new URL(String(tokenUrl))] as const
  networkRule(manifest, addresses[0], 'GET')
  networkRule(manifest, addresses[1], 'POST')
  if (addresses.some(({ protocol }) => protocol !== 'https:')) throw new Error('OAuth требует HTTPS')
  return { clientId, scopes, authorizationUrl: addresses[0], tokenUrl: addresses[1] }
}

/** Waits on this machine for the browser to come back from the service with a code. */
async function openCallback(state: string, signal: AbortSignal) {
  let settle!: { resolve(code: string): void; reject(error: Error): void }
  const code = new Promise<string>((resolve, reject) => {
    settle = { resolve, reject }
  })
  code.catch(() => {}) // it may come before anybody waits
  const server = createServer((request, response) => {
    const base = 'http://127.0.0.1'
    const url = new URL(URL.canParse(request.url ?? '', base) ? (request.url ?? '') : '/', base)
    const isOurs =
      hostAllowed(request.headers.host) &&
      request.method === 'GET' &&
      url.pathname === '/callback' &&
      sameToken(state, url.searchParams.get('state') ?? '')
    if (!isOurs) return void response.writeHead(400).end('Invalid callback')
    const given = url.searchParams.get('code')
    response
      .writeHead(200, { 'Content-Type': 'text/plain; charset=utf-8', 'Cache-Control': 'no-store' })
      // The listener closes right after: the browser must have its page by then.
      .end('Вход завершён. Вернитесь в YeltoCode.', () =>
        given && given.length <= CODE_LENGTH
          ? settle.resolve(given)
          : settle.reject(new Error('Сервис не подтвердил вход')),
      )
  })
  const { port, stop } = await openOnLoopback(server, 0)
  const cancel = () => settle.reject(new Error('Вход отменён'))
  if (signal.aborted) cancel()
  signal.addEventListener('abort', cancel)
  return {
    address: `http://127.0.0.1:${port}/callback`,
    code,
    close() {
      signal.removeEventListener('abort', cancel)
      stop()
    },
  }
}

function tokenOf(body: string): string {
  const answer: unknown = JSON.parse(body)
  const { access_token: token, token_type: type } = isRecord(answer) ? answer : {}
  const isToken = typeof token === 'string' && token && token.length <= TOKEN_LENGTH && !/[\r\n]/.test(token)
  if (!isToken || textOnly(type)?.toLowerCase() !== 'bearer') throw new Error('Сервис не вернул Bearer token')
  return token
}

/** Signs the user in to a service of the extension, in the system's browser. Answers the key and where it belongs. */
export async function authorizeExtension(
  manifest: ExtensionManifest,
  given: unknown,
  signal: AbortSignal,
  openAddress: (url: string) => void,
): Promise<{ origin: string; secret: string }> {
  const { clientId, scopes, authorizationUrl, tokenUrl } = checkedSignIn(manifest, given)
  const state = randomText(32)
  const verifier = randomText(48)
  const callback = await openCallback(state, signal)
  try {
    const page = new URL(authorizationUrl)
    const query = {
      response_type: 'code',
      client_id: clientId,
      redirect_uri: callback.address,
      state,
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
      ...(scopes.length > 0 && { scope: scopes.join(' ') }),
    }
    for (const [name, value] of Object.entries(query)) page.searchParams.set(name, value)
    if (!signal.aborted) openAddress(page.href)

    const form = new URLSearchParams({
      grant_type: 'authorization_code',
      client_id: clientId,
      code: await callback.code,
      redirect_uri: callback.address,
      code_verifier: verifier,
    })
    const request = {
      url: tokenUrl.href,
      method: 'POST',
      headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
      body: form.toString(),
    }
    const { status, body } = await extensionRequest(manifest, request, signal)
    if (status < 200 || status > 299) throw new Error('Сервис отклонил обмен кода входа')
    return { origin: tokenUrl.origin, secret: tokenOf(body) }
  } finally {
    callback.close()
  }
}
