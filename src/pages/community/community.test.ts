import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import type { Achievement } from '#shared/community'
import { CommunityError, fmt, hasCommunity, initToasts, rt, useToastStore, validNick } from './index.ts'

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

test.each([
  [12, '12'],
  [12.34, '12.3'],
  [1500, '1.5k'],
  [9999, '10.0k'],
  [12_345, '12k'],
  [999_999, '1000k'],
  [2_500_000, '2.5M'],
  [10_000_000, '10M'],
  [Number.POSITIVE_INFINITY, '0'],
  ['Codex', 'Codex'],
])('a card shows %s as "%s"', (value, text) => expect(fmt(value)).toBe(text))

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

test('the last six achievements stand as toasts, and no key comes twice', () => {
  const main = fakeBridge()
  const unlock = (ids: string) =>
    main.emit(
      'onStatsUnlocked',
      [...ids].map((id) => ({ id }) as Achievement),
    )
  const shown = () => useToastStore.getState().toasts.map(({ key, ach }) => `${key} ${ach.id}`)
  const end = initToasts()
  unlock('abcdefgh')
  useToastStore.getState().dismiss('toast-8')
  useToastStore.getState().push(undefined)
  unlock('i')
  end()
  unlock('j')
  expect(shown()).toEqual(['toast-3 c', 'toast-4 d', 'toast-5 e', 'toast-6 f', 'toast-7 g', 'toast-9 i'])
})
