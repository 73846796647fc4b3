import { rmSync } from 'node:fs'

const PAUSE_MS = 50
/** half a minute; a test may have stopped the clock */
const TRIES = 600
const nothing = new Int32Array(new SharedArrayBuffer(Int32Array.BYTES_PER_ELEMENT))

/**
 * A program that is on its way out still writes, also into folders that were just emptied. The retries that `rmSync` has
 * of its own don't empty them again.
 */
export function removeFolder(folder: string): void {
  for (let left = TRIES; ; left--) {
    try {
      rmSync(folder, { recursive: true, force: true })
      return
    } catch (error) {
      if (left === 0) throw error
    }
    Atomics.wait(nothing, 0, 0, PAUSE_MS)
  }
}
