import { expect, test } from 'vitest'
import { parseProxyText } from '#main/base/http'
import { engineConfig } from './tunnels/engine-config.ts'

const base64 = (text: string) => Buffer.from(text).toString('base64')
const VMESS = {
  ps: 'Рига',
  add: 'v.example',
  port: '443',
  id: 'u-1',
  aid: 0,
  net: 'ws',
  path: '/p',
  host: 'cdn.example',
  tls: 'tls',
}
const WIREGUARD = `[Interface]
PrivateKey = cHJpdmF0ZQ==
Address = 10.0.0.2, fd00::2/64 # ours
DNS = home.example, 10.0.0.1
[Peer]\r
PublicKey = cHVibGlj
Endpoint = [2001:db8::1]:51820
[Peer]
PublicKey = c2Vjb25k
Endpoint = other.example:1`

test.each([
  [
    'socks5://an%40na:p@ss/w:0%@h.example:1081#%D0%94%D0%BE%D0%BC',
    { kind: 'socks5', name: 'Дом', host: 'h.example', port: 1081, login: { user: 'an@na', password: 'p@ss/w:0%' } },
  ],
  ['socks5://u:12#a?b@h.example:1#Дом', { name: 'Дом', host: 'h.example', login: { password: '12#a?b' } }],
  ['socks5://h.example:1#@channel', { name: '@channel', host: 'h.example' }],
  ['SOCKS5H://[::1]', { kind: 'socks5', name: '[::1]:1080', host: '::1', port: 1080 }],
  ['http://10.0.0.1:3128/', { kind: 'http', host: '10.0.0.1', port: 3128 }],
  ['https://u:a/b@h.example', { kind: 'https', port: 443, login: { password: 'a/b' } }],
  [
    'vless://u-1@h.example:443?security=reality&pbk=KEY&sid=ab&sni=s.example&flow=xtls-rprx-vision&type=tcp',
    {
      summary: 'VLESS, Reality',
      outbound: {
        uuid: 'u-1',
        flow: 'xtls-rprx-vision',
        tls: {
          server_name: 's.example',
          utls: { fingerprint: 'chrome' },
          reality: { public_key: 'KEY', short_id: 'ab' },
        },
      },
    },
  ],
  [
    'vless://u-1@h.example:443?security=tls&encryption=none&type=ws&alpn=h2%2Chttp%2F1.1',
    { outbound: { tls: { alpn: ['http/1.1'] }, transport: { type: 'ws' } } },
  ],
  [
    'vless://u-1@h.example:443?security=tls&type=ws&path=%2Fway%3Fed%3D2048',
    { outbound: { transport: { path: '/way', max_early_data: 2048 } } },
  ],
  [
    'trojan://pw@h.example?type=grpc&serviceName=g',
    { port: 443, outbound: { password: 'pw', tls: { enabled: true }, transport: { type: 'grpc', service_name: 'g' } } },
  ],
  [
    `vmess://${base64(JSON.stringify(VMESS))}`,
    {
      name: 'Рига',
      port: 443,
      outbound: {
        uuid: 'u-1',
        tls: { server_name: 'cdn.example' },
        transport: { path: '/p', headers: { Host: 'cdn.example' } },
      },
    },
  ],
  [
    `ss://${base64('aes-256-gcm:p:w')}@h.example:8388#s`,
    { host: 'h.example', outbound: { method: 'aes-256-gcm', password: 'p:w' } },
  ],
  [
    `ss://${base64('aes-256-gcm:p@w@h.example:8388')}#s`,
    { host: 'h.example', port: 8388, outbound: { password: 'p@w' } },
  ],
  [
    'ss://2022-blake3-aes-128-gcm:a%2Bb%3D@h.example:1',
    { outbound: { method: '2022-blake3-aes-128-gcm', password: 'a+b=' } },
  ],
  ['socks4://anna@h.example', { port: 1080, outbound: { type: 'socks', version: '4a', username: 'anna' } }],
  [
    'hysteria2://an:p%40w@h.example:443,5000-6000/?obfs=salamander&obfs-password=o&sni=s.example&insecure=1&fp=chrome#Рига',
    {
      kind: 'hysteria2',
      name: 'Рига',
      host: 'h.example',
      port: 443,
      outbound: {
        password: 'an:p@w',
        obfs: { type: 'salamander', password: 'o' },
        tls: { enabled: true, server_name: 's.example', insecure: true, utls: undefined },
      },
    },
  ],
  [
    'tuic://u-1%3Ap%40w@h.example:8443?congestion_control=bbr&alpn=h3',
    { port: 8443, outbound: { uuid: 'u-1', password: 'p@w', congestion_control: 'bbr', tls: { alpn: ['h3'] } } },
  ],
  [
    'anytls://pw@h.example/?sni=s.example',
    { port: 443, outbound: { password: 'pw', tls: { server_name: 's.example' } } },
  ],
  [
    WIREGUARD,
    {
      host: '2001:db8::1',
      outbound: {
        address: ['10.0.0.2/32', 'fd00::2/64'],
        private_key: 'cHJpdmF0ZQ==',
        peers: [{ public_key: 'cHVibGlj', port: 51820 }],
      },
    },
  ],
])('%s', (raw, expected) => {
  expect(parseProxyText(`  ${raw}\n`)).toMatchObject({ entries: [{ ...expected, raw }], errors: [], subscriptions: [] })
})

