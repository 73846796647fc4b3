// Servers for tests, which tell by which way a request came.

import { execFileSync, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync } from 'node:fs'
import { createServer, type RequestListener, type Server } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import { removeFolder } from '../../../../tests/remove-folder.ts'

/** On loopback, but not among the addresses that go round a proxy. */
const TARGET_HOST = '127.0.0.2'
/** The test proxies go out from here, so a target can tell their requests from direct ones. */
export const PROXY_EXIT = '127.0.0.3'

export async function listenOn(server: Server, host = '127.0.0.1'): Promise<number> {
  await once(server.listen(0, host), 'listening')
  return (server.address() as AddressInfo).port
}

export async function closeServer(server: Server): Promise<void> {
  const closed = once(server.close(), 'close')
  server.closeAllConnections()
  await closed
}

export const hasOpenSsl = () => !spawnSync('openssl', ['version']).error

/** For an https server on this machine; no authority has signed it. */
export function makeCertificate() {
  const folder = mkdtempSync(join(tmpdir(), 'certificate-'))
  const [key, cert] = [join(folder, 'key'), join(folder, 'cert')]
  const wanted = ['-x509', '-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=localhost']
  execFileSync('openssl', ['req', ...wanted, '-keyout', key, '-out', cert], { stdio: 'ignore' })
  const made = { key: readFileSync(key), cert: readFileSync(cert) }
  removeFolder(folder)
  return made
}

/** A web server that notes by which way each request came. */
export async function startTarget(
  answer: RequestListener = (_asked, response) => response.end('ответ цели'),
  host = TARGET_HOST,
) {
  const seen: string[] = []
  const server = createServer((asked, response) => {
    seen.push(`${asked.socket.remoteAddress === PROXY_EXIT ? 'proxy' : 'direct'} ${asked.url}`)
    answer(asked, response)
  })
  return { url: `http://${host}:${await listenOn(server, host)}`, seen, close: () => closeServer(server) }
}

/** An HTTP proxy that leads to this target whatever it is asked for. */
export async function startProxyTo(target: string) {
  const { hostname, port } = new URL(target)
  const asked: string[] = []
  const connections: Duplex[] = []
  const proxy = createServer().on('connect', ({ url }, client) => {
    asked.push(url!)
    client.write('HTTP/1.1 200 OK\r\n\r\n')
    const socket = connect(Number(port), hostname)
    client.pipe(socket).pipe(client)
    connections.push(client, socket)
  })
  const close = async () => {
    for (const connection of connections) connection.destroy()
    await closeServer(proxy)
  }
  return { link: `http://127.0.0.1:${await listenOn(proxy)}`, asked, close }
}
