import { type KeyboardEvent, useState } from 'react'
import { knows } from '#pages/kit/system'
import { Button, Hint, Notice, TextArea, tip, useFocusBack } from '#pages/kit/ui'
import { useTypedText } from '#pages/model/chats'
import type { ChangedFile, GitAction, GitActionResult, GitLogEntry, GitStatusSnapshot } from '#shared/project/git'
import { diffKey, useChanges } from './store.ts'
import { useWork } from './use-work.ts'

const HISTORY_LENGTH = 15

function readiness({ files, ahead }: GitStatusSnapshot): string {
  const staged = files.filter((file) => file.staged).length
  if (files.some(({ status }) => status === 'conflict')) return 'Есть конфликты'
  if (staged > 0) return `В индексе: ${staged} · весь репозиторий`
  if (files.length > 0) return 'Есть несохранённые изменения'
  return ahead ? `Не опубликовано коммитов: ${ahead}` : 'Рабочая копия чистая'
}

function questionFor(action: GitAction): string {
  if (action.kind === 'discard') return `Отменить изменения ${action.path}? Резервная копия останется в Git-каталоге.`
  if (action.kind === 'revert') return 'Создать новый коммит, отменяющий выбранный? История не переписывается.'
  return 'Опубликовать текущую ветку в настроенный remote?'
}

function failureOf({ committed, error, backup }: GitActionResult): string {
  const made = committed ? `Коммит ${committed.slice(0, 8)} создан; публикация не завершена. ` : ''
  return `${made}${error || 'Ошибка Git'}${backup ? ` Копия: ${backup}` : ''}`
}

interface GitControlsProps {
  root: string
  snapshot: GitStatusSnapshot
  /** the selected one */
  file?: ChangedFile
  /** the commit of the history that the user looks into */
  shown?: GitLogEntry
  onShow(commit: GitLogEntry | undefined): void
}

export function GitControls({ root, snapshot, file, shown, onShow }: GitControlsProps) {
  const { revision, files, hasCommits } = snapshot
  const { busy, outcome, run } = useWork()
  const [message, setMessage] = useTypedText(`commit:${root}`)
  const [asked, setAsked] = useState<GitAction>()
  const [history, setHistory] = useState<GitLogEntry[]>()
  const blocked = busy || !revision || !knows('gitAction')
  const hasStaged = files.some(({ staged }) => staged)
  const canCommit = !blocked && hasStaged && message.trim() !== ''
  const lacking = hasStaged ? 'Напишите сообщение коммита' : 'Сначала выберите файл и нажмите «В индекс»'
  const commitButton = {
    size: 'small',
    disabled: !canCommit,
    ...(!canCommit && files.length > 0 && tip(lacking)),
  } as const

  async function loadHistory(): Promise<undefined> {
    setHistory(await yelto.gitLog(root, HISTORY_LENGTH))
  }

  function act(action: GitAction) {
    const work = async () => {
      setAsked(undefined)
      const result = revision && (await yelto.gitAction({ root, revision, action }))
      if (!result) return
      if (result.committed) setMessage('')
      if (!result.ok) throw new Error(failureOf(result))
      return result.backup ? `Отменено. Копия: ${result.backup}` : 'Готово'
    }
    void run(work, () => Promise.allSettled([useChanges.getState().refresh(root), history && loadHistory()]))
  }

  return (
    <>
      {!snapshot.error && <Hint>{readiness(snapshot)}</Hint>}
      {files.length > 0 && <FileButtons root={root} file={file} blocked={blocked} act={act} ask={setAsked} />}
      <TextArea
        label="Сообщение коммита"
        placeholder="Сообщение коммита"
        rows={2}
        maxLength={10_000}
        value={message}
        onChange={setMessage}
      />
      <div className="changes-buttons">
        <Button {...commitButton} kind="primary" onClick={() => act({ kind: 'commit', message })}>
          Коммит
        </Button>
        <Button {...commitButton} onClick={() => setAsked({ kind: 'commit-push', message })}>
          Коммит + Push…
        </Button>
        <Button size="small" disabled={blocked || !hasCommits} onClick={() => setAsked({ kind: 'push' })}>
          Push…
        </Button>
        <Button
          size="small"
          aria-pressed={!!history}
          disabled={busy}
          onClick={() => {
            onShow(undefined)
            if (history) setHistory(undefined)
            else void run(loadHistory)
          }}
        >
          История
        </Button>
      </div>
      {asked && (
        <Question
          action={asked}
          blocked={blocked}
          onConfirm={() => act(asked.kind === 'commit-push' ? { ...asked, message } : asked)}
          onCancel={() => setAsked(undefined)}
        />
      )}
      {history && (
        <History
          commits={history}
          shown={shown?.hash}
          onShow={onShow}
          locked={blocked || files.length > 0}
          ask={setAsked}
        />
      )}
      {outcome && <Notice kind={outcome.kind}>{outcome.text}</Notice>}
      {!knows('gitAction') && <Hint>Git-действия появятся после полного обновления приложения.</Hint>}
      {knows('gitAction') && !revision && <Hint>Обновите список перед действием.</Hint>}
    </>
  )
}

