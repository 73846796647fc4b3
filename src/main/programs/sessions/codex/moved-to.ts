import { stat } from 'node:fs/promises'
import { idOrNothing, objectOrEmpty, parsedOrNothing, sameFolder } from '#shared/base'
import { readRange, readTailText } from '../scan.ts'
import type { SessionStore } from '../types.ts'
import { parseMeta } from './format.ts'
import { HEAD_BYTES_MAX, rolloutsOf } from './rollouts.ts'

const TAIL_BYTES = 4_194_304
const TURN = '"type":"turn_context"'

/** Where the last turn worked, as the session's file tells. */
async function lastFolderIn(path: string): Promise<string | undefined> {
  const { text } = await readTailText(path, (await stat(path)).size, TAIL_BYTES)
  const turn = parsedOrNothing(text.split('\n').findLast((line) => line.includes(TURN)) ?? '')
  return idOrNothing(objectOrEmpty(objectOrEmpty(turn).payload).cwd)
}

const firstFolderIn = async (path: string) => parseMeta(await readRange(path, 0, HEAD_BYTES_MAX))?.cwd

export const codexFolderOf: SessionStore['folderOf'] = async (sessionId, home) => {
  const path = (await rolloutsOf(home, sessionId)).at(-1)
  return path && ((await lastFolderIn(path)) ?? (await firstFolderIn(path)))
}

/** By "/cd" and "/worktree" the conversation goes on in a fork, which begins in the other folder. */
export const codexMovedTo: SessionStore['movedTo'] = async (sessionId, { home, cwd }) => {
  const files = await rolloutsOf(home, sessionId)
  const [first, path = first] = [files[0], files.at(-1)]
  const began = first && (await firstFolderIn(first))
  if (!path || !began || sameFolder(began, cwd)) return undefined
  const last = (await lastFolderIn(path)) ?? began
  return last === began ? began : undefined
}
