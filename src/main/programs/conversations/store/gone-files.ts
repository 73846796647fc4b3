import { lstat, readdir, stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { SESSION_STORES } from '#main/programs/sessions'
import { isMissing } from '#shared/platform'
import type { LinkEntry } from '#shared/programs/conversations'

/** Looks for the session's file, whatever path the entry remembers. */
export type Locate = (entry: LinkEntry) => Promise<string | undefined> | undefined

/** Whether the file is gone from a store that is there. One on a disk that is not mounted may come back. */
async function isGone(path: string): Promise<boolean> {
  const isAway = await lstat(path).then(() => false, isMissing)
  if (!isAway) return false
  // The programs also remove the folder when its last session goes.
  const folder = dirname(path)
  const beside: string[] = await readdir(dirname(folder)).catch(() => [])
  if (!beside.includes(basename(folder))) return beside.length > 0
  return stat(folder).then(
    () => true,
    () => false, // a link that leads nowhere
  )
}

/**
 * The entry with what a look at its file tells; the same one when that is nothing new. A session without a path has no
 * file before its first message.
 */
export async function lookedFor(entry: LinkEntry, locate: Locate, now: number, cutOff: number): Promise<LinkEntry> {
  const { missingSince, ...present } = entry
  const hasFile = present.path ? !(await isGone(present.path)) : !SESSION_STORES[entry.provider]?.locateForPane
  if (hasFile) return missingSince ? present : entry
  if (!missingSince) return { ...entry, missingSince: now }
  // Its project may have moved.
  const path = missingSince < cutOff ? await locate(entry) : undefined
  return path ? { ...present, path } : entry
}
