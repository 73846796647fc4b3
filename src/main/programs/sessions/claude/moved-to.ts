import { stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { objectOrEmpty, parsedOrNothing, sameFolder, textOrEmpty } from '#shared/base'
import { isInside } from '#shared/platform'
import { readRange, readTailText } from '../scan.ts'
import type { SessionStore } from '../types.ts'
import { HEAD_BYTES_MAX } from './listing.ts'
import { projectKey } from './project-key.ts'
import { parseClaudeHead } from './titles.ts'
import { locateClaudeSession } from './transcript-index.ts'

const TAIL_BYTES = 4_194_304
const COMMAND = '"content":"<command-name>/cd</command-name>'

const folderIn = (line = ''): string => textOrEmpty(objectOrEmpty(parsedOrNothing(line)).cwd)

/** The transcript goes along with "/cd". Into a worktree that it made, Claude Code returns by itself. */
export const claudeMovedTo: SessionStore['movedTo'] = async (sessionId, { home, cwd }) => {
  const { path } = await locateClaudeSession(sessionId, { home, cwd })
  if (!path) return undefined
  const { cwd: began } = parseClaudeHead(await readRange(path, 0, HEAD_BYTES_MAX))
  const key = basename(dirname(path))
  if (key === projectKey(cwd) && sameFolder(began, cwd)) return undefined
  const lines = (await readTailText(path, (await stat(path)).size, TAIL_BYTES)).text.split('\n')
  const moved = folderIn(lines.findLast((line) => line.includes(COMMAND)))
  const folder = [moved, began].find((place) => place && projectKey(place) === key)
  const last = folderIn(lines.findLast((line) => line.includes('"cwd":"')))
  return folder && !sameFolder(folder, cwd) && last && isInside(folder, last) ? folder : undefined
}
