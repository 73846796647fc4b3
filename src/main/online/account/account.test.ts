import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createMemoryKeychain, type Keychain } from '#desktop'
import { globalPath } from '#main/base/platform'
import type { ProfileData } from '#main/window/profile-data'
import { createEvents } from '#shared/base'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createOnlineAccount } from './account.ts'
import { createSessionStore } from './session-store.ts'
import { createAccount } from './subsystem.ts'
import { startAccountService } from './testing.ts'

const ANNA = { userId: 'user@example.com', displayName: 'Анна', email: 'user@example.com' }
const names = { token: 'token', device: 'device_id', unknownToken: 'unknown_token' }
const communityTest = { passes: '', user: '1', socket: '' }

let folder: string
let service: Awaited<ReturnType<typeof startAccountService>>

/** The account as the process of one profile knows it. */
function profile(keychain: Keychain = createMemoryKeychain(), more: object = {}) {
  const store = createSessionStore({ path: join(folder, 'session.json'), keychain, retryMs: 5 })
  return createOnlineAccount({
    store,
    deviceId: async () => 'd0',
    apiBase: service.url,
    names,
    communityTest,
    ...more,
  })
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'account-'))
  service = await startAccountService()
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(async () => {
  vi.restoreAllMocks()
  await service.close()
  removeFolder(folder)
})

test('a profile hears at once that another one has signed in or out', async () => {
  const [first, second] = [profile(), profile()]
  const heard = vi.fn()
  second.on('changed', heard)
  second.followSession()
  await first.loginWithCredentials('user@example.com', 'pw')
  await vi.waitFor(() => expect(heard).toHaveBeenLastCalledWith(ANNA.userId))
  await first.clearSession()
  await vi.waitFor(() => expect(heard).toHaveBeenLastCalledWith(undefined))
})

test('a sign-in holds for every profile and is nowhere in the clear', async () => {
  const [first, second] = [profile(), profile()]
  const heard = vi.fn()
  second.on('changed', heard)
  expect(await second.getAccount()).toEqual({})
  expect(await first.loginWithCredentials(' User@Example.COM ', ' pw ')).toEqual(ANNA)
  expect(service.asked).toEqual([
    { action: 'login', body: { email: 'user@example.com', password: ' pw ', device_id: 'd0' } },
  ])
  expect(await second.getAccount()).toEqual(ANNA)
  expect(heard).toHaveBeenLastCalledWith(ANNA.userId)
  expect(readFileSync(join(folder, 'session.json'), 'utf8')).not.toMatch(/secret-token|example/)

  const left = vi.fn()
  second.on('signedOut', left)
  await second.clearSession()
  expect(left).toHaveBeenCalledWith('secret-token')
  expect(await first.getAccount()).toEqual({})
})

test.each([
  { answer: undefined, error: 'Нет' },
  { answer: { success: false }, error: 'Неверный email или пароль' },
  { answer: { success: true, email: 'other@example.com' }, error: 'Сервер не прислал ключ аккаунта' },
  { answer: '<html>', error: 'Сервер вернул некорректный ответ (HTTP 200)' },
])('a refused sign-in says "$error" and leaves the account as it was', async ({ answer, error }) => {
  const account = profile()
  await account.loginWithCredentials('user@example.com', 'pw')
  if (answer) service.answers.login = answer
  else delete service.answers.login
  await expect(account.loginWithCredentials('other@example.com', 'pw')).rejects.toThrow(error)
  expect(await profile().getAccount()).toEqual(ANNA)
})

test('what is incomplete or has no service is never sent', async () => {
  const account = profile()
  await expect(account.loginWithCredentials(' ', 'pw')).rejects.toThrow('Введите email и пароль')
  await expect(account.registerWithCredentials('a@b.c', 'password', false)).rejects.toThrow('Примите условия')
  await expect(profile(undefined, { apiBase: '' }).loginWithCredentials('a@b.c', 'pw')).rejects.toThrow('не настроен')
  expect(service.asked).toEqual([])
})

test('without a key ring nobody is signed in, and no account is made', async () => {
  const locked: Keychain = { ...createMemoryKeychain(), available: () => false }
  await expect(profile(locked).loginWithCredentials('a@b.c', 'pw')).rejects.toThrow('ключница')
  await expect(profile(locked).registerWithCredentials('a@b.c', 'password', true)).rejects.toThrow('ключница')
  expect(service.asked).toEqual([])
  expect(await profile().getAccount()).toEqual({})
})

test('who found nobody signed in hears of the user once the key ring is open', async () => {
  vi.stubEnv('YELTO_DATA_DIR', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  const keychain = createMemoryKeychain()
  const session = { token: 't', account: ANNA }
  await createSessionStore({ path: globalPath('account-session.json'), keychain }).write(session)
  const events = createEvents<{ keysOpenedLate: [] }>('stored')
  const stored = { keychain, on: events.on as ProfileData['on'] }
  const account = createAccount({ stored, shell: { ui: () => expect.fail('no window') } })
  const heard = vi.fn()
  account.on('changed', heard)
  events.emit('keysOpenedLate')
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith(ANNA.userId))
})

test('a file that cannot be opened any more says what it last said; one never read is tried again later', async () => {
  const keychain = createMemoryKeychain()
  const account = profile(keychain)
  await account.loginWithCredentials('a@b.c', 'pw')
  expect(await account.getAccount()).toEqual(ANNA)
  await profile().loginWithCredentials('a@b.c', 'pw')
  const decrypt = vi.spyOn(keychain, 'decrypt').mockImplementation(() => {
    throw new Error('locked')
  })
  expect(await account.getAccount()).toEqual(ANNA)

  vi.useFakeTimers({ toFake: ['Date'] })
  const late = profile(keychain)
  const [answer] = await Promise.all([late.getAccount(), late.getAccount()])
  expect(answer).toEqual({ unreadable: true })
  decrypt.mockRestore()
  expect(await late.getAccount()).toEqual(ANNA)
  vi.useRealTimers()
})

test('a ticket opens the portal of the account that asked for it', async () => {
  const account = profile()
  await expect(account.createPortalTicket()).rejects.toThrow('Войдите в аккаунт')
  await account.loginWithCredentials('a@b.c', 'pw')
  expect(await account.createPortalTicket()).toBe('a1'.repeat(32))
  service.answers.desktop_portal = { success: true, ticket: 'A1'.repeat(32) }
  await expect(account.createPortalTicket()).rejects.toThrow('Не удалось открыть личный кабинет')
})

test.each([
  { answer: { token: 't', url: 'wss://rt/ws', http: 'https://rt', expires_in: 60 }, pass: { expiresIn: 60 } },
  { answer: { token: 't', url: 'wss://rt/ws', http: 'https://rt' }, pass: { expiresIn: 600 } },
  { answer: { error: 'unknown_token' }, pass: undefined },
  { answer: { url: 'wss://rt/ws' }, error: 'сайт не выдал пропуск' },
  { answer: { token: 't', url: 'ws://rt/ws', http: 'https://rt' }, error: 'небезопасный адрес' },
  { answer: { token: 't', url: 'wss://rt/ws', http: 'http://rt' }, error: 'небезопасный адрес' },
])('the pass for $answer', async ({ answer, pass, error }) => {
  const account = profile()
  expect(await account.communityPass()).toBeUndefined()
  await account.loginWithCredentials('a@b.c', 'pw')
  service.answers.rt_token = answer
  if (error) await expect(account.communityPass()).rejects.toThrow(error)
  else
    expect(await account.communityPass()).toEqual(
      pass && { token: 't', url: 'wss://rt/ws', http: 'https://rt', ...pass },
    )
})
