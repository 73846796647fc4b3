import { realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { expect, onTestFinished, test, vi } from 'vitest'
import { platform } from '#shared/platform'
import { isCommitting, untilCommitted } from './git-turn.ts'

test.each([
  ['a release', undefined, 1],
  ['the merge of a task', 600_000, 9],
])(
  'a commit whose text stays open for hours holds up only the first step that would move its branch: %s',
  async (_, longest, minutes) => {
    const folder = realpathSync(tmpdir())
    const commit = { pid: minutes, ppid: 1, group: 7, terminal: 'pts/1', foreground: 7, stopped: false, name: 'git' }
    const processes = vi.spyOn(platform, 'runningProcesses').mockResolvedValue([commit])
    vi.spyOn(platform, 'processCommandLine').mockResolvedValue('git commit -v')
    const looks = vi.spyOn(platform, 'workingFolder').mockResolvedValue(folder)
    vi.useFakeTimers({ toFake: ['Date'] })
    onTestFinished(() => {
      vi.useRealTimers()
      vi.restoreAllMocks()
    })
    const ended = vi.fn()
    const begun = Date.now()
    const first = untilCommitted(folder, longest).then(ended)
    await vi.waitUntil(() => looks.mock.calls.length > 1, 20_000)
    expect(ended).not.toHaveBeenCalled()
    vi.setSystemTime(begun + minutes * 60_000)
    looks.mockClear()
    await vi.waitUntil(() => looks.mock.calls.length > 1, 20_000)
    expect(ended).not.toHaveBeenCalled()
    vi.setSystemTime(begun + (minutes + 2) * 60_000)
    await first
    looks.mockClear()
    await untilCommitted(folder, longest)
    expect(looks).toHaveBeenCalledTimes(1)
    // A later commit may get the same number of a process.
    processes.mockResolvedValueOnce([])
    expect([await isCommitting(folder, longest), await isCommitting(folder, longest)]).toEqual([false, true])
    // Each kind of step has its own patience.
    vi.setSystemTime(Date.now() + 2 * 60_000)
    expect(await isCommitting(folder, longest ? undefined : 600_000)).toBe(true)
  },
)
