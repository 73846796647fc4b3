import { get } from 'node:http'
import { connect } from 'node:net'
import { timeLimit } from '#shared/base'
import type { PortHealth } from '#shared/team/tasks'

const CONNECT_MS = 400
const HEALTH_MS = 1000
const MOST_BODY = 65_536

/** "localhost" leads to one or the other first, and there alone many dev servers listen, such as Vite's. */
const HOSTS = ['127.0.0.1', '::1']

const atAnyHost = async (probe: (host: string) => Promise<boolean>): Promise<boolean> =>
  (await Promise.all(HOSTS.map(probe))).includes(true)

/** Whether something listens. */
export const probePort = (port: number, signal: AbortSignal): Promise<boolean> =>
  atAnyHost((host) => listens(host, port, signal))

/** Whether the program answers as the project says it does when it is ready. */
export const probeHealth = (port: number, health: PortHealth, signal: AbortSignal): Promise<boolean> =>
  atAnyHost((host) => isHealthy(host, port, health, signal))

function listens(host: string, port: number, signal: AbortSignal): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect({ port, host, signal })
    const end = (answer: boolean) => {
      socket.destroy()
      resolve(answer)
    }
    socket.setTimeout(CONNECT_MS, () => end(false))
    socket.on('connect', () => end(true)).on('error', () => end(false))
  })
}

function isHealthy(host: string, port: number, health: PortHealth, signal: AbortSignal): Promise<boolean> {
  const { path, status, contains } = health
  return new Promise((resolve) => {
    const inTime = AbortSignal.any([signal, timeLimit(HEALTH_MS)])
    // As an address, since a path may hold letters that a request must not.
    const address = new URL(`http://localhost:${port}${path}`)
    const request = get(address, { hostname: host, agent: false, signal: inTime }, (response) => {
      const end = (answer: boolean) => {
        resolve(answer)
        request.destroy()
      }
      response.on('error', () => end(false))
      if (response.statusCode !== status) return end(false)
      if (contains === undefined) return end(true)
      const pieces: Buffer[] = []
      let size = 0
      response.on('data', (piece: Buffer) => {
        size += piece.length
        if (size > MOST_BODY) end(false)
        else pieces.push(piece)
      })
      response.on('end', () => end(Buffer.concat(pieces).toString().includes(contains)))
    })
    request.on('error', () => resolve(false))
  })
}
