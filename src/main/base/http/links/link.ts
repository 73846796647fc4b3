import { isRecord, parsedOrNothing, text } from '#shared/base'
import type { ProxyKind } from '#shared/programs/network'
import { address, type Found, fromBase64, type Outbound, splitAddress } from './proxy.ts'

interface Link {
  /** All between the scheme and the name. */
  body: string
  /** Before the last "@", still percent-encoded. */
  user: string
  server: string
  query: URLSearchParams
  name: string
}

/** A password with a bare percent sign is taken as it stands. */
function decoded(part: string): string {
  try {
    return decodeURIComponent(part)
  } catch {
    return part
  }
}

/** A login before a host with its port. Cut at a "#" or "?", it would pass for an address and be stored unsealed. */
const BARE_LOGIN = /^[^@:/?#]+:[^@]*(?=@[\w.-]+:\d+(?:[/?#]|$))/

/** By hand: `URL` refuses what proxy sellers hand out, such as a slash in a password. */
function splitLink(whole: string): Link {
  const rest = whole.replace(BARE_LOGIN, (login) => login.replace(/[#?]/g, encodeURIComponent))
  const [body = '', name = ''] = splitOnce(rest, '#')
  const [place = '', query = ''] = splitOnce(body, '?')
  const at = place.lastIndexOf('@')
  return {
    body,
    user: place.slice(0, Math.max(0, at)),
    server: place.slice(at + 1).replace(/\/.*$/, ''),
    query: new URLSearchParams(query),
    name: decoded(name).trim(),
  }
}

function splitOnce(whole: string, mark: string): string[] {
  const at = whole.indexOf(mark)
  return at < 0 ? [whole] : [whole.slice(0, at), whole.slice(at + 1)]
}

const plain =
  (kind: ProxyKind, defaultPort: number) =>
  ({ user, server, name }: Link): Found => {
    const [login = '', password = ''] = splitOnce(user, ':').map(decoded)
    return {
      kind,
      name,
      ...splitAddress(server, defaultPort),
      summary: `${kind.toUpperCase()}${user ? ', с паролем' : ''}`,
      ...(user && { login: { user: login, password } }),
    }
  }

type Read = (name: string) => string

/** Each kind of link has its own word for a server whose certificate nobody vouches for. */
const INSECURE = ['allowInsecure', 'allow_insecure', 'insecure']

function tlsOf(read: Read, security: string): Outbound | undefined {
  if (security !== 'tls' && security !== 'reality') return undefined
  const reality = security === 'reality'
  if (reality && !read('pbk')) throw new Error('у Reality нет открытого ключа (pbk)')
  // The engine speaks Reality only with the fingerprint of a browser.
  const fingerprint = read('fp') || (reality ? 'chrome' : '')
  return {
    enabled: true,
    server_name: read('sni') || read('peer') || read('host') || undefined,
    insecure: INSECURE.some((name) => ['1', 'true'].includes(read(name))) || undefined,
    alpn: read('alpn') ? read('alpn').split(',') : undefined,
    utls: fingerprint ? { enabled: true, fingerprint } : undefined,
    reality: reality ? { enabled: true, public_key: read('pbk'), short_id: read('sid') } : undefined,
  }
}

function transportOf(read: Read, type: string): Outbound | undefined {
  // Links tell in the path how much may be sent along with the opening of a web socket.
  const [path, early] = read('path')
    .split('?ed=')
    .map((part) => part || undefined)
  const host = read('host') || undefined
  switch (type) {
    case '':
    case 'tcp':
    case 'raw':
      return undefined
    case 'ws':
      return {
        type,
        path,
        headers: host && { Host: host },
        ...(early && { max_early_data: Number(early) || 0, early_data_header_name: 'Sec-WebSocket-Protocol' }),
      }
    case 'grpc':
      return { type, service_name: read('serviceName') || path }
    case 'http':
    case 'h2':
      return { type: 'http', path, host: host?.split(',') }
    case 'httpupgrade':
      return { type, path, host }
    default:
      throw new Error(`транспорт «${type.slice(0, 20)}» не поддерживается`)
  }
}

/** The kinds that share their options for encryption and transport. */
function layered(label: string, read: Read, security: string, type: string, own: Outbound) {
  const [tls, transport] = [tlsOf(read, security), transportOf(read, type)]
  // Many links offer HTTP/2 as well, on which a web socket does not open.
  if (tls?.alpn && (transport?.type === 'ws' || transport?.type === 'httpupgrade')) tls.alpn = ['http/1.1']
  const summary = [label, tls && (security === 'tls' ? 'TLS' : 'Reality'), transport?.type].filter(Boolean).join(', ')
  return { summary, outbound: { ...own, tls, transport } }
}

function required(value: string, missing: string): string {
  if (!value) throw new Error(missing)
  return value
}

function vless({ user, server, query, name }: Link): Found {
  const read: Read = (field) => query.get(field) ?? ''
  if (!['', 'none'].includes(read('encryption'))) throw new Error('шифрование внутри VLESS не поддерживается')
  const own = { uuid: required(decoded(user), 'не указан идентификатор пользователя'), flow: read('flow') || undefined }
  return {
    kind: 'vless',
    name,
    ...splitAddress(server),
    ...layered('VLESS', read, read('security'), read('type'), own),
  }
}

function trojan({ user, server, query, name }: Link): Found {
  const read: Read = (field) => query.get(field) ?? ''
  const own = { password: required(decoded(user), 'не указан пароль') }
  const layers = layered('Trojan', read, read('security') || 'tls', read('type'), own)
  return { kind: 'trojan', name, ...splitAddress(server, 443), ...layers }
}

function vmess({ body, name }: Link): Found {
  const fields = parsedOrNothing(fromBase64(body) ?? '')
  if (!isRecord(fields)) throw new Error('ссылка VMess повреждена')
  const read: Read = (field) => text(fields[field])
  const own = {
    uuid: required(read('id'), 'не указан идентификатор пользователя'),
    security: read('scy') || 'auto',
    alter_id: Number(read('aid')) || 0,
  }
  const layers = layered('VMess', read, read('tls'), read('net'), own)
  return { kind: 'vmess', name: read('ps') || name, ...address(read('add'), read('port')), ...layers }
}

function shadowsocks(link: Link): Found {
  // The old form packs the whole address into base64, the new one only method and password, or nothing.
  const whole = link.user ? '' : (fromBase64(splitOnce(link.body, '?')[0] ?? '') ?? '')
  const at = whole.lastIndexOf('@')
  const login = link.user ? (fromBase64(decoded(link.user)) ?? decoded(link.user)) : whole.slice(0, Math.max(0, at))
  const [method = '', password] = splitOnce(login, ':')
  if (!/^[\w-]+$/.test(method) || !password) throw new Error('не указаны шифр и пароль')
  const [plugin, options] = splitOnce(link.query.get('plugin') ?? '', ';')
  return {
    kind: 'shadowsocks',
    name: link.name,
    ...splitAddress(link.user ? link.server : whole.slice(at + 1)),
    summary: `Shadowsocks, ${method}`,
    outbound: { method, password, plugin: plugin || undefined, plugin_opts: options },
  }
}

/** Our own forwarder speaks only the newer SOCKS. */
function socks4({ user, server, name }: Link): Found {
  const outbound = { type: 'socks', version: '4a', username: decoded(user) || undefined }
  return { kind: 'socks4', name, ...splitAddress(server, 1080), summary: 'SOCKS4', outbound }
}

/** What goes by QUIC can't have the fingerprint of a browser. */
const quicTls = (read: Read): Outbound => ({ ...tlsOf(read, 'tls'), utls: undefined })

function hysteria2({ user, server, query, name }: Link): Found {
  const read: Read = (field) => query.get(field) ?? ''
  const disguise = read('obfs') === 'none' ? '' : read('obfs')
  if (!['', 'salamander'].includes(disguise)) {
    throw new Error(`маскировка «${disguise.slice(0, 20)}» не поддерживается`)
  }
  return {
    kind: 'hysteria2',
    name,
    // A server may listen on many ports ("443,5000-6000"), and any of them will do.
    ...splitAddress(server.replace(/(:\d+)[,-][\d,-]+$/, '$1'), 443),
    summary: disguise ? 'Hysteria2, с маскировкой' : 'Hysteria2',
    outbound: {
      password: decoded(user) || undefined,
      obfs: disguise ? { type: disguise, password: read('obfs-password') } : undefined,
      tls: quicTls(read),
    },
  }
}

function tuic({ user, server, query, name }: Link): Found {
  const read: Read = (field) => query.get(field) ?? ''
  const [uuid = '', password = ''] = splitOnce(user.replace(/%3A/i, ':'), ':').map(decoded)
  return {
    kind: 'tuic',
    name,
    ...splitAddress(server, 443),
    summary: 'TUIC',
    outbound: {
      uuid: required(uuid, 'не указан идентификатор пользователя'),
      password,
      congestion_control: read('congestion_control') || undefined,
      udp_relay_mode: read('udp_relay_mode') || undefined,
      tls: quicTls(read),
    },
  }
}

function anytls({ user, server, query, name }: Link): Found {
  const read: Read = (field) => query.get(field) ?? ''
  const outbound = { password: required(decoded(user), 'не указан пароль'), tls: tlsOf(read, 'tls') }
  return { kind: 'anytls', name, ...splitAddress(server, 443), summary: 'AnyTLS', outbound }
}

const socks = plain('socks5', 1080)

const SCHEMES = new Map<string, (link: Link) => Found>([
  ['http', plain('http', 80)],
  ['https', plain('https', 443)],
  ['socks', socks],
  ['socks5', socks],
  ['socks5h', socks],
  ['socks4', socks4],
  ['socks4a', socks4],
  ['vless', vless],
  ['vmess', vmess],
  ['trojan', trojan],
  ['ss', shadowsocks],
  ['hysteria2', hysteria2],
  ['hy2', hysteria2],
  ['tuic', tuic],
  ['anytls', anytls],
])

export function parseLink(line: string): Found {
  const [, scheme, rest = ''] = /^([a-z][a-z\d+.-]{0,15}):\/\/(.*)$/i.exec(line) ?? []
  if (!scheme) throw new Error('это не ссылка. Пример: socks5://имя:пароль@сервер:1080')
  const parse = SCHEMES.get(scheme.toLowerCase())
  if (!parse) throw new Error(`ссылки «${scheme}://» не поддерживаются`)
  return parse(splitLink(rest))
}
