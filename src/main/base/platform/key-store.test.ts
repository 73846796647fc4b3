import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createKeyStore } from './key-store.ts'
import { filesWithSecret, testKeychain } from './test-keychain.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'keys-'))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
  removeFolder(folder)
})

const open = (keychain = testKeychain()) => createKeyStore({ folder, keychain })
const path = () => join(folder, 'secrets.bin')
const stored = () => JSON.parse(readFileSync(path(), 'utf8'))
const base64 = (text: string) => Buffer.from(text).toString('base64')

const NO_KEYCHAIN = 'Для сохранения ключа нужна защищённая ключница ОС'
const CONFLICT = /^Хранилище повреждено, недоступно или уже содержит другой ключ/

describe('key store', () => {
  it('gives sealed keys back after a restart and shows none on disk', () => {
    writeFileSync(path(), JSON.stringify({ encrypted: false, values: { OLD: base64('old-111') } }), { mode: 0o644 })
    const store = open()
    expect(store.storedSecretEnv()).toEqual({ OLD: 'old-111' })
    expect(store.rememberSecrets('a', { KEY: 'lib-67890', EMPTY: '' })).toBe(true)
    expect(store.storedSecretEnv()).toEqual({ OLD: 'old-111', KEY: 'lib-67890' })
    expect(open().storedSecretEnv()).toEqual({ OLD: 'old-111', KEY: 'lib-67890' })
    expect([...filesWithSecret(folder, 'lib-67890'), ...filesWithSecret(folder, 'old-111')]).toEqual([])
    expect(stored()).toMatchObject({ version: 1, encrypted: true, owners: { a: ['KEY'] } })
    if (process.platform !== 'win32') expect(statSync(path()).mode & 0o777).toBe(0o600)
  })

  it('has its keys as soon as a locked keychain is opened', () => {
    open().rememberSecrets('a', { KEY: 'lib-67890' })
    const keychain = testKeychain(false)
    const store = open(keychain)
    expect(store.storedSecretEnv()).toEqual({})
    keychain.unlocked = true
    expect(store.storedSecretEnv()).toEqual({ KEY: 'lib-67890' })
  })

  it('has its keys as soon as the file can be read', () => {
    open().rememberSecrets('a', { KEY: 'lib-67890' })
    renameSync(path(), `${path()}.held`)
    mkdirSync(path())
    const store = open()
    store.initSecrets()
    expect(store.storedSecretEnv()).toEqual({})
    rmSync(path(), { recursive: true })
    renameSync(`${path()}.held`, path())
    expect(store.storedSecretEnv()).toEqual({ KEY: 'lib-67890' })
  })

  it('refuses to store without a protected keychain', () => {
    const store = open(testKeychain(false))
    store.initSecrets()
    store.initSecrets()
    expect(console.warn).toHaveBeenCalledOnce()
    for (const remember of [store.rememberSecrets, store.rememberSecureSecrets]) {
      expect(() => remember('a', { KEY: 'x' })).toThrow(NO_KEYCHAIN)
      expect(() => remember('a', { KEY: '' })).not.toThrow()
    }
    expect(() => store.checkSecureSecrets({ KEY: 'x' })).toThrow(NO_KEYCHAIN)
    expect(existsSync(path())).toBe(false)
  })

  it('keeps a shared key until its last owner goes', () => {
    const store = open()
    store.rememberSecrets('a', { KEY: 'one' })
    store.rememberSecrets('b', { KEY: 'two' })
    store.forgetSecrets('constructor')
    store.forgetSecrets('a')
    expect(store.storedSecretEnv()).toEqual({ KEY: 'two' })
    store.forgetSecrets('b')
    expect(store.storedSecretEnv()).toEqual({})
    expect(existsSync(path())).toBe(false)
  })

  it('tells apart what replaces or removes a key and what only adds one', () => {
    const store = open()
    const news: string[] = []
    for (const event of ['changed', 'added'] as const) store.on(event, () => news.push(event))
    const newsOf = (change: () => unknown) => {
      change()
      return news.splice(0)
    }
    expect(newsOf(() => store.rememberSecrets('a', { KEY: 'one' }))).toEqual(['added'])
    expect(newsOf(() => store.rememberSecureSecrets('b', { MORE: 'x' }))).toEqual(['added'])
    expect(newsOf(() => store.rememberSecrets('a', { KEY: 'one', THIRD: 'y' }))).toEqual(['added'])
    expect(newsOf(() => store.rememberSecrets('a', { KEY: 'two' }))).toEqual(['changed'])
    expect(newsOf(() => store.forgetSecrets('b'))).toEqual(['changed'])
  })

  it('lets the discovery add owners but replace nothing', () => {
    const store = open()
    store.rememberSecureSecrets('a', { KEY: 'one' })
    expect(() => store.rememberSecureSecrets('b', { KEY: 'two' })).toThrow(CONFLICT)
    store.rememberSecureSecrets('b', { KEY: 'one' })
    store.rememberSecureSecrets('b', { MORE: 'three' })
    expect(stored().owners).toEqual({ a: ['KEY'], b: ['KEY', 'MORE'] })
    expect(open().storedSecretEnv()).toEqual({ KEY: 'one', MORE: 'three' })
  })

  it.each(['{"version": 1, "encrypted": true, "val', '[]', ''])(
    'only the user replaces the damaged file %j',
    (damaged) => {
      writeFileSync(path(), damaged)
      const store = open()
      expect(store.storedSecretEnv()).toEqual({})
      expect(() => store.rememberSecureSecrets('a', { KEY: 'x' })).toThrow(CONFLICT)
      store.forgetSecrets('a')
      expect(readFileSync(path(), 'utf8')).toBe(damaged)
      expect(store.rememberSecrets('a', { KEY: 'x' })).toBe(true)
      expect(open().storedSecretEnv()).toEqual({ KEY: 'x' })
      const kept = readdirSync(folder).filter((name) => name.startsWith('secrets.bin.broken-'))
      expect(kept.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([damaged])
    },
  )

  it('skips keys that another keychain sealed', () => {
    const file = { version: 1, encrypted: true, values: { FOREIGN: base64('???') }, owners: {} }
    writeFileSync(path(), JSON.stringify(file))
    const store = open()
    expect(store.storedSecretEnv()).toEqual({})
    expect(() => store.checkSecureSecrets({ KEY: 'x' })).toThrow(CONFLICT)
    store.rememberSecrets('a', { KEY: 'x' })
    expect(stored().values.FOREIGN).toBe(base64('???'))
  })
})
