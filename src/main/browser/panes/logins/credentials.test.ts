import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createMemoryKeychain } from '#desktop'
import { loadCredentials } from './credentials.ts'
import { matchScore } from './sites.ts'

const SITE = 'https://shop.example'
const LOGIN = { profileId: 'main', origin: `${SITE}/login?next=1`, username: 'Anna', password: 'Secr3t-é' }
const BASE64 = Buffer.from(LOGIN.password).toString('base64')
const fail = () => {
  throw new Error('locked')
}
const LOCKED = { available: () => false, encrypt: fail, decrypt: fail }

let folder: string
let path: string
const load = (keychain = createMemoryKeychain()) => loadCredentials(path, keychain)
const plain = (id: string, secret = '') => ({ id, profileId: 'main', origin: SITE, username: id, secret })

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'logins-'))
  path = join(folder, 'browser-credentials.json')
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})
afterEach(() => rm(folder, { recursive: true, force: true }))

test.each([
  ['https://a.example', 'https://a.example', 3],
  ['https://a.example', 'http://www.a.example:8080', 2],
  ['https://id.a.example', 'https://shop.a.example', 1],
  ['https://id.a.co.uk', 'https://a.co.uk', 1],
  ['https://a.co.uk', 'https://b.co.uk', 0],
  ['', '', 0],
])('%s on %s scores %i', (record, page, score) => expect(matchScore(record, page)).toBe(score))

test('a password comes back after a restart, only in its profile and on its origin', async () => {
  await (await load()).upsertCredential(LOGIN)
  const store = await load()
  expect(store.credentialForFill('main', `${SITE}/x`, ' anna ')).toMatchObject({ password: LOGIN.password })
  expect(store.credentialForFill('work', SITE)).toBeNull()
  for (const near of ['http://shop.example', `${SITE}:8443`, 'https://evil.shop.example']) {
    expect(store.matchCredentials('main', near)).toHaveLength(1)
    expect(store.credentialForFill('main', near)).toBeNull()
  }
  expect(store.listCredentials()[0]).not.toHaveProperty('secret')
})

test('a login with a name wins over a password alone, unless that one is asked for', async () => {
  const store = await load()
  store.markCredentialUsed((await store.upsertCredential({ ...LOGIN, username: '' }))!.id)
  await store.upsertCredential(LOGIN)
  expect(store.credentialForFill('main', SITE)?.username).toBe('Anna')
  expect(store.credentialForFill('main', SITE, '', { strict: true })?.username).toBe('')
})

test('edits keep what they do not name, and never leave two of one login', async () => {
  const store = await load()
  const { id } = (await store.upsertCredential({ ...LOGIN, note: 'стенд' }))!
  expect(await store.upsertCredential({ ...LOGIN, username: 'ANNA', password: undefined })).toMatchObject({
    id,
    note: 'стенд',
  })
  await store.upsertCredential({ ...LOGIN, username: 'boris', password: '' })
  await store.upsertCredential({ id, profileId: 'work', origin: SITE, username: 'Boris', note: '' })
  expect(store.listCredentials()).toEqual([expect.objectContaining({ id, profileId: 'main', username: 'Boris' })])
  expect(store.listCredentials()[0]).not.toHaveProperty('note')
  expect(store.revealCredential(id)).toBe(LOGIN.password)
})

test('a full store refuses new logins and still takes edits', async () => {
  await writeFile(path, JSON.stringify({ items: Array.from({ length: 500 }, (_, i) => plain(`u${i}`)) }))
  const store = await load()
  expect(await store.upsertCredential(LOGIN)).toBeNull()
  expect(await store.upsertCredential({ ...LOGIN, username: 'u7' })).toMatchObject({ id: 'u7' })
})

test('without a keychain no password is written, and none that is sealed is lost', async () => {
  const { id } = (await (await load()).upsertCredential(LOGIN))!
  const store = await load(LOCKED)
  expect(await store.upsertCredential({ ...LOGIN, username: 'boris' })).toBeNull()
  expect(await store.upsertCredential({ ...LOGIN, username: 'boris', password: '' })).toMatchObject({ empty: true })
  expect([store.revealCredential(id), store.credentialForFill('main', SITE, 'anna')]).toEqual([null, null])
  expect((await load()).revealCredential(id)).toBe(LOGIN.password)
})

test('an unsealed file is sealed by the first save, and no copy of it stays', async () => {
  await writeFile(path, JSON.stringify({ encrypted: false, items: [plain('old', BASE64), { id: 'torn' }] }))
  expect((await load(LOCKED)).revealCredential('old')).toBe(LOGIN.password)
  await (await load()).upsertCredential(LOGIN)
  expect(await readdir(folder)).toEqual(['browser-credentials.json'])
  expect(await readFile(path, 'utf8')).not.toContain(BASE64)
  expect((await load()).revealCredential('old')).toBe(LOGIN.password)
})

test('a copy of a damaged file is kept, and an unreadable one is not written over', async () => {
  await writeFile(path, '{"items": [')
  await (await load()).upsertCredential(LOGIN)
  const [, kept = ''] = await readdir(folder)
  expect(await readFile(join(folder, kept), 'utf8')).toBe('{"items": [')

  await rm(path)
  await mkdir(path)
  const store = await load()
  await expect(store.upsertCredential(LOGIN)).rejects.toThrow('не прочитан')
  expect(store.listCredentials()).toEqual([])
})

test('forgetting a profile spares one whose id begins alike', async () => {
  const store = await load()
  for (const profileId of ['main', 'main2', 'main2']) {
    await store.upsertCredential({ ...LOGIN, profileId })
    await store.neverSaveFor(profileId, LOGIN.origin)
  }
  await store.forgetProfileCredentials('main')
  expect(store.listCredentials()).toMatchObject([{ profileId: 'main2' }])
  expect(store.neverSavedList()).toEqual([{ profileId: 'main2', origin: SITE }])
  await store.allowSaveFor('main2', SITE)
  expect((await load()).neverSavedList()).toEqual([])
})
