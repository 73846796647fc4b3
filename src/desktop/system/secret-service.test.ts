import { afterEach, expect, test, vi } from 'vitest'
import { testBus } from '../protocol/testing.ts'
import { keyFromSecretService } from './secret-service.ts'

afterEach(() => void vi.useRealTimers())

/** One that finds nothing while it is locked, and whose newer items come first by name. */
async function lockableKeyRing() {
  const items = new Map<string, { key: Buffer; created: number }>()
  const ring = {
    items,
    isLocked: false,
    /** Ends when the user has answered what the service asks before a search. */
    beforeSearch: async () => {},
  }
  await testBus(async ({ path, method, values }, signal) => {
    switch (method) {
      case 'OpenSession':
        return ['vo', [['s', ''], '/session']]
      case 'SearchItems':
        await ring.beforeSearch()
        return ['aoao', [ring.isLocked ? [] : [...items.keys()], []]]
      case 'ReadAlias':
        return ['o', ['/passwords']]
      case 'Unlock':
        return ['aoo', [[], ring.isLocked ? '/prompt' : '/']]
      case 'Prompt':
        ring.isLocked = false
        signal(path, 'org.freedesktop.Secret.Prompt.Completed', ['bv', [false, ['s', '']]])
        return ['', []]
      case 'CreateItem': {
        const item = `/passwords/${9 - items.size}`
        items.set(item, { key: (values[1] as Buffer[])[2]!, created: items.size })
        return ['oo', [item, '/']]
      }
      case 'GetSecret':
        return ['(oayays)', [['/session', [], items.get(path)!.key, '']]]
      case 'Get':
        return ['v', [['t', items.get(path)!.created]]]
      default:
        return ['', []]
    }
  })
  return ring
}

const keyAtStart = async (ifNone: string) => String(await keyFromSecretService(Buffer.from(ifNone)))

test('a key ring that is locked at a start keeps its key', async () => {
  const ring = await lockableKeyRing()
  expect(await keyAtStart('first')).toBe('first')
  ring.isLocked = true
  expect(await keyAtStart('second')).toBe('first')
  expect(ring.items.size).toBe(1)
})

test('of several keys the oldest counts', async () => {
  const ring = await lockableKeyRing()
  ring.items.set('/passwords/b', { key: Buffer.from('old'), created: 9 })
  ring.items.set('/passwords/a', { key: Buffer.from('new'), created: 10 })
  expect(await keyAtStart('another')).toBe('old')
})

test('the key comes however long the user takes to type the password for which the search waits', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const ring = await lockableKeyRing()
  ring.items.set('/passwords/a', { key: Buffer.from('old'), created: 1 })
  ring.beforeSearch = async () => void (await vi.advanceTimersByTimeAsync(600_000))
  expect(await keyAtStart('new')).toBe('old')
})
