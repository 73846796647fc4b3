// Writing into the stores of other programs, which must never find half of what we wrote.

import { randomUUID } from 'node:crypto'
import { constants, renameSync, statSync } from 'node:fs'
import { copyFile, mkdir, open, readdir, realpath, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { createPacer, jsonPieces } from '#main/base/timing'
import { wellFormedJson } from '#shared/base'
import { PRIVATE_FILE, pidAlive, renameWithRetry } from '#shared/platform'
import { isOpenElsewhere } from '../open-files.ts'
import { readRange } from '../scan.ts'

const BATCH_BYTES = 2_097_152
const MAX_BYTES_PER_CHAR = 3
/** No program takes a file of this name for a session. */
const DRAFT = /^\.yelto-(\d+)-[\da-f-]+\.part$/

/**
 * The bytes of a long text that is made piece by piece, with room for other work in between. For `writeFile`: each
 * chunk is good only until the next is asked for.
 */
export async function* encodeText(pieces: Iterable<string>): AsyncGenerator<Buffer> {
  const pacer = createPacer()
  let batch = Buffer.allocUnsafe(BATCH_BYTES)
  let filled = 0
  for (const piece of pieces) {
    // Room for the worst case: counting the bytes first, as `Buffer.from` does, takes five times as long.
    const room = piece.length * MAX_BYTES_PER_CHAR
    if (filled + room > batch.length) {
      if (filled > 0) yield batch.subarray(0, filled)
      if (room > batch.length) batch = Buffer.allocUnsafe(room)
      filled = 0
    }
    filled += batch.write(piece, filled)
    if (pacer.due()) await pacer.rest()
  }
  if (filled > 0) yield batch.subarray(0, filled)
}

function* linePieces(records: Iterable<unknown>): Generator<string> {
  for (const record of records) {
    for (const piece of jsonPieces(record)) yield wellFormedJson(piece)
    yield '\n'
  }
}

export const encodeLines = (records: Iterable<unknown>): AsyncGenerator<Buffer> => encodeText(linePieces(records))

/** Removes what killed writers left in the folder, or anywhere below it. */
export async function sweepDrafts(folder: string, recursive = false): Promise<void> {
  // Asked for names alone, Node looks at each of thousands of files, and everything else waits.
  for (const { name, parentPath } of await readdir(folder, { recursive, withFileTypes: true })) {
    const pid = DRAFT.exec(name)?.[1]
    if (pid && !pidAlive(Number(pid))) await rm(join(parentPath, name), { force: true })
  }
}

async function withDraft<T>(path: string, use: (draft: string) => Promise<T>): Promise<T> {
  const folder = dirname(path)
  await mkdir(folder, { recursive: true })
  await sweepDrafts(folder)
  const draft = join(folder, `.yelto-${process.pid}-${randomUUID()}.part`)
  try {
    return await use(draft)
  } finally {
    await rm(draft, { force: true })
  }
}

/** The file appears whole or not at all. */
export const writeWhole = (path: string, content: AsyncIterable<Buffer>): Promise<void> =>
  withDraft(path, async (draft) => {
    await writeFile(draft, content, { flag: 'wx', mode: PRIVATE_FILE })
    await renameWithRetry(draft, path)
  })

async function appendAtOnce(path: string, chunks: Buffer[]): Promise<void> {
  const bytes = chunks.reduce((sum, { length }) => sum + length, 0)
  const file = await open(path, constants.O_WRONLY | constants.O_APPEND)
  try {
    const before = (await file.stat()).size
    const { bytesWritten } = await file.writev(chunks)
    if (bytesWritten < bytes) {
      // The part that fitted is taken back, unless the program has written after it.
      if ((await stat(path)).size === before + bytesWritten) await file.truncate(before)
      throw new Error('на диске нет места')
    }
    await file.sync()
  } finally {
    await file.close()
  }
}

/**
 * Puts a longer copy in the file's place, as a kill can cut off even one short write. False when the file's program is
 * at it: what that writes would be lost with the old file.
 */
const appendByCopy = (path: string, chunks: Buffer[]): Promise<boolean> =>
  withDraft(path, async (draft) => {
    const before = await stat(path)
    if (before.nlink > 1) return false
    await copyFile(path, draft, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
    await appendAtOnce(draft, chunks)
    if ((await isOpenElsewhere(path)) !== false) return false
    // No waiting between the last look and the change.
    const now = statSync(path)
    if (now.size !== before.size || now.mtimeMs !== before.mtimeMs) return false
    try {
      renameSync(draft, path)
      return true
    } catch {
      return false // this is how Windows tells that the file is open
    }
  })

/** Adds the records to a file of JSON lines; `closedLine`: its last line had no line feed, and got one. */
export async function appendLines(path: string, records: Iterable<unknown>): Promise<{ closedLine: boolean }> {
  const chunks: Buffer[] = []
  for await (const chunk of encodeLines(records)) chunks.push(Buffer.from(chunk))
  if (chunks.length === 0) return { closedLine: false }
  const { size } = await stat(path)
  const closedLine = size > 0 && (await readRange(path, size - 1, 1)) !== '\n'
  if (closedLine) chunks.unshift(Buffer.from('\n'))
  if (!(await appendByCopy(await realpath(path), chunks))) await appendAtOnce(path, chunks)
  return { closedLine }
}
