import { createConnection } from 'node:net'

/** A daemon that is busy accepts late, but it lives. */
const PROBE_MS = 1000

/** Whether a process listens on the socket. */
export function isServed(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = createConnection(path)
    const answer = (served: boolean) => {
      clearTimeout(timer)
      socket.destroy()
      resolve(served)
    }
    const timer = setTimeout(() => answer(true), PROBE_MS)
    socket.once('connect', () => answer(true))
    socket.once('error', () => answer(false))
  })
}
