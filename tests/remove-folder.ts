import { rmSync } from 'node:fs'

const LEAVE_MS = 30_000
const PAUSE_MS = 50
const nothing = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT))

/** A program that is on its way out still writes, also into folders that were just emptied. */
export function removeFolder(folder: string): void {
  const end = Date.now() + LEAVE_MS
  for (;;) {
    try {
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
      return
    } catch (error) {
      if (Date.now() > end) throw error
    }
    Atomics.wait(nothing, 0, 0, PAUSE_MS)
  }
}
