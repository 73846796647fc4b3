import { useMemo, useState } from 'react'
import { knows } from '#pages/kit/system'
import { Notice, Progress, Segmented } from '#pages/kit/ui'
import type { DiffLine } from '#shared/project/diff'
import type { ChangedFile, FileStatus, GitDiffRecord } from '#shared/project/git'
import { DiffLines, diffRows } from './diff-lines.tsx'
import { OWN_REPOSITORY, ownRepository } from './file-row.tsx'
import { LineReview } from './line-review.tsx'
import { reviewPlace, useChanges } from './store.ts'
import { useDiff } from './use-diff.ts'
import { useWork } from './use-work.ts'

const SIDES = [
  { value: 'working', label: 'рабочая копия' },
  { value: 'index', label: 'индекс' },
] as const

/** The file's contents say nothing: only its name or rights have changed, or it has none. */
const WITHOUT_LINES: Partial<Record<FileStatus, string>> = {
  added: 'Файл пуст',
  untracked: 'Файл пуст',
  deleted: 'Файл был пуст',
  renamed: 'Файл только переименован, его содержимое прежнее',
  conflict: 'Файл такой же, как в вашей ветке. Если так и нужно, добавьте его в индекс.',
  copied: 'Файл только скопирован, его содержимое прежнее',
}

export function whyNoLines({ ok, error, binary, truncated }: GitDiffRecord, status: FileStatus) {
  if (!ok) return <Notice kind="fail">{error || 'Не удалось получить дифф'}</Notice>
  if (binary) return 'Бинарный файл — дифф не показывается'
  return truncated ? null : (WITHOUT_LINES[status] ?? 'Пустой дифф')
}

/** The diff of one file. Made anew for each file. */
export function DiffPane({ root, file, chatId }: { root: string; file: ChangedFile; chatId?: string }) {
  const { path } = file
  const both = file.staged && file.unstaged
  const [side, setSide] = useState<'working' | 'index'>('working')
  if (!both && side !== 'working') setSide('working')
  const staged = both ? side === 'index' : file.staged

  const record = useDiff(root, path, staged)
  const { revision, fileRevision, diffRevision, diff = '' } = record ?? {}
  const rows = useMemo(() => diffRows(diff), [diff])
  const { busy, outcome, run } = useWork()
  const picked = useChanges((changes) => changes.picked[reviewPlace(root, path)])
  const setPicked = useChanges.getState().pick

  const isCommitted = !file.staged && !file.unstaged
  function noLines(of: GitDiffRecord) {
    if (isCommitted) return 'Этих изменений в рабочей копии больше нет'
    return ownRepository(file) && !of.ok ? OWN_REPOSITORY : whyNoLines(of, file.status)
  }

  const moveHunk = (hunkId: string) =>
    run(async () => {
      if (!revision || !fileRevision || !knows('gitAction')) return
      const action = { kind: staged ? 'unstage-hunk' : 'stage-hunk', path, fileRevision, hunkId } as const
      const { ok, error } = await yelto.gitAction({ root, revision, action })
      if (!ok) throw new Error(error || 'Не удалось изменить индекс для фрагмента')
      await useChanges.getState().refresh(root)
      return undefined
    })

  // The order of the fields counts: a comment sent twice is recognised by its anchor's text.
  const pick =
    revision && fileRevision && diffRevision
      ? ({ oldNo = 0, newNo, text }: DiffLine) => {
          const side = newNo === undefined ? 'old' : 'new'
          const anchor = { path, staged, side, line: newNo ?? oldNo, revision, fileRevision, diffRevision } as const
          setPicked(root, path, { anchor, quote: text })
        }
      : undefined

  return (
    <section className="diff" aria-label={`Дифф ${path}`}>
      {(both || outcome) && (
        <div className="diff-bar">
          {both && <Segmented<typeof side> label="Что показывать" value={side} options={SIDES} onChange={setSide} />}
          {outcome && <Notice kind="fail">{outcome.text}</Notice>}
        </div>
      )}
      {rows.length > 0 ? (
        <DiffLines
          key={String(staged)}
          rows={rows}
          hunkIds={record?.hunkIds}
          hunkLabel={staged ? 'Убрать фрагмент из коммита' : 'Включить фрагмент в коммит'}
          busy={busy}
          picked={picked?.anchor.diffRevision === diffRevision ? picked?.anchor : undefined}
          onHunk={moveHunk}
          onPick={pick}
        />
      ) : (
        <div className="changes-note">{record ? noLines(record) : <Progress>Читаю дифф…</Progress>}</div>
      )}
      {record?.truncated && <p className="diff-cut">Дифф обрезан — файл слишком большой</p>}
      <LineReview
        root={root}
        path={path}
        record={record}
        picked={picked}
        chatId={chatId}
        onClear={() => setPicked(root, path)}
      />
    </section>
  )
}
