import { type KeyboardEvent, useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { Button, IconButton, onReturn, TextEntry, tip, useFocusBack } from '#pages/kit/ui'
import { useWorkspaceStatus } from '#pages/model/statuses'
import { letterOf } from '#shared/window/keys'
import type { Workspace } from '#shared/window/state'
import { createNoteEditor } from './note-editor.ts'
import { NoteView } from './note-view.tsx'
import './memory.css'

function Creator({ onCreate, onClose }: { onCreate(name: string): void; onClose(): void }) {
  const [name, setName] = useState('')
  useFocusBack()
  function create() {
    onClose()
    onCreate(name)
  }
  return (
    <div className="memory-creator">
      <TextEntry
        label="Имя заметки"
        placeholder="Имя заметки"
        autoFocus
        value={name}
        onChange={setName}
        onKeyDown={(event) => {
          if (event.key !== 'Escape') return
          event.preventDefault()
          onClose()
        }}
        action="Создать"
        onSubmit={create}
      />
      <IconButton icon="close" label="Отмена" onClick={onClose} />
    </div>
  )
}

const NoFolder = ({ onInit }: { onInit(): void }) => (
  <div className="drawer-hint memory-missing">
    <p>
      В проекте ещё нет общей памяти. Создайте папку <code>.yeltomemory/</code> с руководством — её смогут читать и
      пополнять агенты.
    </p>
    <Button kind="primary" onClick={onInit}>
      Инициализировать память
    </Button>
  </div>
)

function Notes({ workspace }: { workspace: Workspace }) {
  const [editor] = useState(() => createNoteEditor(workspace.root))
  const { list, note } = useStore(editor.store)
  const [creating, setCreating] = useState(false)
  const { finishedAt } = useWorkspaceStatus(workspace)

  // biome-ignore lint/correctness/useExhaustiveDependencies: an agent that has finished may have written notes
  useEffect(() => void editor.follow(), [editor, finishedAt])
  useEffect(() => onReturn(editor.follow), [editor])

  useEffect(() => {
    // A window that closes unmounts nothing.
    addEventListener('pagehide', editor.leave)
    return () => {
      removeEventListener('pagehide', editor.leave)
      editor.leave()
    }
  }, [editor])

  function onKeyDown(event: KeyboardEvent) {
    if (letterOf(event) !== 's' || !(event.ctrlKey || event.metaKey) || event.altKey) return
    event.preventDefault()
    if (!event.repeat) void editor.save()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the key saves from every control of the panel
    <div className="memory-panel" onKeyDown={onKeyDown}>
      <div className="drawer-head">
        <span className="ui-label">{workspace.name}</span>
        {list?.exists && (
          <Button size="small" icon="plus" {...tip('Новая заметка')} onClick={() => setCreating(true)}>
            Заметка
          </Button>
        )}
      </div>
      {creating && <Creator onCreate={editor.create} onClose={() => setCreating(false)} />}
      {list?.exists === false && <NoFolder onInit={editor.init} />}
      {list?.exists && (
        <nav className="memory-list" aria-label="Заметки">
          {list.notes.length === 0 && <p>Заметок пока нет.</p>}
          {list.notes.map(({ name, links }) => (
            <button
              key={name}
              type="button"
              aria-current={name === note?.name}
              {...tip(name)}
              onClick={() => editor.open(name)}
            >
              <span className="ui-label">{name}</span>
              {links.length > 0 && <small>{links.length}↗</small>}
            </button>
          ))}
        </nav>
      )}
      {note && <NoteView key={note.name} editor={editor} note={note} notes={list?.notes ?? []} />}
      {!note && list?.exists && <p className="drawer-hint">Выберите заметку или создайте новую.</p>}
    </div>
  )
}

export const MemoryPanel = ({ workspace }: { workspace: Workspace }) =>
  workspace.root ? (
    <Notes key={workspace.root} workspace={workspace} />
  ) : (
    <p className="drawer-hint">Сначала выберите папку проекта — память хранится в ней.</p>
  )
