import { createHash } from 'node:crypto'
import { createServer } from 'node:https'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { closeServer, hasOpenSsl, listenOn, makeCertificate } from '#main/base/http/testing'
import type { ExtensionManifest } from '#shared/library/items'
import { authorizeExtension } from './sign-in.ts'

/** A service that hands out what `answer` says for a code. */
async function startService(answer: object) {
  const forms: URLSearchParams[] = []
  const server = createServer(makeCertificate(), async (request, response) => {
    forms.push(new URLSearchParams(await text(request)))
    response.end(JSON.stringify(answer))
  })
  const origin = `https://localhost:${await listenOn(server)}`
  // The server's certificate is signed by no authority.
  vi.stubEnv('NODE_TLS_REJECT_UNAUTHORIZED', '0')
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await closeServer(server)
  })
  const manifest = { network: [{ origin, methods: ['GET', 'POST'], local: true }] } as ExtensionManifest
  const input = { id: 'main', clientId: 'c', scopes: ['a', 'b'], authorizationUrl: `${origin}/?x=1`, tokenUrl: origin }
  return { origin, forms, manifest, input }
}

test.runIf(hasOpenSsl())('only the answer to this very sign-in ends it, and its code becomes a key', async () => {
  const { origin, forms, manifest, input } = await startService({ access_token: 'тайна', token_type: 'BEARER' })
  const replies: string[] = []
  let verifierHash = ''
  async function browse(address: string) {
    const { searchParams } = new URL(address)
    expect(Object.fromEntries(searchParams)).toMatchObject({ x: '1', scope: 'a b', code_challenge_method: 'S256' })
    verifierHash = searchParams.get('code_challenge') ?? ''
    for (const state of ['wrong', searchParams.get('state')]) {
      replies.push(await (await fetch(`${searchParams.get('redirect_uri')}?code=42&state=${state}`)).text())
    }
  }
  const signedIn = await authorizeExtension(manifest, input, new AbortController().signal, (url) => void browse(url))
  expect(signedIn).toEqual({ origin, secret: 'тайна' })
  await vi.waitFor(() => expect(replies).toEqual(['Invalid callback', 'Вход завершён. Вернитесь в YeltoCode.']))
  const verifier = forms[0]?.get('code_verifier') ?? ''
  expect(forms[0]?.get('code')).toBe('42')
  expect(createHash('sha256').update(verifier).digest('base64url')).toBe(verifierHash)
})

test.runIf(hasOpenSsl())('a service that refuses, and a user who gives up, end it', async () => {
  const { manifest, input } = await startService({ access_token: 'a', token_type: 'mac' })
  const answer = (query: string) => (address: string) => {
    const { searchParams } = new URL(address)
    void fetch(`${searchParams.get('redirect_uri')}?state=${searchParams.get('state')}${query}`)
  }
  const { signal } = new AbortController()
  await expect(authorizeExtension(manifest, input, signal, answer(''))).rejects.toThrow('не подтвердил вход')
  await expect(authorizeExtension(manifest, input, signal, answer('&code=1'))).rejects.toThrow('Bearer token')
  const cancel = new AbortController()
  await expect(authorizeExtension(manifest, input, cancel.signal, () => cancel.abort())).rejects.toThrow('Вход отменён')
})

test.each([
  [{ id: 'a b' }, 'Неверные параметры OAuth'],
  [{ scopes: ['a b'] }, 'Неверные параметры OAuth'],
  [{ tokenUrl: 'https://other.test/' }, 'не разрешён манифестом'],
  [{ tokenUrl: 'http://127.0.0.1/' }, 'OAuth требует HTTPS'],
])('%j opens no browser', async (change, message) => {
  const rule = { methods: ['GET', 'POST'] }
  const network = [
    { ...rule, origin: 'https://a.test' },
    { ...rule, origin: 'http://127.0.0.1', local: true },
  ]
  const input = { id: 'a', clientId: '', authorizationUrl: 'https://a.test/', tokenUrl: 'https://a.test/', ...change }
  const open = vi.fn()
  const signIn = authorizeExtension({ network } as ExtensionManifest, input, new AbortController().signal, open)
  await expect(signIn).rejects.toThrow(message)
  expect(open).not.toHaveBeenCalled()
})
