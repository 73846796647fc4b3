import { vi } from 'vitest'

/** Vitest's own second is too short for files and processes on a busy machine. A passing test waits no longer for it. */
export const PATIENCE_MS = 30_000

const { waitFor } = vi
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options })
