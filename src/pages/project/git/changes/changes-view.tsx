import { useEffect, useMemo, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { knows } from '#pages/kit/system'
import {
  Button,
  EmptyState,
  Hint,
  IconButton,
  Notice,
  Progress,
  Segmented,
  Spinner,
  TextInput,
  tip,
  VirtualList,
} from '#pages/kit/ui'
import { typedIn } from '#pages/model/chats'
import { Integrations } from '#pages/project/integrations'
import { plural } from '#shared/base'
import type { ChangedFile, GitLogEntry, GitStatusSnapshot } from '#shared/project/git'
import type { TaskChanges } from '#shared/team/tasks'
import { CommittedFiles } from './committed-files.tsx'
import { DiffPane } from './diff-pane.tsx'
import { FILE_ROW_HEIGHT, FileRow, LineCounts } from './file-row.tsx'
import { FRESH_MS, followChanges } from './follow.ts'
import { GitControls } from './git-controls.tsx'
import { OpenComments } from './line-review.tsx'
import { reviewPlace, useChanges } from './store.ts'
import './changes.css'

interface ChangesViewProps {
  root: string
  /** whose draft takes the review's comments */
  chatId?: string
  /** Of a task's folder: what the task brings into its project. `loading` until that is known. */
  result?: TaskChanges | 'loading'
  onClose(): void
}

const SIDES = [
  { value: 'result', label: 'Результат задачи' },
  { value: 'working', label: 'Рабочая копия' },
] as const
type Side = (typeof SIDES)[number]['value']

/** A file that was committed while the user wrote a comment on it. */
const UNCHANGED = { status: 'modified', staged: false, unstaged: false } as const

const sum = (files: readonly ChangedFile[], count: 'add' | 'del') =>
  files.reduce((total, file) => total + (file[count] ?? 0), 0)

/** What changed in a folder's repository, with the means to stage, commit and review it. */
export function ChangesView({ root, chatId, result, onClose }: ChangesViewProps) {
  const snapshot = useChanges(({ byRoot }) => byRoot[root])
  const loading = useChanges((changes) => changes.loading[root])
  const selectedPath = useChanges(({ selected }) => selected[root])
  const onlyHere = useChanges((changes) => changes.onlyHere)
  const { refresh, select, setOnlyHere } = useChanges.getState()
  const [search, setSearch] = useState('')
  const [providers, setProviders] = useState(false)
  const [side, setSide] = useState<Side>('result')
  const [commit, setCommit] = useState<GitLogEntry>()
  const showsResult = result !== undefined && side === 'result'

  useEffect(() => {
    const { byRoot, refresh } = useChanges.getState()
    if (Date.now() - (byRoot[root]?.ts ?? 0) >= FRESH_MS) void refresh(root)
  }, [root])

  const isRead = snapshot !== undefined
  const { toplevel, gitDir } = snapshot ?? {}
  useEffect(() => {
    if (!isRead) return
    // Without a repository its folder is waited for.
    return followChanges(root, toplevel && gitDir ? [toplevel, gitDir] : [`${root}/.git`])
  }, [root, isRead, toplevel, gitDir])

  const files = useMemo(() => {
    const within = onlyHere && snapshot?.prefix ? `${snapshot.prefix}/` : ''
    const wanted = search.toLowerCase()
    return (snapshot?.files ?? []).filter(({ path }) => path.startsWith(within) && path.toLowerCase().includes(wanted))
  }, [snapshot, onlyHere, search])
  const selected = files.find(({ path }) => path === selectedPath)
  const commented = useChanges(({ picked }) => picked[reviewPlace(root, selectedPath ?? '')]?.anchor.path)
  const isListed = snapshot?.files.some(({ path }) => path === commented)
  const compared = selected ?? (commented && !isListed ? { ...UNCHANGED, path: commented } : undefined)

  const list =
    files.length === 0 ? (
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
    )

  return (
    <aside className="changes" aria-label="Изменения">
      <header className="changes-head">
        <Icon name="diff" />
        <h2 className="ui-label">Изменения</h2>
        <span className="changes-branch" {...(snapshot?.branch && tip(snapshot.branch))}>
          {snapshot?.branch}
        </span>
        {files.length > 0 && !showsResult && (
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
      {result && (
        <div className="changes-controls">
          <Segmented<Side> label="Что показывать" value={side} options={SIDES} onChange={setSide} />
        </div>
      )}
      {showsResult && <TaskResult result={result} unsaved={snapshot?.files.length ?? 0} />}
      {snapshot?.repo && !showsResult && (
        <div className="changes-controls">
          <TextInput label="Найти изменённый файл" placeholder="Найти файл…" value={search} onChange={setSearch} />
          <GitControls
            key={root}
            root={root}
            snapshot={snapshot}
            listed={files}
            file={selected}
            shown={commit}
            onShow={setCommit}
          />
        </div>
      )}
      {!showsResult && (commit ? <Commit root={root} commit={commit} onClose={() => setCommit(undefined)} /> : list)}
      {providers && <Integrations root={root} onClose={() => setProviders(false)} />}
      {snapshot?.repo && !compared && !showsResult && !commit && (
        <>
          <BegunComments root={root} files={snapshot.files} />
          <OpenComments root={root} chatId={chatId} revision={snapshot.ts} />
        </>
      )}
      {compared && !showsResult && !commit && (
        <DiffPane key={`${root}|${compared.path}`} root={root} file={compared} chatId={chatId} />
      )}
    </aside>
  )
}

/** Those on changes that were committed meanwhile: the list of files no longer leads there. */
function BegunComments({ root, files }: Pick<GitStatusSnapshot, 'root' | 'files'>) {
  const picked = useChanges((changes) => changes.picked)
  return Object.values(picked).map((line) => {
    const path = line?.anchor.path ?? ''
    const place = reviewPlace(root, path)
    if (picked[place] !== line || !typedIn(place) || files.some((file) => file.path === path)) return null
    return (
      <Button key={path} size="small" kind="quiet" onClick={() => useChanges.getState().select(root, path)}>
        Дописать замечание · {path}
      </Button>
    )
  })
}

/** What the user accepts with the task: its commits, and nothing else. */
function TaskResult({ result, unsaved }: { result: TaskChanges | 'loading'; unsaved: number }) {
  if (result === 'loading') return <Progress>Читаю результат…</Progress>
  const { root, range, targetBranch, accepted } = result
  return (
    <>
      <div className="changes-controls">
        <Hint>{accepted ? `Принято в ветку ${targetBranch}.` : `Это «Принять» внесёт в ветку ${targetBranch}.`}</Hint>
        {unsaved > 0 && !accepted && (
          <Notice>
            Ещё не закоммичено: {unsaved} {plural(unsaved, 'файл', 'файла', 'файлов')}. В результат войдут только
            коммиты агента.
          </Notice>
        )}
      </div>
      <CommittedFiles root={root} range={range} empty="Агент ещё ничего не закоммитил." />
    </>
  )
}

function Commit({ root, commit, onClose }: { root: string; commit: GitLogEntry; onClose(): void }) {
  const { hash, short, subject } = commit
  const range = useMemo(() => ({ to: hash }), [hash])
  return (
    <>
      <div className="changes-commit">
        <span {...tip(subject)}>
          <code>{short}</code> {subject}
        </span>
        <Button size="small" onClick={onClose}>
          К изменениям
        </Button>
      </div>
      <CommittedFiles key={hash} root={root} range={range} empty="Коммит не меняет файлов." />
    </>
  )
}

async function trust(root: string) {
  if (await yelto.gitTrust(root)) await useChanges.getState().refresh(root)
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
        {snapshot.needsTrust && knows('gitTrust') && (
          <Button onClick={() => trust(snapshot.root)}>Доверять папке…</Button>
        )}
      </div>
    )
  }
  if (!snapshot.repo) {
    return (
      <EmptyState icon="folder" title="Папка не под git.">
        Изменения видны только в репозитории. Попросите агента создать его: «Выполни git init в папке проекта». Если
        репозитории лежат внутри папки, откройте нужный отдельным воркспейсом.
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
