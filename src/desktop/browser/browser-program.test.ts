import { type ChildProcess, spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { findBrowser, passToUsersBrowser } from './browser-program.ts'

vi.mock('node:child_process', { spy: true })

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

test('links and documents that macOS brings to our browser go to the user’s own, and its start pages nowhere', () => {
  const open = vi.mocked(spawn).mockImplementation(() => new EventEmitter() as ChildProcess)
  const program = '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'
  const passed = ['https://example.com/a?b=1', 'file:///Users/anna/report.html']
  for (const address of ['chrome://newtab/', 'about:blank', '', ...passed]) passToUsersBrowser(program, address)
  expect(open.mock.calls.map(([, args]) => args)).toEqual(
    passed.map((address) => ['-n', '-a', '/Applications/Google Chrome.app', '--args', address]),
  )
})
