import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { CommunityError } from '#shared/online/community'
import { hasCommunity, rt, validNick } from './index.ts'

test.each([
  ['a_1', true],
  ['a'.repeat(24), true],
  ['a'.repeat(25), false],
  ['ab', false],
  ['Anna', false],
  ['an-na', false],
  ['anna\n', false],
  ['admin', false],
  ['yelto', false],
  [12345, false],
])('%j as a nickname: %s', (nick, valid) => expect(validNick(nick)).toBe(valid))

test('a request gives the data of its answer, or fails with what the service said', async () => {
  const refusal = { code: 'rate', message: 'Слишком часто', retryAfterMs: 500 }
  const rtRequest = vi
    .fn()
    .mockResolvedValueOnce({ ok: true, data: [1] })
    .mockResolvedValueOnce({ ok: false, ...refusal })
  fakeBridge({ rtRequest })
  expect(hasCommunity()).toBe(true)
  expect(await rt({ t: 'chats', limit: 1 })).toEqual([1])
  expect(rtRequest).toHaveBeenCalledWith({ t: 'chats', limit: 1 })
  const error = await rt({ t: 'send' }).catch((failure) => failure)
  expect(error).toBeInstanceOf(CommunityError)
  expect(error).toMatchObject(refusal)

  fakeBridge()
  expect(hasCommunity()).toBe(false)
  await expect(rt({ t: 'chats' })).rejects.toMatchObject({ code: 'offline' })
})
