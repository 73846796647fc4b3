import { lstat, readFile } from 'node:fs/promises'
import { join } from 'node:path'

/** Some ten thousand files. Reading more here would hold up the keys: git does it in a process of its own. */
const MOST_BYTES = 1024 * 1024
const HEADER = 12
const DIGEST = 20
/** Of an entry: where its mode and its flags stand, and the most of what comes before its name. */
const MODE = 24
const FLAGS = 40 + DIGEST
const LONG_FLAGS = 0x4000
/** Which side of a conflict an entry is; none otherwise. */
const SIDE = 0x3000
const NAME_LENGTH = 0xfff
const PLAIN_MODES = new Set([0o100644, 0o100755, 0o120000])
/** What git notes behind the entries without any effect on which there are. */
const NOTES = new Set(['TREE', 'REUC', 'UNTR', 'FSMN'])

/** Gets where the name stands: to take each one out takes longer than all else here. */
type Visit = (start: number, end: number, isOfConflict: boolean) => void

/** Where the entries end, each of which was visited; nothing where one is no plain file, or only git can read them. */
function endOfEntries(index: Buffer, visit: Visit): number | undefined {
  let at = HEADER
  for (let left = index.readUInt32BE(8); left > 0; left--) {
    if (at + FLAGS + 2 > index.length || !PLAIN_MODES.has(index.readUInt32BE(at + MODE))) return undefined
    const flags = index.readUInt16BE(at + FLAGS)
    const length = flags & NAME_LENGTH
    const start = at + FLAGS + (flags & LONG_FLAGS ? 4 : 2)
    if (length === NAME_LENGTH || index.indexOf(0, start) !== start + length) return undefined
    visit(start, start + length, (flags & SIDE) !== 0)
    // Up to eight zeros fill the entry up.
    at += (start - at + length + 8) & ~7
  }
  return at
}

/**
 * Visits the names in git's index, and answers whether it could: only while all entries are plain files, in the form in which
 * git usually writes them. Each step of git changes the index, and to ask git what is in it is another process.
 */
function readIndex(index: Buffer, visit: Visit): boolean {
  const end = index.length - DIGEST
  if (end < HEADER || index.toString('latin1', 0, 4) !== 'DIRC' || ![2, 3].includes(index.readUInt32BE(4))) return false
  // Git may begin in the middle, by a table with this name.
  if (index.includes('EOIE')) return false
  let at = endOfEntries(index, visit)
  while (at !== undefined && at < end) {
    if (at + 8 > end || !NOTES.has(index.toString('latin1', at, at + 4))) return false
    at += 8 + index.readUInt32BE(at + 4)
  }
  return at === end
}

/**
 * The names of the files in the index that are asked for, each of a conflict as often as it has sides. Nothing where git has to
 * be asked: always when there is more than plain files.
 */
export async function plainFilesIn(
  gitDir: string,
  asked: 'all' | 'in conflict' | 'none',
): Promise<string[] | undefined> {
  const file = join(gitDir, 'index')
  const entry = await lstat(file).catch(() => undefined)
  if (!entry?.isFile() || entry.size > MOST_BYTES) return undefined
  const index = await readFile(file).catch(() => undefined)
  const names: string[] = []
  const visit: Visit = (start, end, isOfConflict) => {
    if (asked === 'all' || (isOfConflict && asked === 'in conflict')) names.push(index!.toString('utf8', start, end))
  }
  return index && readIndex(index, visit) ? names : undefined
}
