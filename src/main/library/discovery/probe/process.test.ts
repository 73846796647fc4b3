import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import type { ProbeRequest } from './probe.ts'
import { createProbe } from './process.ts'

test('a probe that is held up is ended all the same', async () => {
  const dist = mkdtempSync(join(tmpdir(), 'probe-process-'))
  onTestFinished(() => removeFolder(dist))
  const begun = join(dist, 'pid')
  const script = `process.once('message', () => {
    require('node:fs').writeFileSync(${JSON.stringify(begun)}, String(process.pid))
    for (;;);
  })`
  writeFileSync(join(dist, 'mcp-probe.js'), script)
  const stop = new AbortController()
  const ended = vi.fn()
  createProbe(dist)({} as ProbeRequest, stop.signal).catch(ended)
  const pid = await vi.waitUntil(() => existsSync(begun) && Number(readFileSync(begun, 'utf8')), 10_000)

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  stop.abort()
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(5000)
    expect(ended).toHaveBeenCalled()
  }, 10_000)
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow(), 10_000)
})
