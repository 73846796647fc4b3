import { useEffect, useMemo, useRef, useState } from 'react'
import { Icon, type IconName } from '#pages/kit/icons'
import { Button, EmptyState, FailedState, IconButton, List, ListItem, TextInput, Toggle } from '#pages/kit/ui'
import type { ChooserView, FolderEntry, Listing, Place } from '#shared/window/dialogs'
import { call, close } from './calls.ts'
import { EntryList } from './entry-list.tsx'
import { NewFolder } from './new-folder.tsx'

const PLACE_ICONS: Record<Place['kind'], IconName> = { home: 'home', folder: 'folder', disk: 'server' }

const isHidden = ({ name }: FolderEntry) => name.startsWith('.')

function NoEntries({ listing, view: { folders, saveName } }: { listing: Listing; view: ChooserView }) {
  if (listing.error) {
    return (
      <FailedState icon="alert" title="Эту папку открыть нельзя">
        Причина: {listing.error}.
        <br />
        Исправьте путь или выберите место слева.
      </FailedState>
    )
  }
  const next = saveName === undefined ? 'Выберите эту папку или создайте в ней новую.' : 'Файл ляжет в эту папку.'
  return (
    <EmptyState icon="folder" title={folders ? 'Вложенных папок нет' : 'Подходящих файлов нет'}>
      {folders ? next : 'Откройте другую папку.'}
    </EmptyState>
  )
}

export function Chooser({ view }: { view: ChooserView }) {
  const [listing, setListing] = useState(view.first)
  const [typed, setTyped] = useState(listing.folder)
  const [selectedPath, setSelectedPath] = useState<string>()
  const [showsHidden, setShowsHidden] = useState(false)
  const [name, setName] = useState(view.saveName)
  /** Its name, while the user makes one. */
  const [newFolder, setNewFolder] = useState<string>()
  const [newFolderError, setNewFolderError] = useState('')
  const list = useRef<HTMLDivElement>(null)
  const lastOpening = useRef(0)

  const entries = useMemo(
    () => listing.entries.filter((entry) => showsHidden || !isHidden(entry)),
    [listing, showsHidden],
  )
  const selected = entries.findIndex(({ path }) => path === selectedPath)
  const entry = entries[selected]
  const edited = typed !== listing.folder
  /** He has typed a name and means this folder, whether he presses "create" first or not. */
  const isNaming = !entry && !edited && Boolean(newFolder?.trim())
  const canChoose = name?.trim() !== '' && (entry !== undefined || edited || (view.folders && !listing.error))

  function lacking(): string {
    if (name?.trim() === '') return 'Сначала введите имя файла'
    return view.folders ? 'Эту папку не удалось открыть' : 'Сначала выберите файл'
  }

  useEffect(() => list.current?.focus(), [])

  function nameFolder(text: string | undefined) {
    setNewFolder(text)
    setNewFolderError('')
  }

  async function createFolder(): Promise<string | undefined> {
    const made = await call('create', listing.folder, newFolder?.trim() ?? '')
    if ('path' in made) return made.path
    setNewFolderError(made.error)
  }

  /** The folder that is shown now, if it could be read. `select`: the path of the row to stand on. */
  async function open(path: string, select?: string): Promise<string | undefined> {
    const opening = ++lastOpening.current
    const found = await call('open', listing.folder, path)
    // A slow disk must not replace what was asked for later.
    if (opening !== lastOpening.current) return
    if ('file' in found) return void close({ text: found.file })
    setListing(found)
    setTyped(found.folder)
    setSelectedPath(select)
    nameFolder(undefined)
    if (found.entries.some((each) => each.path === select && isHidden(each))) setShowsHidden(true)
    if (found.error) return
    list.current?.scrollTo({ top: 0 })
    list.current?.focus()
    return found.folder
  }

  function goUp() {
    if (listing.parent !== undefined) void open(listing.parent, listing.folder)
  }

  async function choose() {
    if (!canChoose) return
    if (isNaming) {
      const path = await createFolder()
      return path && close({ text: path, name: name?.trim() })
    }
    if (entry?.folder && !view.folders) await open(entry.path)
    else if (entry || !edited) close({ text: entry?.path ?? listing.folder, name: name?.trim() })
    else {
      const folder = await open(typed)
      if (folder && view.folders) close({ text: folder, name: name?.trim() })
    }
  }

  return (
    <div className="chooser">
      <List className="chooser-places" label="Места">
        {view.places.map(({ kind, name, path }) => (
          <ListItem
            key={name}
            sign={<Icon name={PLACE_ICONS[kind]} size={16} />}
            label={name}
            aria-current={path === listing.folder}
            onClick={() => open(path)}
          />
        ))}
      </List>
      <header>
        <IconButton
          icon="arrow-up"
          label="Папка выше"
          disabled={listing.parent === undefined && 'Выше папок нет'}
          onClick={goUp}
        />
        <TextInput
          label="Путь"
          value={typed}
          onChange={(text) => {
            setTyped(text)
            setSelectedPath(undefined)
          }}
          onEnter={() => open(typed)}
        />
        {view.folders && (
          <Button
            icon="plus"
            kind="quiet"
            disabled={Boolean(listing.error) && 'Эту папку не удалось открыть'}
            onClick={() => {
              setSelectedPath(undefined)
              nameFolder('')
            }}
          >
            Новая папка
          </Button>
        )}
      </header>
      <section>
        {newFolder !== undefined && (
          <NewFolder
            name={newFolder}
            error={newFolderError}
            onName={nameFolder}
            onCreate={async () => {
              const path = await createFolder()
              if (path) void open(listing.folder, path)
            }}
            onCancel={() => {
              nameFolder(undefined)
              list.current?.focus()
            }}
          />
        )}
        <EntryList
          ref={list}
          label={view.title}
          entries={entries}
          selected={selected}
          onSelect={(row) => setSelectedPath(row?.path)}
          onOpen={(row) => (row?.folder ? open(row.path) : choose())}
          onUp={goUp}
        >
          <NoEntries listing={listing} view={view} />
        </EntryList>
      </section>
      <footer>
        <Toggle label="Показывать скрытые" checked={showsHidden} onChange={setShowsHidden} />
        {name === undefined ? (
          <span className="chooser-choice">
            <bdi>{view.folders ? canChoose && (isNaming ? newFolder : (entry?.path ?? typed)) : view.filterName}</bdi>
          </span>
        ) : (
          <TextInput className="chooser-name" label="Имя файла" value={name} onChange={setName} onEnter={choose} />
        )}
        <Button onClick={() => close({})}>Отмена</Button>
        <Button kind="primary" disabled={!canChoose && lacking()} onClick={choose}>
          {name !== undefined ? 'Сохранить' : view.folders ? 'Выбрать папку' : 'Открыть'}
        </Button>
      </footer>
    </div>
  )
}
