import { once } from 'node:events'
import { request } from 'node:http'
import { connect, isIP, type Socket } from 'node:net'
import { messageOf } from '#shared/base'
import { fileFailure } from '#shared/platform'
import { type ProxyServer, serverOf } from './links/proxy.ts'

/** A launch waits this long for a proxy that does not answer. */
const CONNECT_MS = 5000
/** The proxy has to reach the target in this time too. */
const HANDSHAKE_MS = 20_000

/** A model may think for minutes without a word, and whatever forgets idle connections must not forget this one. */
const KEEP_ALIVE_MS = 60_000

const WRONG_LOGIN = 'прокси не принял имя или пароль'
const NOT_TRUSTED =
  'сертификату сервера нельзя доверять (если его подменяет прокси компании или антивирус, укажите их корневой сертификат в NODE_EXTRA_CA_CERTS)'

const NETWORK_ERRORS: Record<string, string> = {
  ECONNREFUSED: 'соединение отклонено',
  ECONNRESET: 'соединение оборвано',
  ENOTFOUND: 'имя сервера не найдено',
  EAI_AGAIN: 'имя сервера не найдено',
  EHOSTUNREACH: 'сервер недостижим',
  ENETUNREACH: 'нет сети',
  ETIMEDOUT: 'нет ответа',
  ABORT_ERR: 'нет ответа',
  UND_ERR_CONNECT_TIMEOUT: 'нет ответа',
  UND_ERR_BODY_TIMEOUT: 'сервер замолчал',
  UND_ERR_SOCKET: 'соединение оборвано',
  UND_ERR_ABORTED: 'прокси не открыл соединение',
  ERR_SSL_WRONG_VERSION_NUMBER: 'сервер не шифрует соединение, его адрес начинается с http://',
  HPE_INVALID_CONSTANT: 'сервер не понимает HTTP',
  CERT_HAS_EXPIRED: 'срок сертификата сервера истёк',
  DEPTH_ZERO_SELF_SIGNED_CERT: NOT_TRUSTED,
  SELF_SIGNED_CERT_IN_CHAIN: NOT_TRUSTED,
  UNABLE_TO_GET_ISSUER_CERT_LOCALLY: NOT_TRUSTED,
  UNABLE_TO_VERIFY_LEAF_SIGNATURE: NOT_TRUSTED,
  ERR_TLS_CERT_ALTNAME_INVALID: 'сертификат выдан другому серверу',
}

/** By what the library says. */
const SOCKS_ERRORS: readonly [RegExp, string][] = [
  [/authentication/i, WRONG_LOGIN],
  [/socks version/, 'сервер не понимает SOCKS5'],
  [/timed out/, 'прокси не открыл соединение вовремя'],
  [/closed|ECONNRESET/, 'прокси оборвал соединение'],
  [/NotAllowed/, 'прокси не пускает к этому адресу'],
  [/rejected/, 'прокси не смог связаться с этим адресом'],
]

/** The innermost reason of a failed connection or request, in the user's words where it is a common one. */
export function networkReason(error: unknown): string {
  const { code = '', name, cause } = (error ?? {}) as NodeJS.ErrnoException
  if (name === 'TimeoutError') return 'нет ответа'
  return NETWORK_ERRORS[code] ?? (cause ? networkReason(cause) : fileFailure(error))
}

/** By its certificate nobody can tell who has answered. */
export const isUntrusted = (error: unknown): boolean => networkReason(error) === NOT_TRUSTED

export const authorization = ({ login }: ProxyServer): Record<string, string> =>
  login ? { 'proxy-authorization': `Basic ${Buffer.from(`${login.user}:${login.password}`).toString('base64')}` } : {}

/** A connection to the proxy itself. */
export async function connectToProxy(proxy: ProxyServer): Promise<Socket> {
  const { host, port, kind } = proxy
  const secure = kind === 'https'
  const socket = secure
    ? (await import('node:tls')).connect({ host, port, servername: isIP(host) ? undefined : host })
    : connect({ host, port })
  // Errors need no listener of their own: the socket's user learns of a failure from `close`.
  socket
    .setNoDelay()
    .setKeepAlive(true, KEEP_ALIVE_MS)
    .on('error', () => {})
  try {
    await once(socket, secure ? 'secureConnect' : 'connect', { signal: AbortSignal.timeout(CONNECT_MS) })
    return socket
  } catch (error) {
    socket.destroy()
    throw new Error(`прокси ${serverOf(proxy)} недоступен: ${networkReason(error)}`)
  }
}

type Target = { host: string; port: number }

async function askSocks(socket: Socket, { host, port, login }: ProxyServer, destination: Target) {
  const { SocksClient } = await import('socks')
  try {
    await SocksClient.createConnection({
      command: 'connect',
      existing_socket: socket,
      proxy: { type: 5, host, port, userId: login?.user, password: login?.password },
      destination,
      timeout: HANDSHAKE_MS,
    })
  } catch (error) {
    // No `cause`: the library's error carries its options, and with them the password.
    const reason = messageOf(error)
    const [, told = `прокси не открыл соединение: ${reason}`] = SOCKS_ERRORS.find(([known]) => known.test(reason)) ?? []
    throw new Error(told)
  }
}

async function askHttp(socket: Socket, proxy: ProxyServer, target: Target) {
  const path = serverOf(target)
  const headers = { host: path, ...authorization(proxy) }
  const asked = request({ method: 'CONNECT', path, headers, createConnection: () => socket }).end()
  asked.on('error', () => {}) // also after the time limit, when nobody waits for it
  const [{ statusCode }, , head] = await once(asked, 'connect', { signal: AbortSignal.timeout(HANDSHAKE_MS) })
  if (statusCode === 407) throw new Error(WRONG_LOGIN)
  if (statusCode !== 200) throw new Error(`прокси не открыл соединение: HTTP ${statusCode}`)
  if (head.length > 0) socket.unshift(head)
}

/** A connection to the target through the proxy, which also resolves the target's name. */
export async function dial(proxy: ProxyServer, target: Target): Promise<Socket> {
  const socket = await connectToProxy(proxy)
  try {
    await (proxy.kind === 'socks5' ? askSocks : askHttp)(socket, proxy, target)
    return socket
  } catch (error) {
    socket.destroy()
    throw error
  }
}
