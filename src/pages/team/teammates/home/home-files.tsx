import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react'
import { Button, IconButton, List, Notice, Progress, TextArea, TextEntry, tip } from '#pages/kit/ui'
import { Explained } from '../explained.tsx'
import type { HomeFolder } from './folder.ts'
import { useFolder } from './use-folder.ts'
import './home-files.css'

interface NewFileProps {
  texts: HomeFolder<never>['texts']
  onCreate(typed: string): void
  onClose(): void
}

function NewFile({ texts, onCreate, onClose }: NewFileProps) {
  const [typed, setTyped] = useState('')

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.stopPropagation()
    onClose()
  }

  return (
    <div className="home-files-new">
      <TextEntry
        label={texts.newName}
        value={typed}
        placeholder={texts.placeholder}
        onChange={setTyped}
        onKeyDown={onKeyDown}
        autoFocus
        action="Создать"
        onSubmit={() => onCreate(typed)}
      />
    </div>
  )
}

interface HomeFilesProps<Entry> {
  folder: HomeFolder<Entry>
  agentId: string
  onChange(): void
  /** Between the title and the button. */
  summary?(entries: readonly Entry[]): ReactNode
}

export function HomeFiles<Entry>({ folder, agentId, onChange, summary }: HomeFilesProps<Entry>) {
  const { texts } = folder
  const { entries, open, changed, error, ...files } = useFolder(folder, agentId, onChange)
  const [adding, setAdding] = useState(false)
  const addButton = useRef<HTMLButtonElement>(null)
  /** The open file was just made, so the user goes on typing in it. */
  const [isNew, setNew] = useState(false)

  async function create(typed: string) {
    const name = folder.newName(typed)
    if (!name || !(await files.mayLeave())) return
    setAdding(false)
    setNew(true)
    await files.create(name)
  }

  function closeNew() {
    setAdding(false)
    addButton.current?.focus()
  }

  return (
    <section className="home-files" aria-label={texts.title}>
      <header>
        <h2>
          {texts.title} {entries?.length}
        </h2>
        {summary?.(entries ?? [])}
        <Button ref={addButton} icon="plus" onClick={() => setAdding(true)}>
          {texts.add}
        </Button>
      </header>
      <div className="home-files-body">
        <div className="home-files-list">
          {adding && <NewFile texts={texts} onCreate={create} onClose={closeNew} />}
          {!entries && !error && <Progress>{texts.loading}</Progress>}
          {entries?.length === 0 && !adding && <Explained title={texts.empty}>{texts.emptyHint}</Explained>}
          <List label={texts.title}>
            {entries?.map((entry) => {
              const name = folder.nameOf(entry)
              const { tooltip, view } = folder.row(entry)
              return (
                <button
                  key={name}
                  type="button"
                  className="ui-item"
                  aria-current={name === open?.name}
                  onClick={() => {
                    setNew(false)
                    void files.choose(name)
                  }}
                  {...tip(tooltip)}
                >
                  {view}
                </button>
              )
            })}
          </List>
        </div>
        {open ? (
          <div className="home-files-editor">
            <header>
              <h3>{folder.heading(open.name)}</h3>
              <Button kind="primary" size="small" disabled={!changed && 'Изменений нет'} onClick={files.save}>
                Сохранить
              </Button>
              <IconButton icon="trash" size={14} label={texts.remove} onClick={files.remove} />
            </header>
            <TextArea
              key={open.name}
              label={folder.heading(open.name)}
              autoFocus={isNew}
              readOnly={open.stored === undefined}
              value={open.text}
              onChange={files.edit}
            />
          </div>
        ) : (
          <Explained title={texts.choose}>{texts.chooseHint}</Explained>
        )}
      </div>
      {error && <Notice kind="fail">{error}</Notice>}
    </section>
  )
}
