import { createServer } from 'node:http'
import { type AddressInfo, createServer as createPlainServer } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, test, vi } from 'vitest'
import { dial, networkReason } from './dial.ts'
import { parseLink } from './links/link.ts'
import { connectBySystemProxy, exceptionsIn, fromGnome, systemProxyFor } from './system-proxy.ts'
import { closeServer, listenOn } from './testing.ts'

const ENV = {
  http_proxy: 'proxy.corp:3128',
  HTTPS_PROXY: 'http://anna:p%40ss@proxy.corp:3129/',
  NO_PROXY: 'localhost, .corp,*.dev.ru,wiki.ru:8443 12.0.0.0/255.0.0.0 10.0.0.0/8 *.Вики.рф:443',
}

test.each([
  ['site.ru', 443, ENV.HTTPS_PROXY],
  ['site.ru', 8080, ENV.HTTPS_PROXY],
  ['site.ru', 80, 'http://proxy.corp:3128'],
  ['notcorp', 443, ENV.HTTPS_PROXY],
  ['git.corp', 443, undefined],
  ['A.dev.ru', 443, undefined],
  ['wiki.ru', 8443, undefined],
  ['wiki.ru', 443, ENV.HTTPS_PROXY],
  ['10.1.2.3', 443, undefined],
  ['11.1.2.3', 443, ENV.HTTPS_PROXY],
  ['наша.вики.рф', 443, undefined],
  ['xn--b1aew6a.xn--p1ai', 443, ENV.HTTPS_PROXY],
])('%s:%i goes by %s', (host, port, proxy) => expect(systemProxyFor(host, port, ENV)).toBe(proxy))

test('one proxy may serve everything, and none is asked for nothing', () => {
  expect(systemProxyFor('site.ru', 80, { ALL_PROXY: 'socks5://here:1' })).toBe('socks5://here:1')
  expect(systemProxyFor('site.ru', 80, { ALL_PROXY: 'socks5://here:1', no_proxy: '*' })).toBeUndefined()
  expect(systemProxyFor('site.ru', 443, {})).toBeUndefined()
})

test('browsers get the exceptions in their own notation', () => {
  expect(exceptionsIn({ NO_PROXY: '.corp' })).toEqual(['*'])
  expect(exceptionsIn({ ...ENV, NO_PROXY: '.corp,*.dev.ru wiki.ru:8443 10.0.0.0/8 .рф' })).toEqual([
    'corp',
    '.corp',
    'dev.ru',
    '.dev.ru',
    'wiki.ru:8443',
    '.wiki.ru:8443',
    '10.0.0.0/8',
    'xn--p1ai',
    '.xn--p1ai',
  ])
})

test.each([
  [{ https_proxy: 'proxy.corp:1' }, ['http://*', 'ws://*']],
  [{ HTTP_PROXY: 'proxy.corp:1' }, ['https://*', 'wss://*']],
  [{ http_proxy: 'proxy.corp:1', ALL_PROXY: 'socks5://here:1' }, []],
])('a scheme without a proxy is an exception too: %o', (env, expected) => expect(exceptionsIn(env)).toEqual(expected))

const GNOME = `org.gnome.system.proxy ignore-hosts ['localhost', '10.0.0.0/8']
org.gnome.system.proxy mode 'manual'
org.gnome.system.proxy.http host ''
org.gnome.system.proxy.http port 8080
org.gnome.system.proxy.https host 'proxy.corp'
org.gnome.system.proxy.https port 3129
org.gnome.system.proxy.socks host '127.0.0.1'
org.gnome.system.proxy.socks port 2080
`

test('the settings of the desktop are read, unless they are off', () => {
  expect(systemProxyFor('site.ru', 443, fromGnome(GNOME))).toBe('http://proxy.corp:3129')
  expect(systemProxyFor('site.ru', 80, fromGnome(GNOME))).toBe('socks5://127.0.0.1:2080')
  expect(systemProxyFor('10.1.2.3', 80, fromGnome(GNOME))).toBeUndefined()
  expect(fromGnome(GNOME.replace('manual', 'none'))).toEqual({})
  expect(fromGnome('')).toEqual({})
})

test('the proxy makes the connection, with its login', async () => {
  const asked: string[] = []
  const proxy = createServer().on('connect', ({ url, headers }, client) => {
    asked.push(`${url} ${headers['proxy-authorization']}`)
    client.end('HTTP/1.1 200 OK\r\n\r\nпривет')
  })
  vi.stubEnv('HTTPS_PROXY', `http://anna:p%40ss@127.0.0.1:${await listenOn(proxy)}/`)
  vi.stubEnv('NO_PROXY', '')
  try {
    const connection = await connectBySystemProxy('site.ru', 443)
    expect(await text(connection!)).toBe('привет')
    expect(asked).toEqual([`site.ru:443 Basic ${btoa('anna:p@ss')}`])
  } finally {
    vi.unstubAllEnvs()
    await closeServer(proxy)
  }
})

test.each([
  ['socks5', 'HTTP/1.1 400 Bad Request\r\n\r\n', 'сервер не понимает SOCKS5'],
  ['http', '\x05\xff', 'сервер не понимает HTTP'],
  ['https', 'HTTP/1.1 400 Bad Request\r\n\r\n', /недоступен: сервер не шифрует соединение/],
])('a proxy of another kind than %s is explained', async (kind, answer, reason) => {
  const proxy = createPlainServer((client) =>
    client.on('error', () => {}).once('data', () => client.end(answer, 'latin1')),
  )
  await new Promise<void>((listening) => proxy.listen(0, '127.0.0.1', listening))
  const { port } = proxy.address() as AddressInfo
  const link = `${kind}://127.0.0.1:${port}`
  const failure = await dial(parseLink(link), { host: 'site.ru', port: 443 }).catch(networkReason)
  expect(failure).toMatch(reason)
  proxy.close()
})
