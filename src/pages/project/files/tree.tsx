import { type Dispatch, type SetStateAction, useCallback, useMemo, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { ListEmpty, VirtualList } from '#pages/kit/ui'
import { useStore } from '#pages/model/workspaces'
import { inWrittenOrder } from '#shared/base'
import type { FsEntry } from '#shared/project/files'
import { useEditedPaths } from './documents.ts'
import { showEntryMenu } from './entry-menu.tsx'
import { type FileListProps, FileRow, ROW_HEIGHT } from './file-row.tsx'
import { isFolder, type Levels, rowsOutside, toggled, treeRows } from './tree-rows.ts'
import { type Answer, useAsking } from './use-asking.ts'

const indent = (depth: number) => ({ paddingLeft: 9 + 13 * depth })

interface FolderProps extends Pick<FileListProps, 'root' | 'revision'> {
  dir: string
  setLevels: Dispatch<SetStateAction<Levels>>
}

/** Keeps one open folder listed. Its rows are drawn by the tree, which draws only those in view. */
function Folder({ root, dir, revision, setLevels }: FolderProps) {
  const list = useCallback(() => yelto.fsTree(root, dir, true), [root, dir])
  const onAnswer = useCallback(
    ({ value, error }: Answer<FsEntry[] | undefined>) =>
      setLevels((levels) => {
        const level = levels.get(dir)
        return level ? new Map(levels).set(dir, { entries: value ?? level.entries, error }) : levels
      }),
    [dir, setLevels],
  )
  useAsking(list, revision, onAnswer)
  return null
}

export function Tree({ root, selected, revision, onOpen }: FileListProps) {
  const [levels, setLevels] = useState<Levels>(() => new Map([[root, {}]]))
  const edited = useEditedPaths()
  const rows = useMemo(() => {
    const drafts = [...edited]
    const projects = useStore.getState().workspaces.map((workspace) => workspace.root)
    return [...rowsOutside(drafts, projects), ...treeRows(levels, root, { drafts })]
  }, [levels, root, edited])
  const listed = useMemo(
    () => [...new Set([root, ...rows.flatMap((row) => ('open' in row && row.open ? row.entry.path : []))])],
    [root, rows],
  )
  return (
    <>
      {listed.map((dir) => (
        <Folder key={dir} root={root} dir={dir} revision={revision} setLevels={setLevels} />
      ))}
      {levels.get(root)?.entries?.length === 0 && <ListEmpty>Папка пуста.</ListEmpty>}
      <VirtualList className="files-list" items={rows} keyOf={({ key }) => key} rowHeight={ROW_HEIGHT}>
        {(row) => {
          if ('error' in row) {
            return (
              <p className="files-error" role="alert" style={indent(row.depth)}>
                {row.error}
              </p>
            )
          }
          const { name, path, heavy } = row.entry
          const folder = isFolder(row.entry)
          return (
            <FileRow
              tooltip={path}
              style={indent(row.depth)}
              aria-label={name}
              aria-expanded={folder ? row.open : undefined}
              aria-current={path === selected}
              onContextMenu={(event) => {
                event.preventDefault()
                const at = { x: event.clientX, y: event.clientY }
                const unfold = () => setLevels((now) => (!folder || now.has(path) ? now : toggled(now, path)))
                showEntryMenu(at, { path, isFolder: folder }, onOpen, unfold)
              }}
              onClick={() => (folder ? setLevels((now) => toggled(now, path)) : onOpen(path))}
            >
              <span className="files-arrow">{folder && (row.open ? '▾' : '▸')}</span>
              <Icon name={folder ? 'folder' : 'file'} size={13} />
              <span className="files-name">
                {inWrittenOrder(name)}
                {edited.has(path) && ' •'}
              </span>
              {heavy && <small>…</small>}
            </FileRow>
          )
        }}
      </VirtualList>
    </>
  )
}
