import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { idOrNothing, isRecord, parsedOrNothing } from '#shared/base'
import type { ClaudeSessionRow, SessionList } from '#shared/programs/sessions'
import { mapLimit, readRange } from '../scan.ts'
import { ranElsewhere } from './listing.ts'
import { projectDir } from './project-key.ts'
import { claudeRequest } from './transcript.ts'

const HEAD_BYTES = 65_536
const TITLE_LENGTH = 120
const OPEN_FILES = 32

interface Head {
  title: string
  cwd?: string
  gitBranch?: string
}

/** The first prompt of a session, by the start of its transcript. */
function extractTitle(head: string): Head {
  let gitBranch: string | undefined
  let cwd: string | undefined
  // A prompt stands among the first lines; the others are not worth parsing.
  for (const line of head.split('\n')) {
    const record = parsedOrNothing(line)
    if (!isRecord(record)) continue
    cwd ??= idOrNothing(record.cwd)
    if (!gitBranch && typeof record.gitBranch === 'string') gitBranch = record.gitBranch || undefined
    const text = claudeRequest(record)
    if (text) return { title: text.replace(/\s+/g, ' ').slice(0, TITLE_LENGTH), cwd, gitBranch }
  }
  return { title: '', cwd, gitBranch }
}

/** The sessions of a folder, the latest first. */
export async function listClaudeSessions(folder: string): Promise<SessionList<ClaudeSessionRow>> {
  const dir = projectDir(folder)
  const names = await readdir(dir).catch(() => undefined)
  if (!names) return { exists: false, sessions: [] }
  const files = names.filter((name) => /\.jsonl$/i.test(name))
  const rows = await mapLimit(files, OPEN_FILES, (name) => readRow(folder, name).catch(() => undefined))
  const sessions = rows.filter((row) => row !== undefined).sort((a, b) => b.mtime - a.mtime)
  return { exists: true, sessions }
}

async function readRow(folder: string, name: string): Promise<ClaudeSessionRow | undefined> {
  const path = join(projectDir(folder), name)
  const file = await stat(path)
  if (!file.isFile() || file.size === 0) return undefined
  const { title, cwd, gitBranch } = extractTitle(await readRange(path, 0, Math.min(file.size, HEAD_BYTES)))
  if (await ranElsewhere({ path, cwd }, folder)) return undefined
  return {
    id: name.slice(0, -'.jsonl'.length),
    title: title || '(без заголовка)',
    mtime: file.mtimeMs,
    size: file.size,
    ...(gitBranch && { gitBranch }),
  }
}
