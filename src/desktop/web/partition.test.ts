import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Clipboard } from '../types.ts'
import { type ProcessDeps, startWebProcess, type WebProcess } from './process.ts'
import { createSealedPartition, NO_HANDLERS } from './sealed.ts'

vi.mock('./process.ts', () => ({ startWebProcess: vi.fn() }))

test('a browser that dies while its first page opens is started anew for the next one', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const gone = (..._: unknown[]) => Promise.reject(new Error('the browser is gone'))
  vi.mocked(startWebProcess).mockImplementation(async ({ onExit }: ProcessDeps) => {
    return { openPage: () => gone(onExit()) } as unknown as WebProcess
  })
  const partition = createSealedPartition({
    folder: mkdtempSync(join(tmpdir(), 'partition-')),
    scaleFactor: () => 1,
    clipboard: {} as Clipboard,
  })
  for (const starts of [1, 2]) {
    const view = partition.createView(NO_HANDLERS)
    await vi.waitFor(() => expect(view.isClosed()).toBe(true))
    expect(startWebProcess).toHaveBeenCalledTimes(starts)
  }
})
