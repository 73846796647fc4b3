// Real peers for tests and benchmarks of the routes.

import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { createServer, type RequestListener, type Server } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'

/** On loopback, but not among the addresses that go round a proxy. */
const TARGET_HOST = '127.0.0.2'
/** The test proxies go out from here, so a target can tell their requests from direct ones. */
export const PROXY_EXIT = '127.0.0.3'
export const PROXY_PASSWORD = 'p@ss/w0rd-секрет'

export async function listenOn(server: Server, host = '127.0.0.1'): Promise<number> {
  await once(server.listen(0, host), 'listening')
  return (server.address() as AddressInfo).port
}

export async function closeServer(server: Server): Promise<void> {
  const closed = once(server.close(), 'close')
  server.closeAllConnections()
  await closed
}

/** A web server that notes by which way each request came. */
export async function startTarget(answer: RequestListener = (_asked, response) => response.end('ответ цели')) {
  const seen: string[] = []
  const server = createServer((asked, response) => {
    seen.push(`${asked.socket.remoteAddress === PROXY_EXIT ? 'proxy' : 'direct'} ${asked.url}`)
    answer(asked, response)
  })
  return { url: `http://${TARGET_HOST}:${await listenOn(server, TARGET_HOST)}`, seen, close: () => closeServer(server) }
}

export const hasMicrosocks = (): boolean => !spawnSync('microsocks', ['-?']).error

/** Debian's microsocks with a password; it can be stopped and started again at the same address. */
export async function startSocks() {
  // An address of its own: there no outgoing connection takes the port while the proxy is stopped.
  const host = `127.1.${process.pid % 256}.${1 + Math.floor(Math.random() * 254)}`
  const finder = createServer()
  const port = await listenOn(finder, host)
  await closeServer(finder)
  let stop = async () => {}

  async function start() {
    const args = ['-i', host, '-p', String(port), '-u', 'anna', '-P', PROXY_PASSWORD, '-b', PROXY_EXIT]
    const child = spawn('microsocks', args, { stdio: 'ignore' })
    const ended = once(child, 'exit')
    stop = async () => {
      child.kill()
      await ended
    }
    for (let open = false; !open; await pause(10)) {
      if (child.exitCode !== null) throw new Error('microsocks did not start')
      const socket = connect(port, host)
      open = await once(socket, 'connect').then(Boolean, () => false)
      socket.destroy()
    }
  }

  await start()
  return { link: `socks5://anna:${encodeURIComponent(PROXY_PASSWORD)}@${host}:${port}`, start, stop: () => stop() }
}
