export interface DiffLine {
  /** `meta`: a remark of git's, such as "No newline at end of file" */
  type: 'add' | 'del' | 'ctx' | 'meta'
  text: string
  oldNo?: number
  newNo?: number
}

export interface DiffHunk {
  oldStart: number
  oldLines: number
  newStart: number
  newLines: number
  /** usually the enclosing function */
  header: string
  lines: DiffLine[]
}

export interface DiffFile {
  oldPath: string
  newPath: string
  binary: boolean
  isNew?: true
  isDeleted?: true
  hunks: DiffHunk[]
}

/** The hunk being read, with the numbers that its next lines get. */
interface OpenHunk {
  hunk: DiffHunk
  oldNo: number
  newNo: number
}

const FILE_HEAD = /^diff --git "?a\/(.+?)"? "?b\/(.+?)"?$/
const HUNK_HEAD = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@ ?(.*)$/s

const expectsLines = ({ hunk, oldNo, newNo }: OpenHunk) =>
  oldNo < hunk.oldStart + hunk.oldLines || newNo < hunk.newStart + hunk.newLines

/** False for a line that has no sign of a hunk's lines. */
function addLine(open: OpenHunk, line: string): boolean {
  const { lines } = open.hunk
  const text = line.slice(1)
  // An empty line is a blank line of context that lost its blank.
  const sign = line[0] ?? (expectsLines(open) ? ' ' : '')
  if (sign === '+') lines.push({ type: 'add', text, newNo: open.newNo++ })
  else if (sign === '-') lines.push({ type: 'del', text, oldNo: open.oldNo++ })
  else if (sign === ' ') lines.push({ type: 'ctx', text, oldNo: open.oldNo++, newNo: open.newNo++ })
  else if (sign === '\\') lines.push({ type: 'meta', text: text.trim() })
  else return false
  return true
}

const pathOf = (line: string) => line.slice(4).replace(/^[ab]\/|\t.*/gs, '')

/** False for a line that tells nothing about the file as a whole. */
function readHeader(file: DiffFile, line: string): boolean {
  if (line.startsWith('Binary files ') || line.startsWith('GIT binary patch')) file.binary = true
  else if (line.startsWith('new file mode') || line === '--- /dev/null') file.isNew = true
  else if (line.startsWith('deleted file mode') || line === '+++ /dev/null') file.isDeleted = true
  else if (line.startsWith('--- ')) file.oldPath ||= pathOf(line)
  else if (line.startsWith('+++ ')) file.newPath ||= pathOf(line)
  else return false
  return true
}

function openHunk(line: string): OpenHunk | undefined {
  const head = HUNK_HEAD.exec(line)
  if (!head) return undefined
  const [oldStart = 0, oldLines = 1, newStart = 0, newLines = 1] = head.slice(1, 5).map((count) => Number(count ?? 1))
  const hunk = { oldStart, oldLines, newStart, newLines, header: head[5] ?? '', lines: [] }
  return { hunk, oldNo: oldStart, newNo: newStart }
}

/** The main process and the pages both read diffs with this, so that they agree on the number of every line. */
export function parseUnifiedDiff(text: string): DiffFile[] {
  const files: DiffFile[] = []
  let open: OpenHunk | undefined
  for (const line of text.split(/\r?\n/)) {
    // First, because a deleted line "-- remark" looks like the header "--- path".
    if (open && expectsLines(open) && addLine(open, line)) continue
    if (line.startsWith('diff --git ') || (files.length === 0 && /^(?:--- |@@)/.test(line))) {
      const [, oldPath = '', newPath = ''] = FILE_HEAD.exec(line) ?? []
      files.push({ oldPath, newPath, binary: false, hunks: [] })
      open = undefined
    }
    const file = files.at(-1)
    if (!file || readHeader(file, line)) continue
    const next = openHunk(line)
    if (next) {
      file.hunks.push(next.hunk)
      open = next
    } else if (open) addLine(open, line)
  }
  return files
}
