import { chmodSync, existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createSignIn } from './subsystem.ts'

/** With a program in the place of Claude Code. */
function prepare(script: string, route: Record<string, string> | null = {}, claudeAccountId = '') {
  const home = mkdtempSync(join(tmpdir(), 'sign-in-'))
  writeFileSync(join(home, 'claude'), `#!/bin/sh\n${script}\n`)
  chmodSync(join(home, 'claude'), 0o755)
  vi.stubEnv('YELTO_DATA_DIR', home)
  vi.stubEnv('PATH', `${home}:${process.env.PATH}`)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(home, { recursive: true, force: true })
  })
  const accounts = [
    { id: 'work', provider: 'claude', name: 'Рабочий', builtin: false, proxyId: '', strict: false },
  ] as const
  const network = {
    envForProvider: async () => route,
    getPolicy: () => ({ mode: 'system', defaultProxyId: '', requireVpn: false, claudeAccountId }) as const,
    getAccount: (id: string) => accounts.find((account) => account.id === id),
  }
  return createSignIn({ network }).requests
}

test.each([
  ['[ "$*" = "auth login" ] && [ "$HTTPS_PROXY" = http://proxy ]', { ok: true }],
  ['echo "Login failed" >&2; exit 1', { ok: false, error: 'Вход не завершён: Login failed' }],
  ['echo "connect ECONNREFUSED 1.2.3.4" >&2; exit 1', { ok: false, error: 'Нет связи с сервисом входа.' }],
])('the login %j ends with %j', async (script, result) => {
  const requests = prepare(script, { HTTPS_PROXY: 'http://proxy' })
  expect(await requests['program:signIn']('claude')).toEqual(result)
})

test('the login of the main account is left alone while another one is in use', async () => {
  const requests = prepare('touch "$YELTO_DATA_DIR/signed-in"', {}, 'work')
  expect(await requests['program:signIn']('claude')).toMatchObject({ error: expect.stringContaining('«Рабочий»') })
  expect(existsSync(join(process.env.YELTO_DATA_DIR ?? '', 'signed-in'))).toBe(false)
})

test('who sees no browser open gets the address of the login page, and gives the code that it shows', async () => {
  const requests = prepare(`
echo 'Opening browser. If it did not open, visit:' >&2
printf 'https://login.example/authorize?a=' >&2; sleep 0.1; echo 'b&c=d' >&2
read code; [ "$code" = 42#x ]`)
  const login = requests['program:signIn']('claude')
  expect(await requests['program:signInLink']('claude')).toBe('https://login.example/authorize?a=b&c=d')
  requests['program:signInCode']('claude', ' 42#x ')
  expect(await login).toEqual({ ok: true })
})

test('a login ends when the user stops it or begins another, and none starts against the network guard', async () => {
  const requests = prepare('exec sleep 600')
  const first = requests['program:signIn']('claude')
  const second = requests['program:signIn']('claude')
  expect(await first).toEqual({ ok: false, error: 'Вход отменён' })
  requests['program:stopSignIn']('claude')
  expect(await second).toEqual({ ok: false, error: 'Вход отменён' })
  expect(await prepare('', null)['program:signIn']('claude')).toMatchObject({ ok: false })
})