interface QuestionProps {
  action: GitAction
  blocked: boolean
  onConfirm(): void
  onCancel(): void
}

function Question({ action, blocked, onConfirm, onCancel }: QuestionProps) {
  useFocusBack()
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.stopPropagation()
    onCancel()
  }
  return (
    <div className="changes-question" role="alert" onKeyDown={onKeyDown}>
      <p>{questionFor(action)}</p>
      <div className="changes-buttons">
        <Button size="small" kind="primary" disabled={blocked} onClick={onConfirm}>
          Подтвердить
        </Button>
        <Button size="small" autoFocus onClick={onCancel}>
          Отмена
        </Button>
      </div>
    </div>
  )
}

interface FileButtonsProps {
  root: string
  file?: ChangedFile
  blocked: boolean
  act(action: GitAction): void
  ask(action: GitAction): void
}

/** There also while no file is selected: appearing, they would push the list away from under the pointer. */
function FileButtons({ root, file, blocked, act, ask }: FileButtonsProps) {
  const { path = '', renamedFrom, status, staged, unstaged } = file ?? {}
  const fileRevision = useChanges(({ diffs }) => diffs[diffKey(root, path, false)]?.fileRevision)
  // The source of a copy is a file of its own.
  const paths = renamedFrom && status !== 'copied' ? [path, renamedFrom] : [path]
  return (
    <div className="changes-buttons">
      <Button size="small" disabled={blocked || !unstaged} onClick={() => act({ kind: 'stage', paths })}>
        В индекс
      </Button>
      <Button size="small" disabled={blocked || !staged} onClick={() => act({ kind: 'unstage', paths })}>
        Из индекса
      </Button>
      <Button
        size="small"
        disabled={blocked || !unstaged || !fileRevision}
        onClick={() => fileRevision && ask({ kind: 'discard', path, fileRevision })}
        {...tip('Отменить только рабочую копию; изменения в индексе сохранятся')}
      >
        Отменить файл…
      </Button>
    </div>
  )
}

interface HistoryProps {
  commits: GitLogEntry[]
  /** its hash */
  shown?: string
  onShow(commit: GitLogEntry | undefined): void
  locked: boolean
  ask(action: GitAction): void
}

const History = ({ commits, shown, onShow, locked, ask }: HistoryProps) => (
  <ul className="changes-history" aria-label="История">
    {commits.map((commit) => (
      <li key={commit.hash}>
        <button
          type="button"
          className="ui-item"
          aria-pressed={commit.hash === shown}
          onClick={() => onShow(commit.hash === shown ? undefined : commit)}
          {...tip(`Показать, что изменил этот коммит\n${commit.hash}`)}
        >
          <span>
            <code>{commit.short}</code> {commit.subject}
          </span>
        </button>
        <Button
          size="small"
          kind="quiet"
          disabled={locked}
          onClick={() => ask({ kind: 'revert', commit: commit.hash })}
        >
          Revert…
        </Button>
      </li>
    ))}
  </ul>
)
