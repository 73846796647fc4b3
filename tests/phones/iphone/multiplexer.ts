import { createServer, type Socket } from 'node:net'
import { build, parse } from 'plist'

export interface Way {
  id: number
  conn: 'USB' | 'Network'
  ip?: string
}

interface MultiplexerOptions {
  path: string
  udid: string
  /** Logs the request, and answers how the phone can be reached now. */
  ways(request: Record<string, unknown>): Way[]
  listens(port: number): boolean
  /** Takes the stream to a port. */
  serve(port: number, socket: Socket): void
}

function reply(socket: Socket, tag: number, answer: Parameters<typeof build>[0]): void {
  const text = Buffer.from(build(answer))
  const header = Buffer.alloc(16)
  for (const [at, field] of [16 + text.length, 1, 8, tag].entries()) header.writeUInt32LE(field, at * 4)
  // In two pieces that cut the header, as a busy system may deliver it.
  socket.write(header.subarray(0, 7))
  socket.write(Buffer.concat([header.subarray(7), text]))
}

/** A system's socket address: the length, the family, the port, and the address itself. */
const sockaddr = (ip: string) => Buffer.from([16, 2, 0, 0, ...ip.split('.').map(Number), 0, 0, 0, 0, 0, 0, 0, 0])

/** Apple's device multiplexer with one phone. */
export async function startMultiplexer({ path, udid, ways, listens, serve }: MultiplexerOptions) {
  const sockets = new Set<Socket>()
  const server = createServer((socket) => {
    sockets.add(socket)
    socket.on('close', () => sockets.delete(socket)).on('error', () => {})
    let held = Buffer.alloc(0)
    const read = (chunk: Buffer) => {
      held = Buffer.concat([held, chunk])
      if (held.length < 16 || held.length < held.readUInt32LE(0)) return
      socket.off('data', read)
      const tag = held.readUInt32LE(12)
      const request = parse(held.toString('utf8', 16)) as Record<string, unknown>
      const found = ways(request)
      if (request.MessageType === 'ListDevices') {
        const devices = found.map(({ id, conn, ip }) => ({
          DeviceID: id,
          MessageType: 'Attached',
          Properties: {
            ConnectionType: conn,
            DeviceID: id,
            SerialNumber: udid,
            ...(ip && { NetworkAddress: sockaddr(ip) }),
          },
        }))
        reply(socket, tag, { DeviceList: devices })
        return
      }
      const port = Number(request.PortNumber)
      const real = ((port & 0xff) << 8) | (port >> 8)
      const known = found.some(({ id }) => id === request.DeviceID)
      const code = known ? (listens(real) ? 0 : 3) : 2
      reply(socket, tag, { MessageType: 'Result', Number: code })
      if (code) socket.end()
      else serve(real, socket)
    }
    socket.on('data', read)
  })
  await new Promise<void>((resolve) => server.listen(path, resolve))
  return {
    cut() {
      for (const socket of sockets) socket.destroy()
    },
    stop() {
      for (const socket of sockets) socket.destroy()
      return new Promise((resolve) => server.close(resolve))
    },
  }
}
