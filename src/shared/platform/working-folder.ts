import { existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { withDeadline } from '#shared/base'

/** Before a program starts in it: for a folder that is gone the system would blame the program. */
export function requireFolder(cwd: string): void {
  if (existsSync(cwd)) return
  throw new Error(`Рабочая папка не найдена: ${cwd}. Подключите её диск или верните её на прежнее место.`)
}

/** A sleeping disk takes some ten seconds to get up to speed. */
const DISK_MS = 15_000
/** One look at a folder at a time: while it waits, it keeps one of the few threads that do all file work of the process. */
const looks = new Map<string, Promise<void>>()

/**
 * Before synchronous calls on a project's folder: they would stop the whole process while its disk doesn't answer, such as one
 * behind a VPN that is down. The folder itself need not be there.
 */
export function requireDisk(folder: string): Promise<void> {
  const known = looks.get(folder)
  if (known) return known
  const end = () => void looks.delete(folder)
  const look = withDeadline(stat(folder).then(end, end), DISK_MS, () => {
    throw new Error(`Диск с папкой ${folder} не отвечает. Повторите, когда он вернётся.`)
  })
  looks.set(folder, look)
  return look
}

/** Those of the projects whose disks answer. One that doesn't must not keep the others waiting. */
export async function onAnsweringDisks<T extends { root: string }>(projects: readonly T[]): Promise<T[]> {
  const looks = await Promise.allSettled(projects.map(({ root }) => requireDisk(root)))
  return projects.filter((_, at) => looks[at]?.status === 'fulfilled')
}
