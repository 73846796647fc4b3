import { objectOrEmpty } from '#shared/base'
import { readWithBackup, writeJsonAtomic } from '#shared/platform'

const DAY_MS = 86_400_000
/** After a longer absence, or with a wrong clock, everything seems to have been left for good. */
const AWAY_MS = 30 * DAY_MS
const REST_MS = 7 * DAY_MS

/**
 * Whether what seems to be old and nobody's may be removed today. `notes` is the file that tells when this was last asked.
 * `projectsLostAt`: what the unreadable list of projects named is nobody's until the user brings it back.
 */
export async function mayRemove(notes: string, projectsLostAt: number, now = Date.now()): Promise<boolean> {
  const { askedAt, restsUntil } = objectOrEmpty((await readWithBackup(notes)).value)
  const isNear = (time: unknown) => Math.abs(now - Number(time)) < AWAY_MS
  const until = isNear(askedAt) ? Number(restsUntil) || 0 : now + REST_MS
  await writeJsonAtomic(notes, { askedAt: now, restsUntil: until }, { backup: false })
  return now >= until && !isNear(projectsLostAt)
}
