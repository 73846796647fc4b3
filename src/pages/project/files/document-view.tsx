import { baseName } from '#pages/kit/format'
import { viewerKind } from '#pages/kit/links'
import { modLabel } from '#pages/kit/system'
import { askUser, Button, lazyView, Notice, Progress, tip } from '#pages/kit/ui'
import { MediaPreview } from '#pages/project/media'
import { type FilesDoc, isBusy, isEditable, isEdited, useFiles } from './documents.ts'

const CodeEditor = lazyView(async () => (await import('./editor/code-editor.tsx')).CodeEditor)

const { edit, reload, save } = useFiles.getState()

async function takeDisk(path: string) {
  const text = 'Загрузить файл с диска и заменить черновик?'
  if (await askUser({ text, confirm: 'Загрузить', danger: true })) await reload(path, true)
}

async function takeDraft(path: string) {
  const text = 'Записать ваш черновик поверх изменений на диске?'
  if (await askUser({ text, confirm: 'Записать', danger: true })) await save(path, true)
}

function Trouble({ doc }: { doc: FilesDoc }) {
  const { path, conflict, error } = doc
  const edited = isEdited(doc)
  const button = (label: string, run: (path: string) => Promise<void>) => (
    <Button size="small" disabled={isBusy(doc)} onClick={() => run(path)}>
      {label}
    </Button>
  )
  if (!conflict && !error) return null
  return (
    <div className="files-trouble" role="alert" data-conflict={conflict || undefined}>
      <p>
        {conflict ? 'Файл изменён снаружи. Ваш черновик сохранён в редакторе.' : error}
        {conflict && error && <small>{error}</small>}
      </p>
      {conflict && button('Загрузить с диска', takeDisk)}
      {conflict && edited && button('Перезаписать диск моим', takeDraft)}
      {!conflict && (edited ? button('Повторить сохранение', save) : button('Повторить чтение', reload))}
    </div>
  )
}

function Body({ doc }: { doc: FilesDoc }) {
  const { path, text, mtime, loading, binary, truncated } = doc
  // Only before the first text: a later read must leave caret, scrolling and undo as they are.
  if (loading && mtime === 0) {
    return (
      <div className="files-message">
        <Progress>Читаю…</Progress>
      </div>
    )
  }
  if (binary && viewerKind(path)) return <MediaPreview path={path} mtimeMs={mtime} />
  if (binary) {
    return (
      <div className="files-message">
        Двоичный файл
        <Button onClick={() => yelto.openPath(path)}>Открыть в приложении</Button>
      </div>
    )
  }
  return (
    <>
      {truncated && <Notice>Файл больше 2 МБ. Показано начало, редактирование отключено.</Notice>}
      <CodeEditor
        path={path}
        text={text}
        readOnly={!isEditable(doc)}
        onChange={(draft) => edit(path, draft)}
        onSave={() => save(path)}
      />
      <div className="files-message files-editor-awaited" role="status">
        Загружаю редактор…
      </div>
    </>
  )
}

export function DocumentView({ doc }: { doc: FilesDoc }) {
  const { path, saving } = doc
  const edited = isEdited(doc)
  return (
    <>
      <header className="files-bar">
        <span className="files-name" {...tip(path)}>
          {baseName(path)}
          {edited && ' •'}
        </span>
        <Button size="small" disabled={!edited || saving || !isEditable(doc)} onClick={() => save(path)}>
          {saving ? 'Сохраняю…' : 'Сохранить'}
          <kbd>{modLabel()} S</kbd>
        </Button>
      </header>
      <Trouble doc={doc} />
      <Body doc={doc} />
    </>
  )
}
