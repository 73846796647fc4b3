import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os'
import { expect, test, vi } from 'vitest'
import { vpnAdapters } from './route.ts'

vi.mock('node:os', async (load) => {
  const os = await load<typeof import('node:os')>()
  return { ...os, networkInterfaces: vi.fn(os.networkInterfaces) }
})

const at = (...addresses: string[]) =>
  addresses.map((address) => ({ address, family: address.includes(':') ? 'IPv6' : 'IPv4' }) as NetworkInterfaceInfo)

test('a mesh network is no VPN that carries the traffic, also where its adapter is named like one', () => {
  const mesh = {
    tailscale0: at('100.101.1.2'),
    utun4: at('100.101.1.2', 'fe80::1', 'fd7a:115c:a1e0::a'),
  }
  const others = { en0: at('192.168.1.5'), utun0: at('fe80::2') }
  vi.mocked(networkInterfaces).mockReturnValue({ ...others, ...mesh })
  expect(vpnAdapters()).toEqual([])
  vi.mocked(networkInterfaces).mockReturnValue({ ...others, ...mesh, utun5: at('10.2.0.2', 'fd00::2') })
  expect(vpnAdapters()).toEqual(['utun5'])
})
