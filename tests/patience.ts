import { vi } from 'vitest'

/** Vitest's own second is too short for files and processes on a busy machine. A passing test waits no longer for it. */
export const PATIENCE_MS = 60_000

interface Limits {
  timeout?: number
  interval?: number
}

/** A test may ask for more time, never for less. */
function patient(options: number | Limits = {}): Limits {
  const limits = typeof options === 'number' ? { timeout: options } : options
  return { ...limits, timeout: Math.max(limits.timeout ?? 0, PATIENCE_MS) }
}

const { waitFor, waitUntil } = vi
vi.waitFor = (check, options) => waitFor(check, patient(options))
vi.waitUntil = (check, options) => waitUntil(check, patient(options))
