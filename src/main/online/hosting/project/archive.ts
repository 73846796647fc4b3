import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { promisify } from 'node:util'
import { crc32, deflateRaw, constants as zlib } from 'node:zlib'
import { Header, Pax } from 'tar'
import { fileFailure, isMissing, platform } from '#shared/platform'
import type { ProjectBundle } from './collect.ts'

// Runs in a thread of its own, so it may read at once: with many small files that takes a quarter of the time.

/** Compressed by itself, beside the others. */
const PIECE = 1024 * 1024
/** The application has four threads for such work and for its files; one stays free for them. */
const AT_ONCE = 3
const BLOCK = 512
/** Windows keeps no such permission, so there any file may be a script that the project runs. */
const ANY_MAY_RUN = 0o755
const ALL_MAY_READ = 0o444
/** So the server knows what a site must not show. */
const OWNER_ALONE = 0o700

type Packed = Pick<ProjectBundle, 'root' | 'files'> & Partial<Pick<ProjectBundle, 'linked' | 'secret'>>

/** Nothing for a file that is gone by now. Links are not followed, also where one has just taken a file's place. */
function openFile(path: string): number | undefined {
  try {
    return openSync(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  } catch (error) {
    if (isMissing(error)) return undefined
    throw new Error(`${fileFailure(error)}: ${path}`)
  }
}

/** Tells nothing of this computer's users. */
function headOf(path: string, size: number, mode: number, mtime: Date): Buffer {
  const about = { path, size, mode: mode & 0o777, mtime, type: 'File' as const }
  const header = new Header(about)
  const isLong = header.encode()
  return isLong ? Buffer.concat([new Pax({ path }).encode(), header.block!]) : header.block!
}

function* entryOf(path: string, place: string, isSecret = false): Generator<Buffer> {
  const file = openFile(place)
  if (file === undefined) return
  try {
    const { size, mode, mtime } = fstatSync(file)
    const rights = platform.isWindows ? ANY_MAY_RUN : mode
    yield headOf(path, size, isSecret ? rights & OWNER_ALONE : rights | ALL_MAY_READ, mtime)
    for (let left = size; left > 0; ) {
      const piece = Buffer.allocUnsafe(Math.min(left, PIECE))
      const length = readSync(file, piece)
      if (length === 0) throw new Error(`файл ${path} изменился, пока его читали`)
      yield piece.subarray(0, length)
      left -= length
    }
    yield Buffer.alloc((BLOCK - (size % BLOCK)) % BLOCK)
  } finally {
    closeSync(file)
  }
}

function* archiveOf({ root, files, linked, secret }: Packed): Generator<Buffer> {
  let pieces: Buffer[] = []
  let size = 0
  for (const path of files) {
    for (const piece of entryOf(path, linked?.get(path) ?? join(root, path), secret?.has(path))) {
      pieces.push(piece)
      size += piece.length
      if (size < PIECE) continue
      yield Buffer.concat(pieces)
      pieces = []
      size = 0
    }
  }
  yield Buffer.concat([...pieces, Buffer.alloc(2 * BLOCK)])
}

const compress = promisify<Buffer, object, Buffer>(deflateRaw)
/** A piece ends at a full byte, so that the next one can follow in the same stream. */
const OPTIONS = { level: 6, finishFlush: zlib.Z_SYNC_FLUSH }
const HEAD = Buffer.from([0x1f, 0x8b, 8, 0, 0, 0, 0, 0, 0, 0xff])

/**
 * One gzip stream, whose pieces are compressed side by side. Not a stream for each piece: the server could not tell a
 * connection that was cut between two of them from the end.
 */
async function* gzip(pieces: Iterable<Buffer>): AsyncGenerator<Buffer> {
  yield HEAD
  const under: Promise<Buffer>[] = []
  let sum = 0
  let size = 0
  for (const piece of pieces) {
    sum = crc32(piece, sum)
    size += piece.length
    under.push(compress(piece, OPTIONS))
    if (under.length === AT_ONCE) yield under.shift()!
  }
  yield* under
  const end = Buffer.alloc(10)
  // An empty last piece.
  end.writeUInt16LE(3)
  end.writeUInt32LE(sum, 2)
  end.writeUInt32LE(size % 2 ** 32, 6)
  yield end
}

/** The files as a compressed archive, made while it is read. */
export const packProject = (packed: Packed): Readable => Readable.from(gzip(archiveOf(packed)), { objectMode: false })
