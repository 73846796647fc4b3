import { mkdtempSync, readFileSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { saveImageFromUrl } from './pictures.ts'
import { isPrivateHost } from './private-hosts.ts'

test.each([
  ['localhost', true],
  ['127.0.0.1', true],
  ['10.1.2.3', true],
  ['172.32.0.1', false],
  ['192.168.0.1', true],
  ['169.254.169.254', true],
  ['[::1]', true],
  ['::ffff:10.0.0.1', true],
  ['fd00::1', true],
  ['8.8.8.8', false],
  ['example.com', false],
])('%s is private: %s', (host, expected) => {
  expect(isPrivateHost(host)).toBe(expected)
})

test('a picture inside an address becomes a file of the profile, which only its user reads', async () => {
  const data = mkdtempSync(join(tmpdir(), 'pictures-'))
  vi.stubEnv('YELTO_DATA_DIR', data)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    removeFolder(data)
  })
  const path = await saveImageFromUrl(`data:image/gif;base64,${Buffer.from('GIF89a').toString('base64')}`)
  expect(path).toMatch(/\.gif$/)
  expect(path).toContain(join(data, 'pasted'))
  expect(readFileSync(path!, 'utf8')).toBe('GIF89a')
  expect(statSync(path!).mode & 0o777).toBe(0o600)
})

test('a public name that leads into the local network is not asked', async () => {
  const resolve = async () => [{ address: '127.0.0.1', family: 4 }]
  expect(await saveImageFromUrl('http://pictures.example/a.png', resolve)).toBeNull()
})
