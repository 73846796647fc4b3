// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { tunnelLabel, useNetStore } from './store.ts'

test('a failed network snapshot is asked for again', async () => {
  const bridge = { netSnapshot: vi.fn() }
  fakeBridge(bridge)
  bridge.netSnapshot.mockRejectedValueOnce(new Error('later'))
  await useNetStore.getState().load()
  expect(useNetStore.getState().loaded).toBe(false)
  bridge.netSnapshot.mockResolvedValue({ accounts: [], policy: { mode: 'system' }, tunnels: [] })
  await Promise.all([useNetStore.getState().load(), useNetStore.getState().load()])
  await useNetStore.getState().load()
  expect([useNetStore.getState().loaded, bridge.netSnapshot.mock.calls.length]).toEqual([true, 2])
})

test('a tunnel in words', () => {
  const tunnel = {
    proxyId: 'x',
    state: 'up',
    checkedAt: 1,
    reachable: true,
    latencyMs: 40,
    mode: 'direct',
  } as const
  expect(tunnelLabel(tunnel).text).toBe('работает · 40 мс · прямой режим')
  expect(tunnelLabel({ ...tunnel, reachable: false })).toEqual({ text: 'провайдер недоступен', color: 'fail' })
})
