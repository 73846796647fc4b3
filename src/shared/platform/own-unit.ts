import { setTimeout as pause } from 'node:timers/promises'
import { settledWithin } from '#shared/base'
import { defaultDeps } from './deps.ts'
import type { PlatformDeps } from './types.ts'

/** What the desktop, or a terminal window in it, has systemd make for each program that it starts. */
const PROGRAM_UNIT = /\/user@\d+\.service\/(?:.+\/)?(?:app|\w+-spawn)-[^/]+\.(?:scope|service)$/m

/** Whoever starts the process waits for it meanwhile. */
const MOVE_MS = 1000
const MOVE_POLL_MS = 10

/**
 * Moves this process, and all that it will start, out of the application's systemd unit into one of its own. When the
 * kernel kills one process of a unit for want of memory, such as an agent's test run or a page of the browser, systemd
 * ends all others: the unit of its own says that they go on. Without such a systemd everything stays as it is.
 */
export async function leaveProgramUnit(
  { run, readTextSync }: Pick<PlatformDeps, 'run' | 'readTextSync'> = defaultDeps,
  pid = process.pid,
): Promise<void> {
  const unit = () => readTextSync(`/proc/${pid}/cgroup`) ?? '' // other systems have no such file
  const before = unit()
  if (!PROGRAM_UNIT.test(before)) return
  const move = async () => {
    const manager = ['org.freedesktop.systemd1', '/org/freedesktop/systemd1', 'org.freedesktop.systemd1.Manager']
    const scope = ['StartTransientUnit', 'ssa(sv)a(sa(sv))', `app-yeltocode-${pid}.scope`, 'fail']
    const processes = ['PIDs', 'au', '1', String(pid)]
    const rules = ['OOMPolicy', 's', 'continue', 'CollectMode', 's', 'inactive-or-failed']
    const args = ['--user', 'call', ...manager, ...scope, '3', ...processes, ...rules, '0']
    if (!(await run('busctl', args, { timeoutMs: MOVE_MS }))) return
    const until = performance.now() + MOVE_MS
    while (unit() === before && performance.now() < until) await pause(MOVE_POLL_MS)
  }
  await settledWithin(move(), MOVE_MS)
}
