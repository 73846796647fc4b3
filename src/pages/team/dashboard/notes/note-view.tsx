import { TAKES_LETTERS } from '#pages/kit/keyboard'
import { Button, IconButton, Notice, TextArea } from '#pages/kit/ui'
import { type MemoryNote, wikiLinks } from '#shared/project/notes'
import type { NoteEditor, OpenNote } from './note-editor.ts'

const Links = ({ label, names, onOpen }: { label: string; names: string[]; onOpen(name: string): void }) =>
  names.length > 0 && (
    <div className="memory-links">
      <small>{label}</small>
      {names.map((name) => (
        <Button key={name} size="small" onClick={() => onOpen(name)}>
          <span className="ui-label">{name}</span>
        </Button>
      ))}
    </div>
  )

/** What is typed first goes on with the note: a new one begins with its heading. */
const caretToEnd = (field: HTMLTextAreaElement | null) =>
  field?.setSelectionRange(field.value.length, field.value.length)

interface NoteViewProps {
  editor: NoteEditor
  note: OpenNote
  notes: readonly MemoryNote[]
}

export function NoteView({ editor, note: { name, text, dirty, offered }, notes }: NoteViewProps) {
  const backlinks = notes.filter((other) => other.name !== name && other.links.includes(name))
  return (
    <div className="memory-note">
      <header>
        <h3 className="ui-label">
          {name}
          {dirty && ' •'}
        </h3>
        <Button size="small" disabled={!dirty && 'Изменений нет'} onClick={editor.save}>
          Сохранить
        </Button>
        <IconButton icon="trash" label="Удалить" onClick={editor.remove} />
      </header>
      {offered && (
        <Notice kind="warn">
          Прошлая правка этой заметки осталась в черновике.
          <span className="memory-offer">
            <Button size="small" onClick={() => editor.answerOffer(true)}>
              Восстановить
            </Button>
            <Button size="small" kind="quiet" onClick={() => editor.answerOffer(false)}>
              Отбросить
            </Button>
          </span>
        </Notice>
      )}
      <TextArea
        ref={caretToEnd}
        label="Текст заметки"
        {...TAKES_LETTERS}
        autoFocus
        value={text}
        readOnly={!!offered}
        onChange={editor.edit}
      />
      <Links label="Ссылки:" names={wikiLinks(text)} onOpen={editor.open} />
      <Links label="Обратные:" names={backlinks.map((other) => other.name)} onOpen={editor.open} />
    </div>
  )
}
