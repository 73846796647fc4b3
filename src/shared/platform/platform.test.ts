import { expect, test } from 'vitest'
import { defaultDeps } from './deps.ts'
import { pickPlatform } from './platform.ts'
import { createMacPlatform } from './posix.ts'
import { nameLooksLikeMeshVpn } from './vpn-names.ts'
import { createWinPlatform } from './windows.ts'

const [windows, mac, linux] = (['win32', 'darwin', 'linux'] as const).map(pickPlatform)
const ipv4 = [{ family: 'IPv6' }, { family: 'IPv4' }]

test.each([
  ['utun4', [{ family: 'IPv6' }], false, false],
  ['utun4', ipv4, true, false],
  ['wg0', [], true, true],
  ['awg0', [], true, true],
  ['ipsec0', [{ family: 'IPv6' }], false, false],
  ['ipsec0', ipv4, true, false],
  ['Mihomo', [], true, true],
  ['Meta', [], true, true],
  ['Tailscale', [], true, true],
  ['ProtonVPN', [], true, true],
  ['Ethernet', ipv4, false, false],
  [' ', ipv4, false, false],
])('%s with %j is a VPN on macOS: %s, on Windows: %s', (name, addresses, onMac, onWindows) => {
  expect(mac!.looksLikeVpnInterface(name, addresses)).toBe(onMac)
  expect(windows!.looksLikeVpnInterface(name, addresses)).toBe(onWindows)
})

test('mesh networks', () => {
  expect(['Radmin VPN', 'WireGuard'].map(nameLooksLikeMeshVpn)).toEqual([true, false])
})

test.each([
  ['me@host:~/x$ ', true, true],
  ['~/projects %', true, true],
  ['project %', true, false],
  ['bash-3.2$', true, false],
  ['PS C:\\x> ', false, true],
  ['C:\\x>', false, true],
  ['Thinking about $5 of cost', false, false],
])('%j is a prompt on Linux: %s, on Windows: %s', (line, onLinux, onWindows) => {
  const matches = (patterns: RegExp[]) => patterns.some((pattern) => pattern.test(line))
  expect(matches(linux!.shellPromptPatterns())).toBe(onLinux)
  expect(matches(windows!.shellPromptPatterns())).toBe(onWindows)
})

test('a full-screen picture without a line break is no prompt', () => {
  const patterns = linux!.shellPromptPatterns()
  expect(patterns.some((pattern) => pattern.test(`a@${'b'.repeat(300_000)}`))).toBe(false) // takes a minute when each letter is tried
})

test('what differs as data', () => {
  expect([windows, mac, linux].map((layer) => layer!.executableExtensions().size)).toEqual([76, 86, 89])
  expect([windows, mac, linux].map((layer) => layer!.fileManagerName())).toEqual(['Проводник', 'Finder', 'Файлы'])
})

test.each([createMacPlatform, createWinPlatform])(
  'a linter that was given all files by name hides no process',
  async (create) => {
    const printed = "'20\\t1\\tclaude\\n21\\t1\\teslint' + ' src/file.ts'.repeat(100_000) + '\\n'"
    const print = ['-e', `process.stdout.write(${printed})`]
    const { processTable } = create({
      run: (_file, _args, options) => defaultDeps.run(process.execPath, print, { ...options, timeoutMs: 60_000 }),
    })
    expect((await processTable())?.map(({ pid }) => pid)).toEqual([20, 21])
  },
)
