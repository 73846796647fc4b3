import { randomUUID } from 'node:crypto'
import {
  closeSync,
  existsSync,
  fchmodSync,
  fsyncSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { parse } from 'smol-toml'
import { objectOrEmpty, parsedOrNothing, textOrEmpty } from '#shared/base'
import { renameWithRetrySync } from '#shared/platform'
import { commandWords } from '#shared/programs/harness'
import { isOpenElsewhereSync } from '../open-files.ts'
import { hasColumns, openDatabase, type SqliteDatabase } from '../sqlite.ts'

const HEADER_BYTES = 65_536
const HEADER_MAX_BYTES = 1_048_576
const BUSY_TIMEOUT_MS = 200
const PERMISSIONS = 0o777
const OWNER_ONLY = 0o600
const LF = 0x0a
const CR = 0x0d

const STATE_DATABASE = /^state_\d+\.sqlite$/
const NO_PROVIDER = "trim(coalesce(model_provider, '')) = ''"

interface FileState {
  size: number
  mtimeMs: number
}

/** Session files that name a provider, as they were when that was seen. */
const verified = new Map<string, FileState>()

const filled = (value: unknown): string => textOrEmpty(value).trim()

function stateOf(path: string): FileState | undefined {
  const file = statSync(path, { throwIfNoEntry: false })
  return file && { size: file.size, mtimeMs: file.mtimeMs }
}

const isSame = (a?: FileState, b?: FileState): boolean =>
  a !== undefined && a.size === b?.size && a.mtimeMs === b.mtimeMs

function markVerified(path: string) {
  const state = stateOf(path)
  if (state) verified.set(path, state)
  else verified.delete(path)
}

function providerIn(home: string, file: string): string {
  const path = join(home, file)
  return existsSync(path) ? filled(parse(readFileSync(path, 'utf8')).model_provider) : ''
}

/** The model provider with which Codex runs when nothing else is asked of it. */
export const targetModelProvider = (home: string, override = ''): string =>
  override.trim() || providerIn(home, 'config.toml') || 'openai'

/** The one with which the user's own command starts Codex: an option may name it, or a profile, which is a file of its own. */
export function modelProviderOf(command: string, home: string): string {
  const words = commandWords(command).join(' ')
  const [, named] = words.match(/[\s=]model_provider=["']*([^"'\s]+)/) ?? []
  const [, profile] = words.match(/\s(?:-p|--profile)[\s=]([\w-]+)/) ?? []
  return targetModelProvider(home, named || (profile && providerIn(home, `${profile}.config.toml`)))
}

function readStart(path: string, bytes: number): Buffer {
  const file = openSync(path, 'r')
  try {
    const buffer = Buffer.allocUnsafe(bytes)
    return buffer.subarray(0, readSync(file, buffer, 0, bytes, 0))
  } finally {
    closeSync(file)
  }
}

/** The beginning of a session file, long enough for its first line. */
function readHeaderSync(path: string): Buffer {
  const header = readStart(path, HEADER_BYTES)
  return header.length < HEADER_BYTES || header.includes(LF) ? header : readStart(path, HEADER_MAX_BYTES)
}

function readMetaLine(path: string) {
  const header = readHeaderSync(path)
  const end = header.indexOf(LF)
  if (end < 0 && header.length === HEADER_MAX_BYTES) throw new Error('Codex session metadata exceeds 1 MiB')
  const text = header.toString('utf8', 0, end < 0 ? header.length : end).replace(/^\uFEFF/, '')
  const line = JSON.parse(text) as { type?: unknown; payload?: Record<string, unknown> } | null
  if (line?.type !== 'session_meta' || !line.payload) throw new Error('Codex session metadata missing')
  return { line, payload: line.payload }
}

/** Writes a file that must not be there yet, safely on the disk when this returns. */
function writeNew(path: string, parts: readonly (string | Buffer)[], mode: number) {
  const file = openSync(path, 'wx', mode)
  try {
    fchmodSync(file, mode)
    for (const part of parts) writeFileSync(file, part)
    fsyncSync(file)
  } catch (error) {
    // Every further try would take more of a full disk.
    rmSync(path, { force: true })
    throw error
  } finally {
    closeSync(file)
  }
}

/** The model provider with which the session was begun. */
export const codexSessionProvider = (path: string): string => filled(readMetaLine(path).payload.model_provider)

function refuseWhileOpen(path: string) {
  if (isOpenElsewhereSync(path)) {
    throw new Error('Codex session is busy: another process has its file open; retry after stopping it')
  }
}

/** Changes the beginning of the file; a copy of the old one stays beside it. */
function rewrite(path: string, change: (bytes: Buffer) => readonly (string | Buffer)[]) {
  refuseWhileOpen(path)
  const before = statSync(path)
  const mode = before.mode & PERMISSIONS
  const bytes = readFileSync(path)
  writeNew(`${path}.provider-backup-${randomUUID()}`, [bytes], mode)

  const fresh = `${path}.provider-tmp-${randomUUID()}`
  try {
    writeNew(fresh, change(bytes), mode)
    refuseWhileOpen(path)
    if (!isSame(before, stateOf(path))) {
      throw new Error('Codex session changed during provider repair; retry after stopping its writer')
    }
    renameWithRetrySync(fresh, path)
  } finally {
    rmSync(fresh, { force: true })
  }
}

const replaceFirstLine = (path: string, line: string) =>
  rewrite(path, (bytes) => {
    const end = bytes.indexOf(LF)
    return end < 0 ? [line] : [line, bytes[end - 1] === CR ? '\r\n' : '\n', bytes.subarray(end + 1)]
  })

/** Where the first whole line begins, if that is a session's first line. */
function metaStart(path: string): number | undefined {
  const start = readStart(path, HEADER_MAX_BYTES)
  let from = 0
  for (let end = start.indexOf(LF); end >= 0; end = start.indexOf(LF, from)) {
    const line = parsedOrNothing(start.toString('utf8', from, end))
    if (line) return objectOrEmpty(line).type === 'session_meta' ? from : undefined
    from = end + 1
  }
  return undefined
}

/**
 * A full disk may cut off the first line of a new session. Codex writes it again behind that, with each turn until there is
 * room, but would not resume the session.
 */
function repairedMetaLine(path: string) {
  try {
    return readMetaLine(path)
  } catch (error) {
    const from = error instanceof SyntaxError && metaStart(path)
    if (!from) throw error
    rewrite(path, (bytes) => [bytes.subarray(from)])
    return readMetaLine(path)
  }
}

/**
 * Codex does not resume a session that names no model provider: writes the provider into its file and into Codex's
 * databases. True when something was missing.
 */
export function repairCodexSessionProvider(path: string, home: string, override?: string): boolean {
  if (!override && isSame(verified.get(path), stateOf(path))) return false
  const { line, payload } = repairedMetaLine(path)
  const named = filled(payload.model_provider)
  const provider = named || targetModelProvider(home, override)
  if (!named) {
    payload.model_provider = provider
    replaceFirstLine(path, JSON.stringify(line))
  }
  const rows = typeof payload.id === 'string' ? repairCodexProviderIndex(home, payload.id, provider) : 0
  markVerified(path)
  return !named || rows > 0
}

/** Fills the provider in where Codex's databases have none, for one session or for all; answers in how many rows. */
export function repairCodexProviderIndex(home: string, id?: string, provider?: string): number {
  let changed = 0
  for (const name of readdirSync(home).filter((file) => STATE_DATABASE.test(file))) {
    const db = openDatabase(join(home, name), { busyMs: BUSY_TIMEOUT_MS })
    try {
      if (!hasColumns(db, 'threads', ['id', 'model_provider'])) continue
      const backup = join(home, `${name}.provider-backup-${randomUUID()}.json`)
      changed += fillProvider(db, backup, id, () => provider ?? targetModelProvider(home))
    } finally {
      db.close()
    }
  }
  return changed
}

function fillProvider(db: SqliteDatabase, backup: string, id: string | undefined, provider: () => string): number {
  const [where, values] = id === undefined ? [NO_PROVIDER, []] : [`${NO_PROVIDER} AND id = ?`, [id]]
  const missing = db.prepare(`SELECT id, model_provider FROM threads WHERE ${where}`)
  if (!missing.get(...values)) return 0
  const fill = db.transaction(() => {
    const rows = missing.all(...values)
    if (rows.length === 0) return 0
    writeNew(backup, [JSON.stringify(rows)], OWNER_ONLY)
    return db.prepare(`UPDATE threads SET model_provider = ? WHERE ${where}`).run(provider(), ...values).changes
  })
  // the write lock comes first, so that Codex changes nothing between the look and the change
  return fill.immediate()
}
