import { useEffect, useMemo, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { Button, EmptyState, IconButton, Notice, Progress, Spinner, TextInput, tip, VirtualList } from '#pages/kit/ui'
import { Integrations } from '#pages/project/integrations'
import type { ChangedFile, GitStatusSnapshot } from '#shared/project/git'
import { DiffPane } from './diff-pane.tsx'
import { FileRow, LineCounts } from './file-row.tsx'
import { GitControls } from './git-controls.tsx'
import { useChanges } from './store.ts'
import './changes.css'

/** A list that is younger is not read again for being shown. */
const FRESH_MS = 5000
const FILE_ROW_HEIGHT = 28

interface ChangesViewProps {
  root: string
  /** whose draft takes the review's comments */
  chatId?: string
  onClose(): void
}

const sum = (files: readonly ChangedFile[], count: 'add' | 'del') =>
  files.reduce((total, file) => total + (file[count] ?? 0), 0)

/** What changed in a folder's repository, with the means to stage, commit and review it. */
export function ChangesView({ root, chatId, onClose }: ChangesViewProps) {
  const snapshot = useChanges(({ byRoot }) => byRoot[root])
  const loading = useChanges((changes) => changes.loading[root])
  const selectedPath = useChanges(({ selected }) => selected[root])
  const onlyHere = useChanges((changes) => changes.onlyHere)
  const { refresh, select, setOnlyHere } = useChanges.getState()
  const [search, setSearch] = useState('')
  const [providers, setProviders] = useState(false)

  useEffect(() => {
    const { byRoot, refresh } = useChanges.getState()
    if (Date.now() - (byRoot[root]?.ts ?? 0) >= FRESH_MS) void refresh(root)
  }, [root])

  const files = useMemo(() => {
    const within = onlyHere && snapshot?.prefix ? `${snapshot.prefix}/` : ''
    const wanted = search.toLowerCase()
    return (snapshot?.files ?? []).filter(({ path }) => path.startsWith(within) && path.toLowerCase().includes(wanted))
  }, [snapshot, onlyHere, search])
  const selected = files.find(({ path }) => path === selectedPath)

  return (
    <aside className="changes" aria-label="Изменения">
      <header className="changes-head">
        <Icon name="diff" />
        <h2>Изменения</h2>
        <span className="changes-branch" {...(snapshot?.branch && tip(snapshot.branch))}>
          {snapshot?.branch}
        </span>
        {files.length > 0 && (
          <span className="changes-counts">
            {files.length} <LineCounts add={sum(files, 'add')} del={sum(files, 'del')} />
          </span>
        )}
        {snapshot?.prefix && (
          <IconButton
            icon="folder"
            pressed={onlyHere}
            label={
              onlyHere ? 'Показаны файлы только этой папки. Показать весь репозиторий' : 'Показать только эту папку'
            }
            onClick={() => setOnlyHere(!onlyHere)}
          />
        )}
        {'integrationsList' in yelto && (
          <Button kind="quiet" size="small" onClick={() => setProviders(true)} {...tip('PR/MR и проверки провайдера')}>
            PR
          </Button>
        )}
        <span className="changes-refresh" aria-busy={loading}>
          <IconButton icon="refresh" label="Обновить" onClick={() => refresh(root)} />
          {loading && <Spinner />}
        </span>
        <IconButton icon="close" label="Закрыть панель" aria-label="Закрыть" onClick={onClose} />
      </header>
      {snapshot?.repo && (
        <div className="changes-controls">
          <TextInput label="Найти изменённый файл" placeholder="Найти файл…" value={search} onChange={setSearch} />
          <GitControls key={root} root={root} snapshot={snapshot} file={selected} />
        </div>
      )}
      {files.length === 0 ? (
        <NoFiles snapshot={snapshot} loading={loading} searched={search !== ''} />
      ) : (
        <VirtualList className="changes-files" items={files} keyOf={({ path }) => path} rowHeight={FILE_ROW_HEIGHT}>
          {(file) => (
            <FileRow
              file={file}
              selected={file === selected}
              onClick={() => select(root, file === selected ? undefined : file.path)}
            />
          )}
        </VirtualList>
      )}
      {providers && <Integrations root={root} onClose={() => setProviders(false)} />}
      {selected && <DiffPane key={`${root}|${selected.path}`} root={root} file={selected} chatId={chatId} />}
    </aside>
  )
}

function NoFiles({
  snapshot,
  loading,
  searched,
}: {
  snapshot?: GitStatusSnapshot
  loading?: boolean
  searched: boolean
}) {
  if (!snapshot)
    return <div className="changes-note">{loading ? <Progress>Смотрю git status…</Progress> : 'Нет данных'}</div>
  if (snapshot.error) {
    return (
      <div className="changes-note">
        <Notice kind="fail">{snapshot.error}</Notice>
      </div>
    )
  }
  if (!snapshot.repo) {
    return (
      <EmptyState icon="folder" title="Папка не под git.">
        Изменения видны только в репозитории: выполните <code>git init</code> в папке проекта.
      </EmptyState>
    )
  }
  if (searched && snapshot.files.length > 0) return <div className="changes-note">Ничего не найдено.</div>
  const title = snapshot.hasCommits ? 'В рабочей копии нет изменений.' : 'Репозиторий без коммитов, файлов пока нет.'
  return (
    <EmptyState icon="diff" title={title}>
      Когда агент поправит файлы, они появятся здесь вместе с диффом.
    </EmptyState>
  )
}
