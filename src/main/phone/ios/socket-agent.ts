import { Agent, type ClientRequestArgs } from 'node:http'
import type { Socket } from 'node:net'
import type { Duplex } from 'node:stream'

/** Given along with an error, in whose case the socket isn't looked at. */
const NO_SOCKET = undefined as never

/** Lets Node's HTTP client speak over sockets that `open` brings, wherever a request says that it goes. */
export class SocketAgent extends Agent {
  readonly #open: () => Promise<Socket>
  #destroyed = false

  constructor(open: () => Promise<Socket>) {
    super({ keepAlive: true, keepAliveMsecs: 15_000, maxSockets: 4 })
    this.#open = open
  }

  override createConnection(_: ClientRequestArgs, done?: (error: Error | null, socket: Duplex) => void): undefined {
    this.#open().then(
      (socket) => {
        if (this.#destroyed) socket.destroy()
        done?.(null, socket)
      },
      (error: Error) => done?.(error, NO_SOCKET),
    )
  }

  override destroy(): void {
    this.#destroyed = true
    super.destroy()
  }
}
