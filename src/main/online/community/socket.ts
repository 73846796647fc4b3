import type { Socket } from 'node:net'
import type { WebSocket } from 'ws'
import { connectToService, networkReason } from '#main/base/http'
import { objectOnly, parsedOrNothing } from '#shared/base'

/** So long the service may take to answer. */
export const ANSWER_MS = 15_000
/** More than a page of long messages; a peer that sends more is broken. */
const LONGEST_FRAME = 4 * 1024 * 1024
/** What the pages can take in a second. A short frame costs them as much as one of `LEAST` bytes. */
const MOST_PER_SECOND = 4 * 1024 * 1024
const LEAST = 2048
/** After such a silence the system asks whether the other side is still there. */
const KEEP_ALIVE_MS = 60_000
/** The protocol's records are flat. A million open brackets would hold up the parser for seconds. */
const DEEPEST = 64

/** What comes faster waits at the service, not in the memory of this computer. */
function holdBackFloods(socket: WebSocket) {
  let heard = 0
  socket.on('message', (data: Buffer) => {
    if (heard === 0) {
      const nextSecond = () => {
        heard = 0
        socket.resume()
      }
      setTimeout(nextSecond, 1000).unref()
    }
    heard += Math.max(data.length, LEAST)
    if (heard > MOST_PER_SECOND) socket.pause()
  })
}

/** A socket that is being opened. Rejects when that can't even be tried. */
export async function openSocket(address: string): Promise<WebSocket> {
  if (!URL.canParse(address)) throw new Error('Неверный адрес сервера')
  // Each start asks for a pass, and whoever isn't signed in gets none.
  const { WebSocket } = await import('ws')
  const bySystemProxy = await connectToService(address).catch((error) => {
    throw new Error(`Нет связи с сервером: ${networkReason(error)}`)
  })
  let socket: WebSocket
  try {
    socket = new WebSocket(address, {
      maxPayload: LONGEST_FRAME,
      handshakeTimeout: ANSWER_MS,
      // Keys have their turn between two messages.
      allowSynchronousEvents: false,
      createConnection: bySystemProxy && (() => bySystemProxy),
    })
  } catch {
    bySystemProxy?.destroy()
    throw new Error('Неверный адрес сервера')
  }
  // The close that follows says all; without a listener the process would end.
  socket.on('error', () => {})
  socket.on('upgrade', ({ socket: connection }: { socket: Socket }) => connection.setKeepAlive(true, KEEP_ALIVE_MS))
  holdBackFloods(socket)
  return socket
}

/** Ends a connection whose other side is gone, as after a change of networks. */
export function endIfDead(socket: WebSocket): void {
  const settle = () => {
    clearTimeout(timer)
    socket.off('pong', settle).off('close', settle)
  }
  const timer = setTimeout(() => socket.terminate(), ANSWER_MS)
  socket.on('pong', settle).on('close', settle)
  socket.ping()
}

function isTooDeep(json: string): boolean {
  let depth = 0
  let isQuoted = false
  for (let at = 0; at < json.length; at++) {
    const character = json[at]
    if (isQuoted) {
      if (character === '\\') at++
      else if (character === '"') isQuoted = false
    } else if (character === '"') isQuoted = true
    else if (character === '{' || character === '[') {
      if (++depth > DEEPEST) return true
    } else if (character === '}' || character === ']') depth--
  }
  return false
}

/** Undefined for what is no frame. */
export function parseFrame(json: string): Record<string, unknown> | undefined {
  if (isTooDeep(json)) return undefined
  const frame = objectOnly(parsedOrNothing(json))
  return typeof frame?.t === 'string' ? frame : undefined
}
