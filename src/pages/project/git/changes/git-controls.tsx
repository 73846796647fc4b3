import { type KeyboardEvent, useState } from 'react'
import { baseName } from '#pages/kit/format'
import { knows } from '#pages/kit/system'
import {
  AIMED_CLICKS_ONLY,
  Button,
  type Disabled,
  Hint,
  Notice,
  TextArea,
  tip,
  useFocusBack,
  useTellWhenGone,
} from '#pages/kit/ui'
import { dropSent, useTypedText } from '#pages/model/chats'
import { messageOf } from '#shared/base'
import {
  type ChangedFile,
  followsOther,
  type GitAction,
  type GitActionResult,
  type GitDiffRecord,
  type GitLogEntry,
  type GitOperation,
  type GitStatusSnapshot,
} from '#shared/project/git'
import { AuthorForm } from './author-form.tsx'
import { OWN_REPOSITORY, ownRepository } from './file-row.tsx'
import { useChanges } from './store.ts'
import { useDiff } from './use-diff.ts'
import { useWork } from './use-work.ts'

const HISTORY_LENGTH = 15
/** The most that one action takes. */
const MOST_PATHS = 1000

const OPERATIONS: Record<GitOperation, string> = {
  merge: 'Идёт слияние: его завершит коммит',
  revert: 'Идёт отмена коммита: её завершит новый коммит',
  reverts:
    'Отменены ещё не все коммиты: после коммита продолжите в терминале командой git revert --continue (если остальные не нужны — git revert --quit)',
  'cherry-pick': 'Идёт перенос коммита: его завершит новый коммит',
  'cherry-picks':
    'Перенесены ещё не все коммиты: после коммита продолжите в терминале командой git cherry-pick --continue (если остальные не нужны — git cherry-pick --quit)',
  rebase: 'Идёт rebase: после коммита продолжите его в терминале командой git rebase --continue',
}

function readiness({ files, ahead }: GitStatusSnapshot): string {
  const staged = files.filter((file) => file.staged).length
  if (files.some(({ status }) => status === 'conflict')) return 'Есть конфликты'
  if (staged > 0) return `В индексе: ${staged} · весь репозиторий`
  if (files.length > 0) return 'Есть незакоммиченные изменения'
  return ahead ? `Не опубликовано коммитов: ${ahead}` : 'Рабочая копия чистая'
}

/**
 * Whether it goes into the index with all others. To add a file with a conflict says that it is resolved, and that is for the
 * user to say of each; so is that a secret shall be committed, or what he has just taken out of git.
 */
const goesWithAll = (file: ChangedFile) =>
  file.unstaged &&
  !ownRepository(file) &&
  file.status !== 'conflict' &&
  !file.isPrivate &&
  !(file.status === 'untracked' && file.staged)

/** Why there can be no commit yet, apart from its message. */
function lackingFor({ files, operation }: GitStatusSnapshot): string | undefined {
  if (files.some(({ status }) => status === 'conflict')) {
    return 'Сначала разрешите конфликты: уберите из файлов метки <<<<<<< и >>>>>>> и добавьте эти файлы в индекс'
  }
  // A merge that kept our side everywhere has nothing in the index.
  if (operation === 'merge' || files.some(({ staged }) => staged)) return undefined
  if (files.some(goesWithAll)) return 'Сначала добавьте изменения в индекс: кнопка «Всё в индекс»'
  return files.every(ownRepository) ? 'Изменений для коммита нет' : 'Сначала выберите файл и добавьте его в индекс'
}

/**
 * The index has no version to which it could go back: neither of a new file nor of one that `git add -N` has announced, also
 * under a new name.
 */
const isOnlyOnDisk = ({ status, staged }: ChangedFile) =>
  status === 'untracked' || (!staged && ['added', 'renamed', 'copied'].includes(status))

function questionFor(action: GitAction, { branch, upstream, files }: GitStatusSnapshot): string {
  if (action.kind === 'discard') {
    const isDeleted = files.some((file) => file.path === action.path && isOnlyOnDisk(file))
    const end = isDeleted ? ' Сам файл будет удалён из папки.' : ''
    return `Отменить изменения ${action.path}? Резервная копия останется в Git-каталоге.${end}`
  }
  if (action.kind === 'revert') return 'Создать новый коммит, отменяющий выбранный? История не переписывается.'
  if (action.kind === 'stage') {
    return `В файле ${action.paths[0]} остались метки конфликта <<<<<<<, и они попадут в коммит. Добавить его в индекс таким?`
  }
  if (branch && upstream && followsOther(branch, upstream)) {
    return `Ветка ${branch} связана с ${upstream}: коммиты попадут прямо туда. Если ей нужна своя ветка на сервере, отмените и выполните в терминале: git push -u origin HEAD. Опубликовать в ${upstream}?`
  }
  return 'Опубликовать текущую ветку в настроенный remote?'
}

