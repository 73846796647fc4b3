import { stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { objectOrEmpty, parsedOrNothing, textOrEmpty } from '#shared/base'
import { isInside } from '#shared/platform'
import { readTailText } from '../scan.ts'
import type { SessionStore } from '../types.ts'
import { projectKey } from './project-key.ts'
import { locateClaudeSession } from './transcript-index.ts'

const TAIL_BYTES = 4_194_304
const COMMAND = '"content":"<command-name>/cd</command-name>'

const folderIn = (line = ''): string => textOrEmpty(objectOrEmpty(parsedOrNothing(line)).cwd)

/** The transcript goes along with "/cd". Into a worktree that it made, Claude Code returns by itself. */
export const claudeMovedTo: SessionStore['movedTo'] = async (sessionId, { home, cwd }) => {
  const { path } = await locateClaudeSession(sessionId, { home, cwd })
  if (!path || basename(dirname(path)) === projectKey(cwd)) return undefined
  const lines = (await readTailText(path, (await stat(path)).size, TAIL_BYTES)).text.split('\n')
  const folder = folderIn(lines.findLast((line) => line.includes(COMMAND)))
  const last = folderIn(lines.findLast((line) => line.includes('"cwd":"')))
  return folder && last && isInside(folder, last) ? folder : undefined
}
