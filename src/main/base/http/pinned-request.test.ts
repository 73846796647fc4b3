import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { checkedAddress, fetchPinned } from './pinned-request.ts'
import { privateAddress } from './private-address.ts'

test.each([
  ['8.8.8.8', false],
  ['172.32.0.1', false],
  ['100.128.0.1', false],
  ['192.0.2.1', false],
  ['2a00:1450:4010::1', false],
  ['[2001:4860:4860::8888]', false],
  ['example.com', true],
  ['0.0.0.0', true],
  ['10.1.2.3', true],
  ['127.0.0.1', true],
  ['100.100.1.1', true],
  ['169.254.169.254', true],
  ['172.16.0.1', true],
  ['192.168.1.1', true],
  ['198.19.0.1', true],
  ['224.0.0.1', true],
  ['255.255.255.255', true],
  ['::1', true],
  ['fe80::1', true],
  ['2001:DB8::1', true],
  ['2002:7f00:1::', true],
  ['::ffff:8.8.8.8', true],
])('%s is private: %s', (address, isPrivate) => {
  expect(privateAddress(address)).toBe(isPrivate)
})

test('a host is asked for once: the request goes to the address that was checked', async () => {
  const hosts: (string | undefined)[] = []
  const server = createServer(({ headers }, response) => {
    hosts.push(headers.host)
    response.writeHead(302, { location: '/elsewhere' }).end()
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const host = `nowhere.invalid:${(server.address() as AddressInfo).port}`
  const { status } = await fetchPinned({ address: '127.0.0.1', family: 4 }, new URL(`http://${host}/`), {})
  expect([status, hosts]).toEqual([302, [host]])
  server.close()
})

test('a host with a private address has none, unless that is allowed', async () => {
  const url = new URL('http://localhost/')
  expect(await checkedAddress(url, false)).toBeUndefined()
  expect(await checkedAddress(url, true)).toMatchObject({ address: expect.stringMatching(/^(127\.0\.0\.1|::1)$/) })
})
