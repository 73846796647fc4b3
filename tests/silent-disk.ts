import { readdir, realpath, stat } from 'node:fs/promises'
import { onTestFinished, vi } from 'vitest'

type Call = (path: string, options?: object) => Promise<unknown>

/**
 * Has the disk with this folder answer nothing, like one behind a VPN that is down, and gives the test the clock for its
 * deadlines. For tests with `vi.mock('node:fs/promises', { spy: true })`.
 */
export async function silenceDisk(folder: string) {
  const files = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises')
  const calls = { readdir, realpath, stat }
  for (const name of ['readdir', 'realpath', 'stat'] as const) {
    const call = vi.mocked(calls[name] as Call)
    const answer = files[name] as Call
    call.mockImplementation((path, options) =>
      String(path).startsWith(folder) ? new Promise(() => {}) : answer(path, options),
    )
    onTestFinished(() => void call.mockReset())
  }
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
}
