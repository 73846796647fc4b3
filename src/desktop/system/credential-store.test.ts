import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as turn } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { removeFolder } from '../../../tests/remove-folder.ts'
import { keyFromEntry } from './credential-store.ts'

const store = { password: null as string | null, locked: false }
const entry = {
  async getPassword() {
    if (store.locked) throw new Error('locked')
    return store.password
  },
  async setPassword(password: string) {
    await turn()
    store.password = password
  },
}

const key = (fill: string) => Buffer.alloc(32, fill)
let home: string
const fetchKey = (newKey: Buffer) => keyFromEntry(entry, join(home, 'key'), newKey)

beforeEach(() => {
  Object.assign(store, { password: null, locked: false })
  home = mkdtempSync(join(tmpdir(), 'credentials-'))
})
afterEach(() => removeFolder(home))

test('profiles that start together, and later ones, all get the same key', async () => {
  const [first, second] = await Promise.all([fetchKey(key('a')), fetchKey(key('b'))])
  expect(second).toEqual(first)
  expect(await fetchKey(key('c'))).toEqual(first)
})

test('a locked store keeps its key', async () => {
  await fetchKey(key('a'))
  store.locked = true
  await expect(fetchKey(key('b'))).rejects.toThrow('locked')
  store.locked = false
  expect(await fetchKey(key('c'))).toEqual(key('a'))
})
