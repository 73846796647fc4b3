import { type KeyboardEvent, useEffect, useReducer, useRef, useState } from 'react'
import { baseName } from '#pages/kit/format'
import { Icon } from '#pages/kit/icons'
import { IconButton, TextInput, Toggle, tip } from '#pages/kit/ui'
import { useTypedText } from '#pages/model/chats'
import { holds, showFile, useShownFiles, watchOutside } from '#pages/model/files'
import { usePaneShown } from '#pages/model/panes'
import type { PaneBodyProps } from '#pages/model/parts'
import { useSettingsStore } from '#pages/model/settings'
import { letterOf } from '#shared/window/keys'
import { DocumentView } from './document-view.tsx'
import { useFiles } from './documents.ts'
import { showEntryMenu } from './entry-menu.tsx'
import { showHidden } from './hidden.ts'
import { SearchResults } from './search-results.tsx'
import { Tree } from './tree.tsx'
import { followShown, watchFiles } from './watch-files.ts'
import './files.css'

const isMod = ({ ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent) => (ctrlKey || metaKey) && !altKey && !shiftKey

function Browser({ paneId, root, isShown }: { paneId: string; root: string; isShown: boolean }) {
  const selected = useShownFiles((shown) => shown[paneId]?.path)
  const [query, setQuery] = useTypedText(`files:${paneId}`)
  const [inContent, setInContent] = useState(false)
  const [entered, setEntered] = useState<string>()
  const [revision, refresh] = useReducer((count: number) => count + 1, 0)
  // Out of sight the lists wait: agents write all day in every project that was opened.
  const [listed, setListed] = useState(revision)
  if (isShown && listed !== revision) setListed(revision)
  const showsHidden = useSettingsStore(({ settings }) => settings.filesShowHidden)
  const column = useRef<HTMLDivElement>(null)

  useEffect(() => watchFiles(root, refresh), [root])

  /** For folders in which the system reports no changes. */
  function refreshAll() {
    refresh()
    followShown()
  }

  async function toggleHidden() {
    await showHidden(!showsHidden)
    refresh()
  }

  /** The first question makes the main process list the files; the search itself reports what fails. */
  const prepareSearch = () => !inContent && yelto.fsFindFiles(root, '', 1).catch(() => {})

  function toList(event: KeyboardEvent) {
    if (event.key !== 'ArrowDown') return
    event.preventDefault()
    column.current?.querySelector<HTMLElement>('.files-list button')?.focus()
  }

  const list = { root, selected, revision: listed, onOpen: showFile.bind(undefined, paneId) }
  return (
    <div ref={column} className="files-browser">
      <header className="files-bar">
        <span className="files-name" {...tip(root)}>
          {baseName(root)}
        </span>
        <IconButton
          icon="plus"
          label="Новый файл или папка"
          onClick={({ clientX, clientY }) =>
            showEntryMenu({ x: clientX, y: clientY }, { path: root, isFolder: true, isRoot: true }, list.onOpen)
          }
        />
        <IconButton
          icon={showsHidden ? 'eye' : 'eyeOff'}
          label="Скрытые файлы"
          pressed={showsHidden}
          onClick={toggleHidden}
        />
        <IconButton icon="refresh" label="Обновить дерево" onClick={refreshAll} />
      </header>
      <div className="files-search">
        <TextInput
          label="Найти файл"
          placeholder="Найти файл…"
          value={query}
          onChange={setQuery}
          onFocus={prepareSearch}
          onKeyDown={toList}
          onEnter={() => setEntered(query)}
        />
        <Toggle label="По содержимому" checked={inContent} onChange={setInContent} />
      </div>
      {query ? (
        <SearchResults
          {...list}
          query={query}
          inContent={inContent}
          entered={entered === query}
          onEntered={() => setEntered(undefined)}
        />
      ) : (
        <Tree {...list} />
      )}
    </div>
  )
}

function Shown({ paneId, root, isShown }: { paneId: string; root: string; isShown: boolean }) {
  const shown = useShownFiles((all) => all[paneId])
  const doc = useFiles(({ docs }) => docs[shown?.path ?? ''])

  useEffect(() => {
    if (shown) void useFiles.getState().open(shown.path)
  }, [shown])

  const path = shown?.path
  useEffect(() => (path && isShown ? watchOutside(() => useFiles.getState().follow(path)) : undefined), [path, isShown])

  return (
    <div className="files-document">
      {doc ? (
        <DocumentView
          key={doc.path}
          paneId={paneId}
          doc={doc}
          isOutside={!holds(root, doc.path)}
          wanted={shown?.line === undefined ? undefined : shown}
          onWent={() => shown && useShownFiles.setState({ [paneId]: { path: shown.path } })}
        />
      ) : (
        <div className="files-message files-none">
          <Icon name="file" size={32} stroke={1} />
          Выберите файл слева
        </div>
      )}
    </div>
  )
}

/** A project's tree beside one document. */
export function FilesPane(props: PaneBodyProps) {
  const { pane, root, onFocus } = props
  const isShown = usePaneShown(props)
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const path = useShownFiles.getState()[pane.id]?.path
    if (event.defaultPrevented || !isMod(event)) return
    const letter = letterOf(event)
    if (letter === 's' && path) void useFiles.getState().save(path)
    else if (letter === 'p') event.currentTarget.querySelector<HTMLInputElement>('.files-search input')?.select()
    else return
    event.preventDefault()
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears the keys of what lies in it
    <div className="files-pane" onPointerDownCapture={onFocus} onKeyDown={onKeyDown}>
      <Browser key={root} paneId={pane.id} root={root} isShown={isShown} />
      <Shown paneId={pane.id} root={root} isShown={isShown} />
    </div>
  )
}
