import { once } from 'node:events'
import { request } from 'node:http'
import { connect, isIP, type Socket } from 'node:net'
import { messageOf } from '#shared/unknown'
import { type ParsedProxy, serverOf } from '../links/proxy.ts'

/** A launch waits this long for a proxy that does not answer. */
const CONNECT_MS = 5000
/** The proxy has to reach the target in this time too. */
const HANDSHAKE_MS = 20_000

const WRONG_LOGIN = 'прокси не принял имя или пароль'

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
}

/** The innermost reason of a failed connection or request, in the user's words where it is a common one. */
export function networkReason(error: unknown): string {
  const { code = '', name, cause } = (error ?? {}) as NodeJS.ErrnoException
  if (name === 'TimeoutError') return 'нет ответа'
  return NETWORK_ERRORS[code] ?? (cause ? networkReason(cause) : messageOf(error))
}

export const authorization = ({ login }: ParsedProxy): Record<string, string> =>
  login ? { 'proxy-authorization': `Basic ${Buffer.from(`${login.user}:${login.password}`).toString('base64')}` } : {}

/** A connection to the proxy itself. */
export async function connectToProxy(proxy: ParsedProxy): Promise<Socket> {
  const { host, port, kind } = proxy
  const secure = kind === 'https'
  const socket = secure
    ? (await import('node:tls')).connect({ host, port, servername: isIP(host) ? undefined : host })
    : connect({ host, port })
  // Whoever uses the socket learns of a failure from its `close`.
  socket.setNoDelay().on('error', () => {})
  try {
    await once(socket, secure ? 'secureConnect' : 'connect', { signal: AbortSignal.timeout(CONNECT_MS) })
    return socket
  } catch (error) {
    socket.destroy()
    throw new Error(`прокси ${serverOf(proxy)} недоступен: ${networkReason(error)}`)
  }
}

type Target = { host: string; port: number }

async function askSocks(socket: Socket, { host, port, login }: ParsedProxy, destination: Target) {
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
    throw new Error(/authentication/i.test(reason) ? WRONG_LOGIN : `прокси не открыл соединение: ${reason}`)
  }
}

async function askHttp(socket: Socket, proxy: ParsedProxy, target: Target) {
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
export async function dial(proxy: ParsedProxy, target: Target): Promise<Socket> {
  const socket = await connectToProxy(proxy)
  try {
    await (proxy.kind === 'socks5' ? askSocks : askHttp)(socket, proxy, target)
    return socket
  } catch (error) {
    socket.destroy()
    throw error
  }
}
