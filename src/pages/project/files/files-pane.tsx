import { useEffect, useReducer, useState } from 'react'
import { baseName } from '#pages/kit/format'
import { Icon } from '#pages/kit/icons'
import { IconButton, TextInput, Toggle, tip } from '#pages/kit/ui'
import { useTypedText } from '#pages/model/chats'
import type { PaneBodyProps } from '#pages/model/parts'
import { DocumentView } from './document-view.tsx'
import { useFiles } from './documents.ts'
import { SearchResults } from './search-results.tsx'
import { Tree } from './tree.tsx'
import { watchFiles } from './watch-files.ts'
import './files.css'

function Browser({ paneId, root }: { paneId: string; root: string }) {
  const selected = useFiles((store) => store.selected[paneId])
  const [query, setQuery] = useTypedText(`files:${paneId}`)
  const [inContent, setInContent] = useState(false)
  const [revision, refresh] = useReducer((count: number) => count + 1, 0)

  useEffect(() => watchFiles(root, refresh), [root])

  /** The first question makes the main process list the files; the search itself reports what fails. */
  const prepareSearch = () => !inContent && yelto.fsFindFiles(root, '', 1).catch(() => {})

  const list = { root, selected, revision, onOpen: (path: string) => useFiles.getState().open(paneId, path) }
  return (
    <div className="files-browser">
      <header className="files-bar">
        <span className="files-name" {...tip(root)}>
          {baseName(root)}
        </span>
        <IconButton icon="refresh" label="Обновить дерево" onClick={refresh} />
      </header>
      <div className="files-search">
        <TextInput
          label="Найти файл"
          placeholder="Найти файл…"
          value={query}
          onChange={setQuery}
          onFocus={prepareSearch}
        />
        <Toggle label="По содержимому" checked={inContent} onChange={setInContent} />
      </div>
      {query ? <SearchResults {...list} query={query} inContent={inContent} /> : <Tree {...list} />}
    </div>
  )
}

function Shown({ paneId }: { paneId: string }) {
  const path = useFiles(({ selected }) => selected[paneId])
  const doc = useFiles(({ docs }) => docs[path ?? ''])

  useEffect(() => {
    // Another window has chosen it.
    if (path && !useFiles.getState().docs[path]) void useFiles.getState().open(paneId, path)
  }, [paneId, path])

  return (
    <div className="files-document">
      {doc ? (
        <DocumentView doc={doc} />
      ) : (
        <div className="files-message">
          <Icon name="file" size={32} stroke={1} />
          Выберите файл слева
        </div>
      )}
    </div>
  )
}

/** A project's tree beside one document. */
export const FilesPane = ({ pane, root, onFocus }: PaneBodyProps) => (
  <div className="files-pane" onPointerDownCapture={onFocus}>
    <Browser key={root} paneId={pane.id} root={root} />
    <Shown paneId={pane.id} />
  </div>
)
