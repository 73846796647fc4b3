import { stat } from 'node:fs/promises'
import { objectOrEmpty, parsedOrNothing, sameFolder } from '#shared/base'
import { readRange, readTailText } from '../scan.ts'
import type { SessionStore } from '../types.ts'
import { parseMeta } from './format.ts'
import { HEAD_BYTES_MAX, rolloutsOf } from './rollouts.ts'

const TAIL_BYTES = 4_194_304
const TURN = '"type":"turn_context"'

/** By "/cd" and "/worktree" the conversation goes on in a fork, which begins in the other folder. */
export const codexMovedTo: SessionStore['movedTo'] = async (sessionId, { home, cwd }) => {
  const files = await rolloutsOf(home, sessionId)
  const [first, path = first] = [files[0], files.at(-1)]
  const began = first && parseMeta(await readRange(first, 0, HEAD_BYTES_MAX))?.cwd
  if (!path || !began || sameFolder(began, cwd)) return undefined
  const { text } = await readTailText(path, (await stat(path)).size, TAIL_BYTES)
  const turn = parsedOrNothing(text.split('\n').findLast((line) => line.includes(TURN)) ?? '')
  const { cwd: last = began } = objectOrEmpty(objectOrEmpty(turn).payload)
  return last === began ? began : undefined
}
