import { type DragEvent, type MouseEvent, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { Badge, List, ListEmpty, tip, useOccluder } from '#pages/kit/ui'
import { gotoPane, useStore } from '#pages/model/workspaces'
import type { Pane, Workspace } from '#shared/window/state'
import { writePanesDrag } from '../../views/drag/payload.ts'
import { draggedPanes, type PaneSelection, selectSidebarPanes, useWorkspaceReorder } from '../../views/drag/sidebar.ts'
import { EmojiPicker } from '../look/emoji-picker.tsx'
import { useExpanded } from './expanded.ts'
import { useKeptFocus } from './kept-focus.ts'
import { Navigation } from './navigation.tsx'
import { PaneRow } from './pane-row.tsx'
import { useRowClicks } from './row-clicks.ts'
import { SidebarSection } from './sidebar-section.tsx'
import { WorkspaceRow } from './workspace-row.tsx'
import './workspace-list.css'

/** The sidebar of code mode: the screens, the workspaces and their panes. */
export function SidebarWorkspaces() {
  // That screen brings a list of its own.
  const elsewhere = useStore(({ screen }) => screen === 'global-agent')
  return elsewhere ? null : <WorkspaceList />
}

function WorkspaceList() {
  const workspaces = useStore((store) => store.workspaces)
  const loaded = useStore((store) => store.loaded)
  const [archiveOpen, setArchiveOpen] = useState(false)
  const [picker, setPicker] = useState<{ id: string; at: Element }>()
  const { expanded, toggleExpanded } = useExpanded()
  const reorder = useWorkspaceReorder()
  const keptFocus = useKeptFocus()
  const rowClicks = useRowClicks()
  const panes = usePaneRows(workspaces, expanded)

  const active = workspaces.filter(({ archived }) => !archived)
  const archived = workspaces.filter((workspace) => workspace.archived)
  const picked = workspaces.find(({ id }) => id === picker?.id)

  const group = (workspace: Workspace) => {
    const { id, name } = workspace
    const open = workspace.panes.length > 0 && expanded.has(id)
    const mark = reorder.mark?.id === id && reorder.dragged !== id ? reorder.mark.place : undefined
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: a place to drop on
      <div
        key={id}
        className="ws-group"
        data-archived={workspace.archived || undefined}
        data-dragged={reorder.dragged === id || undefined}
        data-drop={mark}
        onDragOver={(event) => reorder.onRowDragOver(event, workspace)}
        onDrop={(event) => reorder.onRowDrop(event, workspace)}
      >
        <WorkspaceRow
          workspace={workspace}
          open={open}
          onToggle={() => toggleExpanded(id)}
          onPickLook={(at) => setPicker({ id, at })}
          onHandleDragStart={reorder.onHandleDragStart}
          onHandleDragEnd={reorder.onHandleDragEnd}
        />
        {open && (
          <List items=".pane-row-open" label={`Панели «${name}»`}>
            {workspace.panes.map((pane) => (
              <PaneRow key={pane.id} workspace={workspace} pane={pane} {...panes.rowProps(workspace, pane)} />
            ))}
          </List>
        )}
      </div>
    )
  }

  return (
    <>
      <Navigation />
      <SidebarSection
        title="Воркспейсы"
        addTitle="Создать новый воркспейс"
        addDisabled={!loaded}
        onAdd={() => useStore.getState().openNewWorkspace()}
      />
      <div className="ws-list" {...keptFocus} {...rowClicks}>
        {loaded && active.length === 0 && (
          <ListEmpty>
            Пока пусто.
            <br />
            Жми «+» выше — соберём первый воркспейс.
          </ListEmpty>
        )}
        {active.map(group)}
        {archived.length > 0 && (
          <button
            type="button"
            className="sidebar-entry ws-archive"
            aria-expanded={archiveOpen}
            {...tip(archiveOpen ? 'Свернуть архив' : 'Развернуть архив')}
            onClick={() => setArchiveOpen(!archiveOpen)}
          >
            <Icon name="archive" />
            <span>Архив</span>
            <Badge>{archived.length}</Badge>
          </button>
        )}
        {archiveOpen && archived.map(group)}
      </div>
      {picker && picked && (
        <EmojiPicker
          anchor={picker.at}
          value={picked.emoji}
          title={`Вид воркспейса «${picked.name}»`}
          colors={{
            name: picked.nameColor,
            sel: picked.selColor,
            onChange: (patch) => useStore.getState().setWorkspaceColors(picked.id, patch),
          }}
          onPick={(emoji) => useStore.getState().setWorkspaceEmoji(picked.id, emoji)}
          onClose={() => setPicker(undefined)}
        />
      )}
    </>
  )
}

/** Choosing several panes and dragging them to the main canvas. */
function usePaneRows(workspaces: readonly Workspace[], expanded: ReadonlySet<string>) {
  const poppedOut = useStore((store) => store.poppedOut)
  const [{ selected, anchor }, setSelection] = useState<PaneSelection>({ selected: [] })
  const [dragging, setDragging] = useState(false)
  useOccluder(dragging)

  const visible = () =>
    workspaces
      .filter(({ id, archived }) => !archived && expanded.has(id))
      .flatMap(({ panes }) => panes.map(({ id }) => id))

  return {
    rowProps: ({ id: workspaceId }: Workspace, { id }: Pane) => ({
      selected: selected.includes(id),
      onChoose({ ctrlKey, metaKey, shiftKey }: MouseEvent) {
        const toggle = ctrlKey || metaKey
        setSelection(selectSidebarPanes(selected, anchor, id, visible(), { toggle, range: shiftKey }))
        if (!toggle && !shiftKey) gotoPane(workspaceId, id)
      },
      onDragStart(event: DragEvent) {
        const chosen = selected.includes(id) ? selected : [id]
        const panes = draggedPanes(workspaces, poppedOut, chosen)
        if (panes.length === 0) {
          event.preventDefault()
          return
        }
        if (chosen !== selected) setSelection({ selected: chosen, anchor: id })
        writePanesDrag(event.dataTransfer, panes)
        setDragging(true)
      },
      onDragEnd: () => setDragging(false),
    }),
  }
}
