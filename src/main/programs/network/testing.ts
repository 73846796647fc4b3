// Real peers for tests and benchmarks of the routes.

import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import { connect } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { closeServer, listenOn, PROXY_EXIT } from '#main/base/http/testing'

export const PROXY_PASSWORD = 'p@ss/w0rd-секрет'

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
