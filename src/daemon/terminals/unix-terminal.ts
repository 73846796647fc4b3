import { readSync, writeSync } from 'node:fs'
import type { ReadStream } from 'node:tty'

// Works around two faults of node-pty on macOS and Linux: it writes through the thread pool and spins
// while a program does not read, and it can lose what a program printed last.

/** A write that fails with EAGAIN is retried after this time. */
const INPUT_RETRY_MS = 5

/** Limits the last read (more than a terminal buffers): a printing background job cannot delay the exit. */
const MAX_LAST_OUTPUT = 256 * 1024

/** Types into the terminal behind a non-blocking descriptor, in order. */
export class TerminalInput {
  private waiting: Buffer[] = []
  private retry: NodeJS.Timeout | undefined
  private closed = false

  constructor(private readonly fd: number) {}

  write(data: string | Buffer): void {
    if (this.closed || data.length === 0) return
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

/**
 * Hands out what the program printed last before its terminal is closed. The event loop takes a hung-up terminal for
 * read to its end after any short read, and every read of a terminal is short; a paused stream loses still more.
 * `onEnd` comes right before the descriptor is closed.
 */
export function readToTheEnd(socket: ReadStream, fd: number, onEnd: () => void): void {
  const destroy = socket.destroy.bind(socket)
  socket.destroy = (error) => {
    socket.destroy = destroy
    while (socket.read() !== null) {} // emits what a paused stream holds
    for (const chunk of whatIsLeft(fd)) socket.emit('data', chunk)
    onEnd()
    return destroy(error)
  }
}

function* whatIsLeft(fd: number): Generator<string> {
  const buffer = Buffer.allocUnsafe(4096)
  for (let total = 0; total < MAX_LAST_OUTPUT; ) {
    let length = 0
    try {
      length = readSync(fd, buffer)
    } catch {} // EIO is the end; EAGAIN: a background program keeps the terminal, and is silent
    if (length === 0) return
    total += length
    yield buffer.toString('latin1', 0, length)
  }
}
