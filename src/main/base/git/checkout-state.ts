import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { gitDirOf } from './repository.ts'

/** The git of a run that crashed may still be writing a checkout; one that began this long ago is dead. */
const CHECKOUT_MS = 120_000

/** Git locks a new worktree until it has all files. In half a one, those that are missing would count as deleted. */
export async function checkoutState(worktree: string): Promise<'whole' | 'underway' | 'dead'> {
  const gitDir = await gitDirOf(worktree).catch(() => '')
  const lock = join(gitDir, 'locked')
  const reason = gitDir && (await readFile(lock, 'utf8').catch(() => ''))
  if (!reason.startsWith('initializing')) return 'whole'
  const begun = await stat(lock).then(
    ({ mtimeMs }) => mtimeMs,
    () => Date.now(), // it has just ended
  )
  return Math.abs(Date.now() - begun) > CHECKOUT_MS ? 'dead' : 'underway'
}
