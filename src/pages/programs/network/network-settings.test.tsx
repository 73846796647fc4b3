// @vitest-environment happy-dom
import { screen } from '@testing-library/react'
import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { renderPage } from '#pages/kit/ui/testing'
import type { NetSnapshot } from '#shared/programs/network'
import { NetworkSettings } from './network-settings.tsx'

test('a VPN that was connected while the settings were open is there when the user comes back', async () => {
  let vpn: string[] = []
  const settings = { policy: { mode: 'system' }, proxies: [], tunnels: [], accounts: [], behind: [], engine: {} }
  const netSnapshot = async () => ({ ...settings, diagnostics: { vpn } }) as unknown as NetSnapshot
  fakeBridge({ netSnapshot })
  await renderPage(<NetworkSettings onClose={vi.fn()} onSection={vi.fn()} />)
  expect(screen.queryByText('Сейчас VPN не найден.')).not.toBeNull()
  vpn = ['wg0']
  await act(async () => dispatchEvent(new Event('focus')))
  expect(screen.queryByText('Сейчас подключён: wg0.')).not.toBeNull()
})
