import { writeSync } from 'node:fs'
import type { ReadStream } from 'node:tty'

// What the pseudo-terminal package leaves to be wished for on macOS and Linux: it types through a thread pool and spins
// while a program does not read, and it drops what a program printed last when its output was paused at the end.

/** A program that does not read its input is asked again after this time. */
const INPUT_RETRY_MS = 5

/** A background program that keeps printing cannot hold the end of its terminal back for longer. */
const LAST_OUTPUT_MS = 200

/** Turns of the event loop without output after which the terminal counts as read to its end. */
const QUIET_TURNS = 3

/** Types into the terminal behind a non-blocking descriptor, in order. */
export class TerminalInput {
  private waiting: Buffer[] = []
  private retry: NodeJS.Timeout | undefined
  private closed = false

  constructor(private readonly fd: number) {}

  write(data: string): void {
    if (this.closed || !data) return
    this.waiting.push(Buffer.from(data))
    if (!this.retry) this.drain()
  }

  /** Must come before the descriptor is closed: its number may then belong to another pane. */
  close(): void {
    this.closed = true
    this.waiting = []
    clearTimeout(this.retry)
  }

  private drain(): void {
    this.retry = undefined
    while (this.waiting.length > 0) {
      const next = this.waiting[0]!
      try {
        const written = writeSync(this.fd, next)
        if (written < next.length) this.waiting[0] = next.subarray(written)
        else this.waiting.shift()
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'EAGAIN') {
          this.retry = setTimeout(() => this.drain(), INPUT_RETRY_MS)
        } else {
          this.close() // the program is gone
        }
        return
      }
    }
  }
}

/** Puts the reading of what the program printed last before the end of its terminal; `onEnd` comes right before it. */
export function readToTheEnd(socket: ReadStream, onEnd: () => void): void {
  const destroy = socket.destroy.bind(socket)
  const end = (error?: Error) => {
    onEnd()
    return destroy(error)
  }
  socket.destroy = (error) => {
    socket.destroy = end
    while (socket.read() !== null) {} // hands a paused stream's text to its listeners
    if (error) return end(error) // the usual end: the terminal itself says that nothing is left

    const deadline = performance.now() + LAST_OUTPUT_MS
    let quietTurns = 0
    socket.on('data', () => {
      quietTurns = 0
    })
    socket.resume()
    const turn = () => {
      if (socket.destroyed) return
      if (++quietTurns > QUIET_TURNS || performance.now() > deadline) end()
      else setImmediate(turn)
    }
    setImmediate(turn)
    return socket
  }
}
