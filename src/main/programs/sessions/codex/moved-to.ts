import { stat } from 'node:fs/promises'
import { idOrNothing, objectOrEmpty, parsedOrNothing, sameFolder } from '#shared/base'
import { readRange, readTailText } from '../scan.ts'
import type { SessionStore } from '../types.ts'
import { parseMeta } from './format.ts'
import { HEAD_BYTES_MAX, rolloutsOf } from './rollouts.ts'
import { recentCodexRollout } from './turns.ts'

const TAIL_BYTES = 4_194_304
/** Each pane that goes on is looked at, and hardly one has a profile that is gone. */
const PROFILE_TAIL_BYTES = 524_288
const TURN = '"type":"turn_context"'

/** What the last turn went by, as the session's file tells. */
async function lastTurnIn(path: string, bytes = TAIL_BYTES) {
  const { text } = await readTailText(path, (await stat(path)).size, bytes)
  const turn = parsedOrNothing(text.split('\n').findLast((line) => line.includes(TURN)) ?? '')
  return objectOrEmpty(objectOrEmpty(turn).payload)
}

const lastFolderIn = async (path: string) => idOrNothing((await lastTurnIn(path)).cwd)

/** The profile of permissions with which Codex is about to go on in the session. */
export async function codexProfileOf(sessionId: string, home: string): Promise<string | undefined> {
  const path = await recentCodexRollout(home, sessionId)
  return path && idOrNothing(objectOrEmpty((await lastTurnIn(path, PROFILE_TAIL_BYTES)).active_permission_profile).id)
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
