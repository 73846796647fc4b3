import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:net'

const TRIES = 20

/** For a program that is started with it. One that systems hand out could be given away before the program has taken it. */
export async function freePort(): Promise<number> {
  for (let tries = 0; ; tries++) {
    const server = createServer().listen(tries < TRIES ? randomInt(20_000, 32_000) : 0, '127.0.0.1')
    try {
      await once(server, 'listening')
    } catch (error) {
      if (tries < TRIES) continue // taken
      throw error
    }
    const { port } = server.address() as { port: number }
    await once(server.close(), 'close')
    return port
  }
}
