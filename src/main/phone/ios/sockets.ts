import { once } from 'node:events'
import { connect, type Socket } from 'node:net'
import { withDeadline } from '#shared/base'

/** The socket as soon as it is connected; a failed or late one is closed. */
export async function opened(socket: Socket, timeoutMs: number, lateText: string): Promise<Socket> {
  const late = () => {
    throw new Error(lateText)
  }
  try {
    await withDeadline(once(socket, 'connect'), timeoutMs, late)
    return socket
  } catch (error) {
    socket.destroy()
    throw error
  }
}

export const tcpConnect = (host: string, port: number, timeoutMs: number): Promise<Socket> =>
  opened(connect({ host, port, noDelay: true }), timeoutMs, `${host}:${port} не отвечает`)
