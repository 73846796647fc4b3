import { stat } from 'node:fs/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { requireDisk } from './working-folder.ts'

vi.mock('node:fs/promises', { spy: true })

test('a disk that keeps silent is told of, and looked at once', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  vi.mocked(stat).mockReturnValueOnce(new Promise(() => {}))
  const refused = [1, 2].map(() => expect(requireDisk('/away')).rejects.toThrow('/away не отвечает'))
  for (const folder of ['/', '/no-such-folder']) await requireDisk(folder)
  await vi.advanceTimersByTimeAsync(15_000)
  await Promise.all(refused)
  await expect(requireDisk('/away')).rejects.toThrow('/away не отвечает')
  expect(vi.mocked(stat).mock.calls).toEqual([['/away'], ['/'], ['/no-such-folder']])
})
