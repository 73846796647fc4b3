import { expect, test } from 'vitest'
import { networkSettings } from './reach.ts'
import { storedSettings } from './site-settings.ts'
import { refusedTo } from './workers.ts'

const blocked = (url: string, direct = ['*']) =>
  networkSettings({ direct, filterPort: 1, guarded: [4000, 5000], allowed: [], opened: [] }).rules.some(
    ({ action, condition }) => action.type === 'block' && new RegExp(condition.regexFilter!).test(url),
  )

test.each([
  ['http://127.0.0.1:4000/', true],
  ['ws://a.localhost:5000/x', true],
  ['http://localhost.:5000/', true],
  ['http://[::ffff:7f00:1]:5000/', true],
  ['http://a:b@0.0.0.0:5000/', true],
  ['http://127.0.0.1:40001/', false],
  ['http://127.0.0.1:3000/?http://127.0.0.1:4000/', false],
  ['http://site.ru:4000/', false],
  ['http://127.0.0.1.site.ru:4000/', false],
  ['http://notlocalhost:4000/', false],
])('a guarded port of this machine: %s %s', (url, expected) => expect(blocked(url)).toBe(expected))

test.each([
  ['http://10.0.0.1/', true],
  ['https://172.31.0.1:8443/', true],
  ['http://172.32.0.1/', false],
  ['http://192.168.1.1/x', true],
  ['http://100.127.0.1/', true],
  ['http://100.128.0.1/', false],
  ['http://[fd00::1]/', true],
  ['http://10.0.0.1.site.ru/', false],
  ['http://10.0.0.1:80@site.ru/', false],
])('what other sites may not ask through a proxy: %s %s', (url, expected) => {
  expect([blocked(url), blocked(url, ['.corp'])]).toEqual([false, expected])
})

test('the engine judges by itself what is excepted from the proxy', () => {
  expect(blocked('http://10.0.0.1/', ['10.0.0.0/8'])).toBe(false)
})

test('where only https has a proxy, the engine judges all else by itself', () => {
  const httpDirect = ['http://*', 'ws://*']
  const urls = ['https://10.0.0.1/', 'wss://10.0.0.1/', 'http://10.0.0.1/', 'ws://10.0.0.1/', 'http://127.0.0.1:4000/']
  expect(urls.map((url) => blocked(url, httpDirect))).toEqual([true, true, false, false, true])
  const { rules } = networkSettings({ direct: httpDirect, filterPort: 1, guarded: [], allowed: [], opened: [] })
  const marked = new RegExp(rules.find(({ action }) => action.type === 'modifyHeaders')!.condition.regexFilter!)
  expect(['https://site.ru/', 'http://myapp.ru/'].map((url) => marked.test(url))).toEqual([true, false])
})

test.each([
  ['site.ru', [true, true]],
  ['localhost', [true, false]],
  ['a.localhost', [true, false]],
  ['10.0.0.1', [true, false]],
  ['allowed.ru', [true, false]],
])(
  'a worker of %s is refused sockets to our services and to private addresses behind a proxy: %s',
  (host, expected) => {
    const reach = { direct: [], filterPort: 1, guarded: [4000], allowed: ['https://allowed.ru'], opened: ['10.0.0.1'] }
    const refused = new RegExp(refusedTo(host, networkSettings(reach).rules))
    expect(['ws://127.0.0.1:4000/', 'ws://10.0.0.2/'].map((url) => refused.test(url))).toEqual(expected)
    expect(refused.test('wss://site.ru/')).toBe(false)
  },
)

test('an allowed site stands in the browser’s settings with its port, as the browser itself writes it', () => {
  const { exceptions } = storedSettings(['https://a.ru', 'http://b.ru', 'https://a.ru:8443']).profile.content_settings
  const sites = ['https://a.ru:443,*', 'http://b.ru:80,*', 'https://a.ru:8443,*']
  expect(Object.values(exceptions).map(Object.keys)).toEqual([sites, sites])
})
