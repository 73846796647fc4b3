import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { text } from 'node:stream/consumers'
import { SocksClient } from 'socks'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { ANOTHER_PERSON, answerTo, isRoot } from '../../../tests/another-user.ts'
import { type FilterProxy, startFilterProxy } from './filter-proxy.ts'

/** A site's name with an address of this machine. */
const REBOUND = 'rebound.ru'
vi.mock('node:dns', async (original) => {
  const dns = await original<typeof import('node:dns')>()
  const lookup = (name: string, options: object, done: (error: Error | null, found: object[]) => void) =>
    name === REBOUND
      ? done(null, [{ address: '127.0.0.1', family: 4 }])
      : dns.lookup(name, { ...options, all: true }, done)
  return { ...dns, lookup }
})

const answering = (answer: string) => createServer((_asked, response) => response.end(answer))
const [site, service, proxied] = [answering('site'), answering('service'), answering('by the proxy')]
const servers = [site, service, proxied]
const portOf = (server: Server) => (server.address() as AddressInfo).port
const filters: FilterProxy[] = []

beforeAll(async () => {
  for (const server of servers) await once(server.listen(0, '127.0.0.1'), 'listening')
  const rules = {
    blockedPorts: () => [portOf(service)],
    wayOut: {
      async connect(host: string) {
        if (host === 'refused.ru') throw new Error('the proxy refuses')
        if (host === REBOUND) return undefined
        const connection = connect(portOf(proxied), '127.0.0.1')
        await once(connection, 'connect')
        return connection
      },
      directHosts: async () => [],
    },
  }
  filters.push(await startFilterProxy(rules), await startFilterProxy(rules))
})

afterAll(() => {
  for (const each of [...servers, ...filters]) each.close()
})

async function get(host: string, port: number): Promise<string | undefined> {
  const proxy = { type: 5 as const, host: '127.0.0.1', port: filters[0]!.port }
  const destination = { host, port }
  const { socket } = await SocksClient.createConnection({ command: 'connect', proxy, destination })
  socket.write('GET / HTTP/1.0\r\n\r\n')
  return (await text(socket)).split('\r\n\r\n')[1]
}

test('other machines are reached by the way that is set, this one directly', async () => {
  expect(await get('example.ru', 443)).toBe('by the proxy')
  expect(await get('localhost', portOf(site))).toBe('site')
  await expect(get('refused.ru', 443)).rejects.toThrow()
  expect(filters[0]!.failureOf('https://refused.ru/')).toBe('ERR_TUNNEL_CONNECTION_FAILED')
})

test('a name that leads to this machine is refused, since only the engine could tell who asks', async () => {
  await expect(get(REBOUND, portOf(site))).rejects.toThrow()
  expect(filters[0]!.failureOf(`http://${REBOUND}:${portOf(site)}/`)).toBe('ERR_BLOCKED_BY_CLIENT')
})

test('neither our services nor another filter can be reached, and no proxy is asked for them', async () => {
  for (const port of [portOf(service), filters[1]!.port]) {
    await expect(get('localhost', port)).rejects.toThrow()
    expect(filters[0]!.failureOf(`http://localhost:${port}/`)).toBe('ERR_BLOCKED_BY_CLIENT')
    await expect(get('no-such-name.invalid', port)).rejects.toThrow()
  }
})

test.skipIf(!isRoot)('another person on the machine is not served', async () => {
  const greeting = '\\5\\1\\0'
  expect(await answerTo(0, greeting, filters[0]!.port)).toBe('\x05\0')
  expect(await answerTo(ANOTHER_PERSON, greeting, filters[0]!.port)).toBe('')
})