function failureOf({ committed, error, backup }: GitActionResult): string {
  const made = committed ? `Коммит ${committed.slice(0, 8)} создан; публикация не завершена. ` : ''
  return `${made}${error || 'Ошибка Git'}${backup ? ` Копия: ${backup}` : ''}`
}

interface Asked {
  action: GitAction
  /** An agent may go on in the folder while the question is open. */
  seen: GitStatusSnapshot
}

interface GitControlsProps {
  root: string
  snapshot: GitStatusSnapshot
  /** the files that the list shows */
  listed: readonly ChangedFile[]
  /** the selected one */
  file?: ChangedFile
  /** the commit of the history that the user looks into */
  shown?: GitLogEntry
  onShow(commit: GitLogEntry | undefined): void
}

export function GitControls({ root, snapshot, listed, file, shown, onShow }: GitControlsProps) {
  const { revision, files, hasCommits, operation } = snapshot
  const { busy, outcome, run } = useWork()
  const tellWhenGone = useTellWhenGone()
  const place = `commit:${root}`
  const [message, setMessage] = useTypedText(place)
  const [asked, setAsked] = useState<Asked>()
  /** A commit that waits for its author. */
  const [unsigned, setUnsigned] = useState<Asked>()
  const [history, setHistory] = useState<GitLogEntry[]>()
  const blocked = busy || !revision || !knows('gitAction')
  const lacking = lackingFor(snapshot) ?? (message.trim() === '' && 'Напишите сообщение коммита')
  const commitButton = { size: 'small', disabled: blocked || lacking } as const
  const ask = (action: GitAction) => setAsked({ action, seen: snapshot })

  async function loadHistory(): Promise<undefined> {
    setHistory(await yelto.gitLog(root, HISTORY_LENGTH))
  }

  const tellOfFailure = (reason: string) => tellWhenGone(`Git-действие в «${baseName(root)}» не завершено: ${reason}`)

  async function perform(meant: GitAction, seen: GitStatusSnapshot, revision: string): Promise<string> {
    // The message may have been corrected while a question or the author's form was open.
    const action = 'message' in meant ? { ...meant, message } : meant
    const result = await yelto.gitAction({ root, revision, branch: seen.branch, action })
    // Hooks take minutes, in which the user may begin the next one.
    if (result.committed && 'message' in action) dropSent(place, action.message)
    setUnsigned(result.lacksAuthor ? { action, seen: { ...seen, revision } } : undefined)
    if (result.lacksAuthor) {
      tellOfFailure(failureOf(result))
      return ''
    }
    if (!result.ok) throw new Error(failureOf(result))
    return result.backup ? `Отменено. Копия: ${result.backup}` : 'Готово'
  }

  /** `seen`: what the user has decided on. Each of several actions begins where the last one has left the index. */
  function act(actions: readonly GitAction[], seen = snapshot) {
    const work = async () => {
      setAsked(undefined)
      setUnsigned(undefined)
      let told: string | undefined
      for (const action of actions) {
        if (told) await useChanges.getState().refresh(root)
        const now = told ? useChanges.getState().byRoot[root]?.revision : seen.revision
        if (!now) throw new Error('Репозиторий как раз меняется, поэтому сделано не всё. Повторите действие.')
        told = await perform(action, seen, now)
      }
      return told
    }
    const watched = () =>
      work().catch((failure: unknown) => {
        tellOfFailure(messageOf(failure))
        throw failure
      })
    void run(watched, () => Promise.allSettled([useChanges.getState().refresh(root), history && loadHistory()]))
  }

  return (
    <>
      {!snapshot.error && <Hint>{readiness(snapshot)}</Hint>}
      {operation && <Hint>{OPERATIONS[operation]}</Hint>}
      {files.length > 0 && (
        <FileButtons root={root} listed={listed} file={file} blocked={blocked} act={act} ask={ask} />
      )}
      <TextArea
        label="Сообщение коммита"
        placeholder="Сообщение коммита"
        rows={2}
        maxLength={10_000}
        value={message}
        onChange={setMessage}
      />
      <div className="changes-buttons">
        <Button {...commitButton} kind="primary" onClick={() => act([{ kind: 'commit', message }])}>
          Коммит
        </Button>
        <Button {...commitButton} onClick={() => ask({ kind: 'commit-push', message })}>
          Коммит + Push…
        </Button>
        <Button
          size="small"
          disabled={blocked || (!hasCommits && 'В репозитории ещё нет коммитов')}
          onClick={() => ask({ kind: 'push' })}
        >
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
          text={questionFor(asked.action, snapshot)}
          blocked={blocked}
          onConfirm={() => act([asked.action], asked.seen)}
          onCancel={() => setAsked(undefined)}
        />
      )}
      {unsigned && (
        <AuthorForm
          busy={busy}
          onSubmit={(name, email) => act([{ kind: 'set-author', name, email }, unsigned.action], unsigned.seen)}
        />
      )}
      {history && (
        <History
          commits={history}
          shown={shown?.hash}
          onShow={onShow}
          locked={blocked || (files.length > 0 && 'Сначала закоммитьте или отмените изменения рабочей копии')}
          ask={ask}
        />
      )}
      {outcome && <Notice kind={outcome.kind}>{outcome.text}</Notice>}
      {!knows('gitAction') && <Hint>Git-действия появятся после полного обновления приложения.</Hint>}
      {knows('gitAction') && !revision && !snapshot.error && <Hint>Обновите список перед действием.</Hint>}
    </>
  )
}

