// @vitest-environment happy-dom

import { act, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { fill, press, renderPage } from '#pages/kit/ui/testing'
import type { NetSnapshot } from '#shared/programs/network'
import { Proxies } from './proxies.tsx'

test('what is typed while the last proxies are added stays', async () => {
  let answer = () => {}
  fakeBridge({
    netPreview: async () => [{ ok: true, kind: 'socks5', name: 'a', server: 'a:1', summary: '', needsEngine: false }],
    netAddProxies: () => new Promise((resolve) => (answer = () => resolve({ added: [], skipped: 0, errors: [] }))),
  })
  const snapshot = { policy: {}, proxies: [], tunnels: [], encrypted: true, engine: {} } as unknown as NetSnapshot
  await renderPage(<Proxies snapshot={snapshot} />)
  const links = 'Ссылки на прокси'
  await fill(links, 'https://a.example/list')
  await fill('Название прокси', 'Работа')
  await press('Добавить')
  await fill(links, 'socks5://b.example:1080')
  await act(async () => answer())
  const fields = [links, 'Название прокси'].map((label) => screen.getByLabelText<HTMLInputElement>(label).value)
  expect(fields).toEqual(['socks5://b.example:1080', ''])
})

test('a proxy says when it was checked: its state may be another one by now', async () => {
  const checkedAt = new Date().setHours(7, 5)
  const tunnel = { proxyId: 'p', state: 'up', mode: 'engine', checkedAt, reachable: true, latencyMs: 80 }
  const proxies = [{ id: 'p', name: 'Дом', server: 'a:1', summary: 'vless' }]
  const snapshot = { policy: {}, proxies, tunnels: [tunnel], encrypted: true, engine: {} } as unknown as NetSnapshot
  await renderPage(<Proxies snapshot={snapshot} />)
  expect(screen.getByRole('status').textContent).toBe('работает · 80 мс · проверено 07:05')
})
