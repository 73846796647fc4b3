import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startEngine } from './engine.ts'

// Elsewhere browsers are not looked for on PATH.
test.runIf(process.platform === 'linux')('a browser that no program may steer makes way for the next one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'browsers-'))
  vi.stubEnv('YELTO_BROWSER_PATH', undefined)
  vi.stubEnv('PATH', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  const program = (name: string, text: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
  const refusing = `echo $$ > ${folder}/pid
    printf '\\nDevTools remote debugging is disallowed by the system admin.\\n' >&2
    exec /bin/sleep 600`
  program('chromium', refusing)
  program('google-chrome', 'exit 7')

  const claim = vi.fn(async () => undefined)
  const onExit = vi.fn()
  const start = () =>
    startEngine({
      dataFolder: folder,
      visible: true,
      first: { name: '1', title: '', backgroundColor: '' },
      holdWindow: () => claim,
      onExit,
      onStray() {},
    })
  await expect(start()).rejects.toThrow('google-chrome сразу завершился (код 7)')
  expect(onExit.mock.calls).toEqual([[{ code: 7, signal: null }]])
  expect(claim).toHaveBeenCalledOnce()
  expect(() => process.kill(Number(readFileSync(join(folder, 'pid'), 'utf8')), 0)).toThrow('ESRCH')

  program('google-chrome', refusing)
  await expect(start()).rejects.toThrow('Политика компании')
})
