import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { platform } from '#shared/platform'
import { leftComputing } from './left-computing.ts'

vi.mock('node:timers/promises', () => ({ setTimeout: vi.fn() }))

const SECOND = 1000
const MINUTE = 60 * SECOND
/** The script that starts Codex, for instance, which itself is then in its group. */
const AGENT = { pid: 3, ppid: process.pid, group: 3, terminal: '', foreground: -1, stopped: false, name: 'node' }

test.each<
  [what: string, found: string[], mostWait: number, computedMs: (passed: number) => number | undefined, group?: number]
>([
  ['a training', ['node'], 2 * MINUTE, (passed) => MINUTE + 0.8 * passed],
  ['nothing', [], 0, () => undefined],
  ['a server that has built the project and rests', [], MINUTE / 4, (passed) => MINUTE + 0.02 * passed],
  ['a server that builds the last change on all cores', [], MINUTE / 2, (passed) => 8 * Math.min(passed, 5 * SECOND)],
  ['the agent itself, after a short turn', [], 0, (passed) => SECOND + passed, AGENT.group],
  ['a test run that soon ends', [], MINUTE, (passed) => (passed < 40 * SECOND ? MINUTE + passed : undefined)],
])('an agent is sent back only for what goes on computing: %s', async (_, found, mostWait, computedMs, group = 7) => {
  const system = platform as Required<typeof platform>
  const looks = [
    vi.spyOn(system, 'computingIn'),
    vi.spyOn(system, 'hasEnvironment').mockResolvedValue(true),
    vi.spyOn(system, 'runningProcesses').mockResolvedValue([AGENT]),
  ] as const
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => {
    for (const look of looks) look.mockRestore()
    vi.useRealTimers()
  })
  const begun = Date.now()
  vi.mocked(pause).mockImplementation(async (ms = 0) => void vi.setSystemTime(Date.now() + ms))
  looks[0].mockImplementation(async () => {
    const computed = computedMs(Date.now() - begun)
    return computed === undefined ? [] : [{ ...AGENT, pid: 7, ppid: 3, group, computedMs: computed }]
  })
  const tell = vi.fn()
  expect(await leftComputing('/copy', 'chat', new AbortController().signal, tell)).toEqual(found)
  expect(tell.mock.calls).toEqual(mostWait > 0 ? [[['node']]] : [])
  expect(Date.now() - begun).toBeLessThanOrEqual(mostWait)
})
