import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { objectOrEmpty, parsedOrNothing, sameFolder } from '#shared/base'
import { isInside } from '#shared/platform'
import { readRange, readTailText } from '../scan.ts'
import type { SessionStore } from '../types.ts'
import { parseMeta } from './format.ts'
import { HEAD_BYTES_MAX, rolloutsOf } from './rollouts.ts'

const TAIL_BYTES = 4_194_304
const TURN = '"type":"turn_context"'
const MAX_FORKS = 20

/**
 * By "/cd" and "/worktree" the conversation goes on in a fork, which begins in the other folder. One without a turn has no
 * fork: it is known by the folder for worktrees.
 */
export const codexMovedTo: SessionStore['movedTo'] = async (sessionId, { home, cwd }) => {
  const beginningOf = async (id: string) => {
    const files = await rolloutsOf(home, id)
    const [first, path = first] = [files[0], files.at(-1)]
    return first && path ? { path, ...parseMeta(await readRange(first, 0, HEAD_BYTES_MAX)) } : undefined
  }
  const session = await beginningOf(sessionId)
  if (!session?.cwd || sameFolder(session.cwd, cwd)) return undefined
  const isWorktree = isInside(join(home, 'worktrees'), session.cwd)
  if (!isWorktree && !session.forked_from_id) return undefined

  const { text } = await readTailText(session.path, (await stat(session.path)).size, TAIL_BYTES)
  const turn = parsedOrNothing(text.split('\n').findLast((line) => line.includes(TURN)) ?? '')
  const { cwd: last = session.cwd } = objectOrEmpty(objectOrEmpty(turn).payload)
  if (last !== session.cwd) return undefined
  if (isWorktree || !session.forked_from_id) return session.cwd
  let from = await beginningOf(session.forked_from_id)
  for (let forks = 1; forks < MAX_FORKS && from?.forked_from_id && !sameFolder(from.cwd, cwd); forks++) {
    from = await beginningOf(from.forked_from_id)
  }
  return sameFolder(from?.cwd, cwd) ? session.cwd : undefined
}
