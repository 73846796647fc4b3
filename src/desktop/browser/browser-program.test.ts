import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { findBrowser } from './browser-program.ts'

// Elsewhere browsers are not looked for on PATH.
test.runIf(process.platform === 'linux')('a browser from the snap store is passed by', () => {
  const folder = mkdtempSync(join(tmpdir(), 'browsers-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  vi.stubEnv('YELTO_BROWSER_PATH', undefined)
  vi.stubEnv('PATH', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  const program = (name: string, text: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
  program('snap', '')
  symlinkSync(join(folder, 'snap'), join(folder, 'chromium'))
  program('chromium-browser', 'exec /snap/bin/chromium "$@"')
  expect(findBrowser).toThrow('из snap')
  program('google-chrome', '')
  expect(findBrowser()).toBe(join(folder, 'google-chrome'))
})
