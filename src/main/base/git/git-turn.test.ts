import { realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { expect, onTestFinished, test, vi } from 'vitest'
import { platform } from '#shared/platform'
import { untilCommitted } from './git-turn.ts'

test('a commit whose text stays open for hours holds up only the first of the steps that would move its branch', async () => {
  const folder = realpathSync(tmpdir())
  const commit = { pid: 7, ppid: 1, group: 7, terminal: 'pts/1', foreground: 7, stopped: false, name: 'git' }
  vi.spyOn(platform, 'runningProcesses').mockResolvedValue([commit])
  vi.spyOn(platform, 'processCommandLine').mockResolvedValue('git commit -v')
  const looks = vi.spyOn(platform, 'workingFolder').mockResolvedValue(folder)
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const ended = vi.fn()
  const first = untilCommitted(folder).then(ended)
  await vi.waitUntil(() => looks.mock.calls.length > 1, 20_000)
  expect(ended).not.toHaveBeenCalled()
  vi.setSystemTime(Date.now() + 10 * 60_000)
  await first
  looks.mockClear()
  await untilCommitted(folder)
  expect(looks).toHaveBeenCalledTimes(1)
})
