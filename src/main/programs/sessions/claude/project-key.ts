import { join } from 'node:path'
import { claudeHome } from '#main/base/platform'

const KEY_LENGTH = 200

/** The name under which Claude Code keeps the sessions of a folder. */
export function projectKey(folder: string): string {
  const key = folder.replace(/[^A-Za-z0-9]/g, '-')
  if (key.length <= KEY_LENGTH) return key
  let hash = 0
  for (let at = 0; at < folder.length; at++) hash = (Math.imul(hash, 31) + folder.charCodeAt(at)) | 0
  return `${key.slice(0, KEY_LENGTH)}-${Math.abs(hash).toString(36)}`
}

export const projectsDir = (home = claudeHome()): string => join(home, 'projects')
export const projectDir = (folder: string): string => join(projectsDir(), projectKey(folder))

/** Where a session that began in the folder has its transcript. */
export const standardPath = (home: string, folder: string, sessionId: string): string =>
  join(projectsDir(home), projectKey(folder || '.'), `${sessionId}.jsonl`)

/** An id becomes a file name; one that could lead out of its folder names no session. */
export const isSessionName = (id: string): boolean => id !== '' && !/[\\/]/.test(id) && id !== '.' && id !== '..'
