import { lstat, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { firstBytesOf } from '#shared/platform'

/** Some ten thousand files. Reading more here would hold up the keys: git does it in a process of its own. */
const MOST_BYTES = 1024 * 1024
const HEADER = 12
const DIGEST = 20
/** Of an entry: where its mode, the digest of its content and its flags stand. */
const MODE = 24
const CONTENT = 40
const FLAGS = CONTENT + DIGEST
const LONG_FLAGS = 0x4000
/** Which side of a conflict an entry is; none otherwise. */
const SIDE = 0x3000
const NAME_LENGTH = 0xfff
/** Set by `--assume-unchanged`; the other one, by `--skip-worktree` or a sparse checkout, is among the long flags. */
const ASSUMED = 0x8000
const SKIPPED = 0x4000
const PLAIN_MODES = new Set([0o100644, 0o100755, 0o120000])
/** What git notes behind the entries without any effect on which there are. */
const NOTES = new Set(['TREE', 'REUC', 'UNTR', 'FSMN'])

/** `overlooked`: git was told not to look for edits in the file. */
type Kind = 'in conflict' | 'overlooked' | 'usual'

/** Gets where the name stands: to take each one out takes longer than all else here. */
type Visit = (start: number, end: number, kind: Kind, entry: number) => void

/** Where the entries end, each of which was visited; nothing where one is no plain file, or only git can read them. */
function endOfEntries(index: Buffer, visit: Visit): number | undefined {
  let at = HEADER
  for (let left = index.readUInt32BE(8); left > 0; left--) {
    if (at + FLAGS + 2 > index.length || !PLAIN_MODES.has(index.readUInt32BE(at + MODE))) return undefined
    const flags = index.readUInt16BE(at + FLAGS)
    const length = flags & NAME_LENGTH
    const start = at + FLAGS + (flags & LONG_FLAGS ? 4 : 2)
    if (length === NAME_LENGTH || index.indexOf(0, start) !== start + length) return undefined
    const isOverlooked = flags & ASSUMED || (flags & LONG_FLAGS && index.readUInt16BE(start - 2) & SKIPPED)
    visit(start, start + length, flags & SIDE ? 'in conflict' : isOverlooked ? 'overlooked' : 'usual', at)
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

/** False where git has to be asked: always when there is more than plain files. */
async function visitPlainFiles(gitDir: string, visitIn: (index: Buffer) => Visit): Promise<boolean> {
  const file = join(gitDir, 'index')
  const entry = await lstat(file).catch(() => undefined)
  if (!entry?.isFile() || entry.size > MOST_BYTES) return false
  const index = await readFile(file).catch(() => undefined)
  return index !== undefined && readIndex(index, visitIn(index))
}

/** How many files git tracks there, whatever the form of its index. */
export async function trackedIn(gitDir: string): Promise<number> {
  const header = await firstBytesOf(join(gitDir, 'index'), HEADER).catch(() => undefined)
  return header?.length === HEADER ? header.readUInt32BE(8) : 0
}

/** The names of the files in the index that are asked for, each of a conflict as often as it has sides. */
export async function plainFilesIn(
  gitDir: string,
  asked: 'all' | 'in conflict' | 'overlooked' | 'none',
): Promise<string[] | undefined> {
  const names: string[] = []
  const isPlain = await visitPlainFiles(gitDir, (index) => (start, end, kind) => {
    if (asked === 'all' || asked === kind) names.push(index.toString('utf8', start, end))
  })
  return isPlain ? names : undefined
}

const [TAB, SPACE] = [9, 32]
const DIGITS = Buffer.from('0123456789abcdef')

/** What `git ls-files --stage -z` would print. Put together from texts, it would hold up the keys several times as long. */
export async function plainListIn(gitDir: string): Promise<Buffer | undefined> {
  let list = Buffer.alloc(0)
  let length = 0
  const isPlain = await visitPlainFiles(gitDir, (index) => {
    // Each entry is longer there.
    list = Buffer.allocUnsafe(index.length)
    return (start, end, _, entry) => {
      const mode = index.readUInt32BE(entry + MODE)
      for (let bits = 15; bits >= 0; bits -= 3) list[length++] = DIGITS[(mode >> bits) & 7]!
      list[length++] = SPACE
      for (let at = entry + CONTENT; at < entry + FLAGS; at++) {
        list[length++] = DIGITS[index[at]! >> 4]!
        list[length++] = DIGITS[index[at]! & 15]!
      }
      list[length++] = SPACE
      list[length++] = DIGITS[(index.readUInt16BE(entry + FLAGS) & SIDE) >> 12]!
      list[length++] = TAB
      length += index.copy(list, length, start, end)
      list[length++] = 0
    }
  })
  return isPlain ? list.subarray(0, length) : undefined
}
