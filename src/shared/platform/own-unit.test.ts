import { expect, test, vi } from 'vitest'
import { leaveProgramUnit } from './own-unit.ts'

const manager = '0::/user.slice/user-1000.slice/user@1000.service/app.slice'

test.each([
  ['an application of the desktop', `${manager}/app-gnome-yeltocode-77.scope`, true],
  ['one that the desktop runs as a service', `${manager}/app-yeltocode@autostart.service`, true],
  ['a shell in a terminal window', `${manager}/app-org.gnome.Terminal.slice/vte-spawn-1f-2e.scope`, true],
  ['a unit that the user made, perhaps with limits', `${manager}/run-r1f2e.scope`, false],
  ['a login without a desktop', '0::/user.slice/user-1000.slice/session-2.scope', false],
  ['a system without units', '0::/', false],
])('%s: %s is left: %s', async (_, unit, leaves) => {
  let group = `${unit}\n`
  const run = vi.fn(async (_file: string, args: readonly string[]) => {
    expect(args.join(' ')).toContain(' PIDs au 1 42 OOMPolicy s continue ')
    // The answer only says that the move has been ordered.
    setTimeout(() => (group = `${manager}/app-yeltocode-42.scope\n`), 30)
    return 'o "/org/freedesktop/systemd1/job/7"\n'
  })
  await leaveProgramUnit({ run, readTextSync: () => group }, 42)
  expect(run).toHaveBeenCalledTimes(Number(leaves))
  expect(group.includes('app-yeltocode-42')).toBe(leaves)
})

test('a systemd that refuses, or never answers, holds up nothing', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  try {
    const readTextSync = () => `${manager}/app-yeltocode-1.scope`
    await leaveProgramUnit({ run: async () => '', readTextSync })
    for (const run of [() => new Promise<string>(() => {}), async () => 'o "/job"']) {
      const left = leaveProgramUnit({ run, readTextSync })
      await vi.advanceTimersByTimeAsync(2000)
      await left
    }
  } finally {
    vi.useRealTimers()
  }
})
