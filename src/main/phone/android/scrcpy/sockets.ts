import { once } from 'node:events'
import { connect, type Socket } from 'node:net'
import { addAbortSignal } from 'node:stream'
import { setTimeout as pause } from 'node:timers/promises'

const FIRST_BYTE_MS = 1500
const RETRY_MS = 100

/** What arrives first, or nothing when the connection closes or stays silent. */
function firstPiece(sock: Socket): Promise<Buffer | undefined> {
  return new Promise((resolve) => {
    // One more turn: on a busy machine the byte may lie there unread when the time is up.
    const timer = setTimeout(() => setImmediate(() => sock.isPaused() || sock.destroy()), FIRST_BYTE_MS)
    sock.on('error', () => {}) // it closes too
    sock.once('close', () => resolve(undefined))
    sock.once('data', (piece) => {
      clearTimeout(timer)
      sock.pause()
      resolve(piece)
    })
  })
}

/**
 * adb accepts connections before the server on the phone does, so only its first byte tells that it is there. Answers
 * the paused socket and what came after that byte. The signal ends the attempts, and later the connection.
 */
export async function connectVideo(
  port: number,
  attempts: number,
  signal: AbortSignal,
): Promise<{ sock: Socket; rest: Buffer }> {
  for (let attempt = 0; attempt < attempts && !signal.aborted; attempt++) {
    const sock = addAbortSignal(signal, connect(port, '127.0.0.1'))
    const piece = await firstPiece(sock)
    if (piece) return { sock, rest: piece.subarray(1) }
    await pause(RETRY_MS)
  }
  throw new Error('scrcpy-server не ответил')
}

export async function connectControl(port: number, signal: AbortSignal): Promise<Socket> {
  const sock = addAbortSignal(signal, connect({ port, host: '127.0.0.1', noDelay: true }))
  await once(sock, 'connect')
  return sock
}
