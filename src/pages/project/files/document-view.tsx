import { useState } from 'react'
import { baseName } from '#pages/kit/format'
import { YIELDS_KEYBOARD } from '#pages/kit/keyboard'
import { isPagePath, openFileOutside, pathToFileUrl, viewerKind } from '#pages/kit/links'
import { modLabel } from '#pages/kit/system'
import { askUser, Button, IconButton, lazyView, Notice, Progress, tellUser, tip } from '#pages/kit/ui'
import { openUrlInPane } from '#pages/model/browser'
import type { ShownFile } from '#pages/model/files'
import { MediaPreview } from '#pages/project/media'
import { inWrittenOrder } from '#shared/base'
import { type FilesDoc, isBusy, isEditable, isEdited, isRead, useFiles } from './documents.ts'

const CodeEditor = lazyView(async () => (await import('./editor/code-editor.tsx')).CodeEditor)

const CONFLICTS = {
  changed: 'Файл изменён снаружи. Ваш черновик сохранён в редакторе.',
  gone: 'Файл удалён снаружи, стал больше 2 МБ или больше не читается как текст. Ваш черновик сохранён в редакторе.',
}

const { edit, agree, reload, save, discard, follow } = useFiles.getState()

async function takeDisk(path: string) {
  const text = 'Загрузить файл с диска и заменить черновик?'
  if (await askUser({ text, confirm: 'Загрузить', danger: true })) await reload(path, true)
}

async function takeDraft(path: string) {
  const text = 'Записать ваш черновик поверх изменений на диске?'
  if (await askUser({ text, confirm: 'Записать', danger: true })) await save(path, true)
}

async function createAnew(path: string) {
  await follow(path)
  const { conflict, disk } = useFiles.getState().docs[path] ?? {}
  // It is there again, and the user sees now what stands in it.
  if (!conflict || disk) return
  const { exists } = await yelto.fsStat(path)
  if (exists) return takeDraft(path)
  const present = await yelto.pathResolve(path, '')
  if (!present.exists || present.path === path) return save(path, true)
  await tellUser(`Копии агента больше нет. В проекте этот файл: ${present.path}. Перенесите правки туда.`)
}

async function dropDraft(path: string) {
  const text = `Отбросить ваши правки в файле «${baseName(path)}»?`
  if (await askUser({ text, confirm: 'Отбросить', danger: true })) await discard(path)
}

interface TroubleProps {
  doc: FilesDoc
  comparing: boolean
  onCompare(): void
}

function Trouble({ doc, comparing, onCompare }: TroubleProps) {
  const { path, conflict, disk, error } = doc
  const edited = isEdited(doc)
  const button = (label: string, run: (path: string) => unknown) => (
    <Button size="small" disabled={isBusy(doc)} onClick={() => run(path)}>
      {label}
    </Button>
  )
  if (!conflict && !error) return null
  return (
    <div className="files-trouble" role="alert" data-conflict={conflict || undefined} {...YIELDS_KEYBOARD}>
      <p>
        {conflict ? CONFLICTS[disk ? 'changed' : 'gone'] : error}
        {conflict && error && <small>{error}</small>}
      </p>
      {conflict && disk && button(comparing ? 'Скрыть отличия' : 'Показать отличия', onCompare)}
      {conflict && disk && button('Загрузить с диска', takeDisk)}
      {conflict && disk && edited && button('Перезаписать диск моим', takeDraft)}
      {conflict && !disk && button('Создать файл заново', createAnew)}
      {!conflict && (edited ? button('Повторить сохранение', save) : button('Повторить чтение', reload))}
      {!conflict && !isRead(doc) && button('Открыть в приложении', openFileOutside)}
      {edited && !disk && button('Отбросить правки', dropDraft)}
    </div>
  )
}

interface BodyProps {
  doc: FilesDoc
  comparing: boolean
  goTo: Partial<ShownFile> | undefined
  onWent(): void
}

function Body({ doc, comparing, goTo, onWent }: BodyProps) {
  const { path, text, mtime, loading, binary, truncated, readOnly, disk, replaced } = doc
  // Only before the first text: a later read must leave caret, scrolling and undo as they are.
  if (!isRead(doc)) return <div className="files-message">{loading && <Progress>Читаю…</Progress>}</div>
  if (binary && viewerKind(path)) return <MediaPreview path={path} mtimeMs={mtime} />
  if (binary) {
    return (
      <div className="files-message">
        Двоичный файл
        <Button onClick={() => openFileOutside(path)}>Открыть в приложении</Button>
      </div>
    )
  }
  return (
    <>
      {truncated && <Notice>Файл больше 2 МБ. Показано начало, редактирование отключено.</Notice>}
      {readOnly && <Notice>Файл защищён от записи.</Notice>}
      <CodeEditor
        path={path}
        text={text}
        edited={isEdited(doc)}
        readOnly={!isEditable(doc)}
        other={comparing ? disk?.text : undefined}
        replaced={replaced}
        goTo={goTo}
        onWent={onWent}
        onChange={(draft) => edit(path, draft)}
        onSave={() => save(path)}
        onAgree={() => agree(path)}
      />
      <div className="files-message files-editor-awaited" role="status">
        Загружаю редактор…
      </div>
    </>
  )
}

interface DocumentViewProps {
  paneId: string
  doc: FilesDoc
  /** It is not the project's, but perhaps an agent's copy of a file that is. */
  isOutside: boolean
  /** A line to go to. */
  wanted: ShownFile | undefined
  onWent(): void
}

export function DocumentView({ paneId, doc, isOutside, wanted, onWent }: DocumentViewProps) {
  const { path, saving, binary } = doc
  const edited = isEdited(doc)
  const [comparing, setComparing] = useState(false)
  const [asked, setAsked] = useState<Partial<ShownFile>>()
  const went = () => {
    setAsked(undefined)
    if (wanted) onWent()
  }
  return (
    <>
      <header className="files-bar" {...YIELDS_KEYBOARD}>
        <span className="files-name" {...tip(inWrittenOrder(path))}>
          {inWrittenOrder(baseName(path))}
          {edited && ' •'}
          {isOutside && <span> — {inWrittenOrder(path.slice(0, -baseName(path).length - 1))}</span>}
        </span>
        {isPagePath(path) && (
          <Button
            kind="quiet"
            size="small"
            icon="browser"
            className="files-page"
            aria-label="Открыть страницу"
            disabled={edited && 'Сначала сохраните правки'}
            onClick={() => openUrlInPane(pathToFileUrl(path), { paneId })}
            {...tip('Открыть в браузере YeltoCode')}
          >
            <span>Открыть страницу</span>
          </Button>
        )}
        {edited && <IconButton icon="undo" label="Отбросить правки" onClick={() => dropDraft(path)} />}
        {!binary && isRead(doc) && (
          <IconButton icon="arrow-right" label="К строке…" hotkey="Ctrl+G" onClick={() => setAsked({})} />
        )}
        <Button
          size="small"
          disabled={saving || (!edited && 'Изменений нет') || !isEditable(doc)}
          onClick={() => save(path)}
        >
          {saving ? 'Сохраняю…' : 'Сохранить'}
          <kbd>{modLabel()} S</kbd>
        </Button>
      </header>
      <Trouble doc={doc} comparing={comparing} onCompare={() => setComparing(!comparing)} />
      <Body doc={doc} comparing={comparing && !!doc.conflict} goTo={asked ?? wanted} onWent={went} />
    </>
  )
}
