import { constants, type Stats } from 'node:fs'
import { access, type FileHandle, open, stat } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { assertPlainPath, READ_AT_ONCE } from '#main/base/path-guards'
import { fileFailure, isMissing } from '#shared/platform'
import type { FsReadResult } from '#shared/project/files'

/** The editor gets no more of a file: the whole text travels to the page, and back with each save. */
export const FS_READ_CAP = 2 * 1024 * 1024
export const BINARY_TEST_BYTES = 8192

/** Text, though every other byte of it is a zero. */
const UTF_16_MARKS = ['\xff\xfe', '\xfe\xff']

export const NOT_A_FILE = 'это не файл'

const ANY_WRITER = 0o222

/** Replacing a file asks for no right to the file itself, and the superuser has every right. */
export async function requireWritable(path: string, mode: number): Promise<void> {
  if (!(mode & ANY_WRITER)) throw new Error('файл защищён от записи')
  await access(path, constants.W_OK)
}

/** A PDF file often begins with pages of plain characters. */
export const looksBinary = (bytes: Buffer): boolean =>
  bytes.subarray(0, BINARY_TEST_BYTES).includes(0) || bytes.toString('latin1', 0, 5) === '%PDF-'

/** Strict, and with the byte-order mark: a save must give back every byte that the user did not change. */
export function decodeText(bytes: Buffer, truncated = false): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes, { stream: truncated })
  } catch {
    throw new Error('Файл содержит данные не в UTF-8. Откройте его во внешнем редакторе и сохраните в UTF-8.')
  }
}

/** The first `length` bytes, or as many as there are. */
export async function readStart(file: FileHandle, length: number): Promise<Buffer> {
  const bytes = Buffer.allocUnsafe(length)
  let filled = 0
  while (filled < length) {
    const { bytesRead } = await file.read(bytes, filled, length - filled, filled)
    if (bytesRead === 0) break
    filled += bytesRead
  }
  return bytes.subarray(0, filled)
}

/** On many systems the times of files go on only so often. */
const TICK_MS = 12
/** Somebody may write without a pause, and the user wants to see something. */
const MOST_TICKS = 5

/**
 * Opens the file with the facts that name the version of its text. Whoever writes on within the same tick, or puts another
 * file in its place, leaves the time as it is, and half a text or an old one would pass for the whole one for ever.
 */
async function openSettled(path: string): Promise<{ file: FileHandle; facts: Stats }> {
  for (let ticks = 1; ; ticks++) {
    const file = await open(path, READ_AT_ONCE)
    const facts = await file.stat()
    const age = Date.now() - facts.mtimeMs
    // Our clock tells whole milliseconds, so a file of this one may seem to be of the future.
    if (Math.abs(age) >= TICK_MS || ticks === MOST_TICKS) return { file, facts }
    await file.close()
    await pause(TICK_MS - age)
  }
}

async function readFile(path: string): Promise<FsReadResult> {
  // Merely opening a device may set it going.
  if (!(await stat(path)).isFile()) throw new Error(NOT_A_FILE)
  // The facts are taken before the text: a change in between then shows as a newer version.
  const { file, facts } = await openSettled(path)
  try {
    if (!facts.isFile()) throw new Error(NOT_A_FILE)
    const bytes = await readStart(file, Math.min(facts.size, FS_READ_CAP))
    const common = { ok: true as const, path, size: facts.size, mtime: facts.mtimeMs }
    if (looksBinary(bytes) && !UTF_16_MARKS.includes(bytes.toString('latin1', 0, 2))) return { ...common, binary: true }
    const truncated = facts.size > FS_READ_CAP
    const text = decodeText(bytes, truncated)
    const readOnly = await requireWritable(path, facts.mode).then(
      () => false,
      // Who has just moved it away protects nothing.
      (error) => !isMissing(error),
    )
    return { ...common, text, ...(truncated && { truncated }), ...(readOnly && { readOnly }) }
  } finally {
    await file.close()
  }
}

export async function fsRead(path: string): Promise<FsReadResult> {
  const plain = assertPlainPath(path)
  return readFile(plain).catch((error) => {
    return { ok: false, path: plain, size: 0, mtime: 0, error: fileFailure(error), missing: isMissing(error) }
  })
}
