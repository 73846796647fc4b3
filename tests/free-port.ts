import { once } from 'node:events'
import { createServer } from 'node:net'

/** Below the ports that the system hands out: one of those could be given away before a program has taken it. */
const PORTS = { first: 12_000, count: 20_000, apart: 20 }
let portsTried = 0

/** Processes that run side by side look in different places. */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = PORTS.first + ((process.pid * PORTS.apart + portsTried++) % PORTS.count)
    const server = createServer().listen(port, '127.0.0.1')
    try {
      await once(server, 'listening')
    } catch {
      continue // taken
    }
    await once(server.close(), 'close')
    return port
  }
}