test.each([
  ['h.example:1080:anna:hunter2', 'это не ссылка'],
  ['ssr://hunter2@h.example:1', '«ssr://» не поддерживаются'],
  ['hy2://hunter2@h.example?obfs=other', '«other»'],
  ['socks5://anna:hunter2@h.example:99999', 'порт'],
  ['socks5://anna:hunter2@:1080', 'адрес сервера'],
  ['socks5://anna:hunter2#x@h.example', 'порт'],
  ['vless://hunter2@h.example:443?security=reality', 'pbk'],
  ['vless://hunter2@h.example:443?type=kcp', '«kcp»'],
  ['vless://hunter2@h.example:443?encryption=mlkem768x25519plus.native', 'шифрование'],
  [`vmess://${base64('{"id":"hunter2"')}`, 'повреждена'],
  ['ss://hunter2@h.example:1', 'шифр и пароль'],
])('%s is named by its line, and the others are taken', (bad, reason) => {
  const { entries, errors } = parseProxyText(`http://a.example:1\r\n\r\n${bad}\n# заметка\nhttp://b.example:2`)
  expect(entries.map(({ host }) => host)).toEqual(['a.example', 'b.example'])
  expect(errors).toEqual([expect.stringMatching(/^Строка 3: /)])
  expect(errors[0]).toContain(reason)
  expect(errors[0]).not.toContain('hunter2')
})

test('what is too long to be links is not read', () => {
  expect(parseProxyText('http://a.example:1\n'.repeat(100_000))).toMatchObject({
    entries: [],
    errors: [expect.stringContaining('слишком длинный')],
  })
})

test('subscriptions are told from proxies, and their packed lists are read', () => {
  const { entries, subscriptions } = parseProxyText(
    'https://s.example/sub/KEY\nhttps://s.example:8443?t=KEY\nhttps://s.example:8443',
  )
  expect([subscriptions.length, entries.length]).toEqual([2, 1])
  const packed = base64('trojan://a@a.example\ntrojan://b@b.example').replace(/.{20}/g, '$&\n')
  expect(parseProxyText(packed).entries).toHaveLength(2)
})

test('the engine gets the proxy as its only way out, and a kind only where it speaks it', () => {
  const login = { user: 'a', password: 'b' }
  const entrance = { kind: 'http', host: '127.0.0.1', port: 20_001, login } as const
  const links = [WIREGUARD, 'trojan://pw@h.example', 'anytls://pw@h.example']
  const [wireguard, trojan, anytls] = links.map((text) => parseProxyText(text).entries[0]!)
  expect(engineConfig(trojan!, entrance, '1.9.0')).toMatchObject({
    inbounds: [{ listen: '127.0.0.1', listen_port: 20_001, users: [{ username: 'a', password: 'b' }] }],
    outbounds: [{ type: 'trojan', tag: 'proxy', server: 'h.example', server_port: 443 }],
    route: { final: 'proxy' },
  })
  expect(engineConfig(wireguard!, entrance, '1.11.0-beta')).toMatchObject({
    endpoints: [{ type: 'wireguard', tag: 'proxy' }],
  })
  expect(engineConfig(wireguard!, entrance, '1.14.0')).toMatchObject({
    dns: { servers: [{ tag: 'system' }, { tag: 'inside', server: '10.0.0.1', detour: 'proxy' }], final: 'inside' },
    route: { default_domain_resolver: 'system' },
  })
  expect(() => engineConfig(wireguard!, entrance, '1.10.7')).toThrow('1.11')
  expect(() => engineConfig(anytls!, entrance, '1.11.9')).toThrow('1.12')
})
