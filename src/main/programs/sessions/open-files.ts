import { execFile, spawnSync } from 'node:child_process'
import { readdirSync, readlinkSync, realpathSync } from 'node:fs'
import { forEachPaced } from '#main/base/timing'
import { platform } from '#shared/platform'

const LSOF_TIMEOUT_MS = 3000

const listed = (dir: string): string[] => {
  try {
    return readdirSync(dir)
  } catch {
    return [] // ended meanwhile, or another user's
  }
}

const otherProcesses = (): string[] =>
  listed('/proc').filter((name) => /^\d+$/.test(name) && name !== String(process.pid))

function holdsOpen(pid: string, path: string): boolean {
  return listed(`/proc/${pid}/fd`).some((fd) => {
    try {
      return readlinkSync(`/proc/${pid}/fd/${fd}`) === path
    } catch {
      return false // closed meanwhile
    }
  })
}

/** Without an answer in time it counts as open, which only puts off what was to be done. */
function openByLsof(path: string): boolean {
  const { stdout, error } = spawnSync('lsof', ['-t', '--', path], { timeout: LSOF_TIMEOUT_MS })
  return stdout?.length > 0 || (error as NodeJS.ErrnoException | undefined)?.code === 'ETIMEDOUT'
}

/**
 * Whether another process has the file open. It would go on writing into a file that was replaced, unseen; Windows
 * refuses to replace an open file by itself.
 */
export function isOpenElsewhereSync(path: string): boolean {
  if (platform.isWindows) return false
  if (platform.isMac) return openByLsof(path)
  const real = realpathSync(path)
  return otherProcesses().some((pid) => holdsOpen(pid, real))
}

/** As `isOpenElsewhereSync`, without holding up this process; undefined without an answer in time. `path` holds no links. */
export async function isOpenElsewhere(path: string): Promise<boolean | undefined> {
  if (platform.isWindows) return false
  if (platform.isMac) {
    return new Promise((resolve) => {
      execFile('lsof', ['-t', '--', path], { timeout: LSOF_TIMEOUT_MS }, (error, pids) =>
        resolve(pids !== '' || (error?.killed ? undefined : false)),
      )
    })
  }
  let open = false
  await forEachPaced(otherProcesses(), (pid) => {
    open ||= holdsOpen(pid, path)
  })
  return open
}
