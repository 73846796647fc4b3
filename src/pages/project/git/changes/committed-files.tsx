import { useCallback, useMemo, useState } from 'react'
import { Loaded, Notice, Progress, useLoad, VirtualList } from '#pages/kit/ui'
import type { ChangedFile, CommitRange } from '#shared/project/git'
import { DiffLines, diffRows } from './diff-lines.tsx'
import { whyNoLines } from './diff-pane.tsx'
import { FILE_ROW_HEIGHT, FileRow } from './file-row.tsx'

interface PlaceProps {
  root: string
  range: CommitRange
}

function CommittedDiff({ root, range, file: { path, status, renamedFrom } }: PlaceProps & { file: ChangedFile }) {
  const paths = useMemo(() => (renamedFrom ? [path, renamedFrom] : [path]), [path, renamedFrom])
  const { value: record } = useLoad(useCallback(() => yelto.gitCommittedDiff(root, range, paths), [root, range, paths]))
  const rows = useMemo(() => diffRows(record?.diff ?? ''), [record])
  return (
    <section className="diff" aria-label={`Дифф ${path}`}>
      {rows.length > 0 ? (
        <DiffLines rows={rows} />
      ) : (
        <div className="changes-note">{record ? whyNoLines(record, status) : <Progress>Читаю дифф…</Progress>}</div>
      )}
      {record?.truncated && <p className="diff-cut">Дифф обрезан — файл слишком большой</p>}
    </section>
  )
}

/** What commits have changed, to be looked at. `range` is the same object as long as it means the same. */
export function CommittedFiles({ root, range, empty }: PlaceProps & { empty: string }) {
  const load = useLoad(useCallback(() => yelto.gitCommitted(root, range), [root, range]))
  const [selected, setSelected] = useState('')
  return (
    <Loaded load={load} waiting="Читаю коммиты…">
      {({ files, error }) => {
        const file = files.find(({ path }) => path === selected)
        if (error) return <Notice kind="fail">{error}</Notice>
        if (files.length === 0) return <div className="changes-note">{empty}</div>
        return (
          <>
            <VirtualList className="changes-files" items={files} keyOf={({ path }) => path} rowHeight={FILE_ROW_HEIGHT}>
              {(each) => (
                <FileRow
                  file={each}
                  selected={each === file}
                  onClick={() => setSelected(each === file ? '' : each.path)}
                />
              )}
            </VirtualList>
            {file && <CommittedDiff key={file.path} root={root} range={range} file={file} />}
          </>
        )
      }}
    </Loaded>
  )
}
