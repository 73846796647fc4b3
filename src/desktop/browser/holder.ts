import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { readStat } from '#shared/platform'

/** The process that a lock file or pid file names. */
export interface Holder {
  pid: number
  /** Tells the holder from a later process that got the same pid. */
  startedAt: string
}

function startOf(pid: number): string {
  try {
    if (process.platform === 'linux') {
      const stat = readStat(readFileSync(`/proc/${pid}/stat`, 'utf8'))
      return stat && !stat.ended ? stat.startedAt : ''
    }
    // `ps` writes in the language and time zone of whoever asks.
    if (process.platform === 'darwin')
      return execFileSync('ps', ['-o', 'lstart=', '-p', String(pid)], {
        env: { ...process.env, LC_ALL: 'C', TZ: 'UTC' },
      })
        .toString()
        .trim()
  } catch {
    // No such process.
  }
  return ''
}

export const holderOf = (pid: number): Holder => ({ pid, startedAt: startOf(pid) })

export function isAlive({ pid, startedAt }: Holder): boolean {
  try {
    process.kill(pid, 0)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ESRCH') return false
  }
  return startOf(pid) === startedAt
}

export function readHolder<T extends Holder>(file: string): T | undefined {
  try {
    const holder = JSON.parse(readFileSync(file, 'utf8'))
    return typeof holder?.pid === 'number' ? holder : undefined
  } catch {
    return
  }
}
