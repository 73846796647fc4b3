import { Button, FIRST_CLICK_ONLY, VirtualList } from '#pages/kit/ui'
import { inWrittenOrder } from '#shared/base'
import { type DiffHunk, type DiffLine, parseUnifiedDiff } from '#shared/project/diff'
import type { ReviewAnchor } from '#shared/project/git'

const LINE_HEIGHT = 20
/** A minified file is one line of megabytes, and laying that out would hold the page up for seconds. */
const LINE_LENGTH = 5000
const SIGNS: Record<DiffLine['type'], string> = { add: '+', del: '−', ctx: ' ', meta: ' ' }

/** `position`: of a hunk of the first file, the only ones that can have ids. */
type DiffRow = { key: string } & ({ hunk: DiffHunk; position?: number } | { line: DiffLine })

export function diffRows(diff: string): DiffRow[] {
  const rows: DiffRow[] = []
  for (const [file, { hunks }] of parseUnifiedDiff(diff).entries()) {
    for (const [position, hunk] of hunks.entries()) {
      rows.push({ key: String(rows.length), hunk, position: file === 0 ? position : undefined })
      for (const line of hunk.lines) rows.push({ key: String(rows.length), line })
    }
  }
  return rows
}

interface DiffLinesProps {
  rows: readonly DiffRow[]
  hunkIds?: readonly string[]
  hunkLabel?: string
  busy?: boolean
  /** the line that a comment is being written for */
  picked?: ReviewAnchor
  onHunk?(id: string): void
  /** Absent while the diff takes no comments. */
  onPick?(line: DiffLine): void
}

export function DiffLines({ rows, hunkIds = [], hunkLabel, busy, picked, onHunk, onPick }: DiffLinesProps) {
  function hunkHead({ oldStart, oldLines, newStart, newLines, header }: DiffHunk, id?: string) {
    return (
      <div className="diff-hunk">
        <span>{`@@ −${oldStart},${oldLines} +${newStart},${newLines} @@ ${inWrittenOrder(header)}`}</span>
        {id && (
          <Button size="small" disabled={busy} onClick={() => onHunk?.(id)} {...FIRST_CLICK_ONLY}>
            {hunkLabel}
          </Button>
        )}
      </div>
    )
  }

  function lineRow(line: DiffLine) {
    const { type, text, oldNo, newNo } = line
    const isPicked = picked && (picked.side === 'new' ? newNo : oldNo) === picked.line
    return (
      <div className="diff-line" data-type={type} data-picked={isPicked || undefined}>
        {onPick && type !== 'meta' && (
          <button type="button" aria-label={`Замечание к строке ${newNo ?? oldNo}`} onClick={() => onPick(line)}>
            +
          </button>
        )}
        <span>{oldNo}</span>
        <span>{newNo}</span>
        <span>{SIGNS[type]}</span>
        <code>{inWrittenOrder(text.length > LINE_LENGTH ? `${text.slice(0, LINE_LENGTH)}…` : text)}</code>
      </div>
    )
  }

  return (
    <VirtualList className="diff-lines" items={rows} keyOf={({ key }) => key} rowHeight={LINE_HEIGHT}>
      {(row) => ('line' in row ? lineRow(row.line) : hunkHead(row.hunk, hunkIds[row.position ?? -1]))}
    </VirtualList>
  )
}
