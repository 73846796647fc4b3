// For files that follow each other in a process: the next one finds the packages loaded, and nothing else of the last.
import { afterAll, vi } from 'vitest'

const before = { ...process.env }
afterAll(() => {
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
  vi.useRealTimers()
  vi.resetModules()
  for (const name of Object.keys(process.env)) if (!(name in before)) delete process.env[name]
  Object.assign(process.env, before)
})