interface QuestionProps {
  text: string
  blocked: boolean
  onConfirm(): void
  onCancel(): void
}

function Question({ text, blocked, onConfirm, onCancel }: QuestionProps) {
  useFocusBack()
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.stopPropagation()
    onCancel()
  }
  return (
    <div className="changes-question" role="alert" onKeyDown={onKeyDown} {...AIMED_CLICKS_ONLY}>
      <p>{text}</p>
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
  listed: readonly ChangedFile[]
  file?: ChangedFile
  blocked: boolean
  act(actions: readonly GitAction[]): void
  ask(action: GitAction): void
}

/** Without a selected file they take all that the list shows. */
function FileButtons({ root, listed, file, blocked, act, ask }: FileButtonsProps) {
  const record = useDiff(root, file?.unstaged ? file.path : undefined, false)
  const chosen = file ? [file] : listed
  const toStage = file ? chosen.filter((each) => each.unstaged && !ownRepository(each)) : listed.filter(goesWithAll)
  const toUnstage = chosen.filter(({ staged }) => staged)
  const left = file ? [] : listed.filter(({ isPrivate }) => isPrivate)

  const isUnmerged = file?.status === 'conflict'
  /** The other one's version is still in it, as git has written it there. */
  const hasMarks = isUnmerged && /^\+<{7} /m.test(record?.diff ?? '')

  function move(kind: 'stage' | 'unstage', files: readonly ChangedFile[]) {
    // The source of a copy is a file of its own.
    const paths = files.flatMap(({ path, renamedFrom, status }) =>
      renamedFrom && status !== 'copied' ? [path, renamedFrom] : [path],
    )
    const parts = Array.from({ length: Math.ceil(paths.length / MOST_PATHS) }, (_, at) => ({
      kind,
      paths: paths.slice(at * MOST_PATHS, (at + 1) * MOST_PATHS),
    }))
    if (kind === 'stage' && hasMarks) ask({ kind, paths })
    else act(parts)
  }

  return (
    <>
      <div className="changes-buttons">
        <Button
          size="small"
          disabled={blocked || (isUnmerged && !record) || (toStage.length === 0 && whyNotStaged(file))}
          onClick={() => move('stage', toStage)}
        >
          {file ? 'В индекс' : 'Всё в индекс'}
        </Button>
        <Button
          size="small"
          disabled={blocked || (toUnstage.length === 0 && 'В индексе этих изменений нет')}
          onClick={() => move('unstage', toUnstage)}
        >
          {file ? 'Из индекса' : 'Всё из индекса'}
        </Button>
        <Button
          size="small"
          disabled={blocked || whyNotDiscarded(file, record)}
          onClick={() =>
            file && record?.fileRevision && ask({ kind: 'discard', path: file.path, fileRevision: record.fileRevision })
          }
          {...tip('Отменить только рабочую копию; изменения в индексе сохранятся')}
        >
          Отменить файл…
        </Button>
      </div>
      {left.length > 0 && (
        <Hint>
          «Всё в индекс» пропустит файлы, которым не место в коммите: {left[0]?.path}
          {left.length > 1 && ` и ещё ${left.length - 1}`}
        </Hint>
      )}
    </>
  )
}

function whyNotStaged(file: ChangedFile | undefined): string {
  if (file && ownRepository(file)) return OWN_REPOSITORY
  return file ? 'Все изменения файла уже в индексе' : 'В списке нет изменений, которые можно добавить все сразу'
}

function whyNotDiscarded(file: ChangedFile | undefined, record: GitDiffRecord | undefined): Disabled {
  if (!file) return 'Сначала выберите файл в списке'
  if (ownRepository(file)) return OWN_REPOSITORY
  if (file.status === 'conflict') return 'Сначала разрешите конфликт'
  if (!file.unstaged) return 'Изменения файла уже в индексе: сначала уберите их оттуда'
  return !record || (!record.fileRevision && 'Отменить можно изменения обычного файла до 32 МБ')
}

interface HistoryProps {
  commits: GitLogEntry[]
  /** its hash */
  shown?: string
  onShow(commit: GitLogEntry | undefined): void
  locked: Disabled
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
    {commits.length === HISTORY_LENGTH && (
      <li>
        <Hint>Показаны последние {HISTORY_LENGTH} коммитов.</Hint>
      </li>
    )}
  </ul>
)
