import { isUtf8 } from 'node:buffer'
import { sha256 } from '#shared/platform'
import { readableText } from './encodings.ts'
import type { GitOptions } from './process.ts'
import { runGitBytes } from './runner.ts'

/** No setting of the user's changes this form, so one state of a file always gives one text. */
export const TEXT_DIFF_ARGS = [
  'diff',
  '--no-color',
  '--no-ext-diff',
  '--no-textconv',
  '--no-renames',
  // In any other form git starts another one in the submodule, which knows none of this.
  '--submodule=short',
  '--unified=3',
  '--src-prefix=a/',
  '--dst-prefix=b/',
  '--no-relative',
]
export const DIFF_LIMIT = 2 * 1024 * 1024

const WHOLE_FILE = /^(?:new file|deleted file|old mode|new mode|similarity|rename |copy |Binary |GIT binary)/
const PLAIN_FILE = /^index [0-9a-f]+\.\.[0-9a-f]+ 100(?:644|755)$/
const HUNK_HEAD = /^@@ -\d+(?:,\d+)? \+\d+(?:,\d+)? @@/
/** Not `^` with the flag m, for which a carriage return inside a line would begin a new one. */
const FOREIGN_LINE = /\n[^ +\-\\\n]/

/** Of a file in conflict git compares both sides at once, in a form of its own. Asked for our side, it says this first. */
const UNMERGED = /^\* Unmerged path .*\n/

export interface TextDiff {
  text: string
  /** False where no part of it can be staged: in another encoding, which that would damage, and amid a conflict. */
  exact: boolean
}

export interface HunkPatch {
  id: string
  /** the file's header and one hunk */
  patch: string
}

export async function textDiff(repo: string, path: string, staged: boolean, options?: GitOptions): Promise<TextDiff> {
  const read = (...side: string[]) => runGitBytes(repo, [...TEXT_DIFF_ARGS, ...side, '--', path], options)
  const bytes = await read(...(staged ? ['--cached'] : []))
  const text = readableText(bytes)
  if (!text.startsWith('diff --cc ')) return { text, exact: isUtf8(bytes) }
  return { text: readableText(await read('--ours')).replace(UNMERGED, ''), exact: false }
}

/** No hunks unless the diff is that of one changed text file. A change anywhere in the diff changes every id. */
export function gitHunkPatches({ text, exact }: TextDiff): HunkPatch[] {
  if (!exact || text.length > DIFF_LIMIT || text.includes('\0')) return []
  const [header = '', ...hunks] = text.split(/(?<=\n)(?=@@ )/)
  const headerLines = header.split('\n')
  const sound =
    headerLines.filter((line) => line.startsWith('diff --git ')).length === 1 &&
    !headerLines.some((line) => WHOLE_FILE.test(line)) &&
    headerLines.some((line) => PLAIN_FILE.test(line)) &&
    hunks.every((hunk) => HUNK_HEAD.test(hunk) && !FOREIGN_LINE.test(hunk))
  if (!sound) return []
  const whole = sha256(text)
  return hunks.map((hunk, position) => ({ id: sha256(`${whole}\0${position}\0${hunk}`), patch: header + hunk }))
}
