import { type DragEvent, type FocusEvent, type MouseEvent, useEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { Icon } from '#pages/kit/icons'
import { arrowKeys, Badge, Button, ListEmpty, tip, useOccluder } from '#pages/kit/ui'
import { gotoPane, useStore } from '#pages/model/workspaces'
import type { Pane, Workspace } from '#shared/window/state'
import { deleteWorkspace } from '../../put-away.ts'
import { writePanesDrag } from '../../views/drag/payload.ts'
import { draggedPanes, type PaneSelection, selectSidebarPanes, useWorkspaceReorder } from '../../views/drag/sidebar.ts'
import { EmojiPicker } from '../look/emoji-picker.tsx'
import { useExpanded } from './expanded.ts'
import { ROW, useKeptFocus } from './kept-focus.ts'
import { Navigation } from './navigation.tsx'
import { PaneRow } from './pane-row.tsx'
import { useRowClicks } from './row-clicks.ts'
import { SidebarSection } from './sidebar-section.tsx'
import { startRenaming, WorkspaceRow } from './workspace-row.tsx'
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
  const activeId = useStore(({ activeWorkspaceId }) => activeWorkspaceId)
  const [focusedId, setFocusedId] = useState<string>()

  const active = workspaces.filter(({ archived }) => !archived)
  const archived = workspaces.filter((workspace) => workspace.archived)
  // Tab stops at one row, and the arrow keys lead to the others.
  const rowIds = [...active, ...(archiveOpen ? archived : [])].flatMap((workspace) => [
    workspace.id,
    ...(expanded.has(workspace.id) ? workspace.panes.map(({ id }) => id) : []),
  ])
  const tabStop = [focusedId, activeId].find((id) => id && rowIds.includes(id)) ?? rowIds[0]

  function onFocus(event: FocusEvent<HTMLDivElement>) {
    keptFocus.onFocus(event)
    const row = event.target.closest<HTMLElement>(ROW)
    if (row) setFocusedId(row.dataset.wsId ?? row.dataset.rowOf)
  }

  function rename() {
    const row = picker?.at.closest('.ws-row') ?? null
    // The picker gives the focus back as it goes, and that would end the typing.
    flushSync(() => setPicker(undefined))
    startRenaming(row)
  }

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
          inTabOrder={id === tabStop}
          onToggle={() => toggleExpanded(id)}
          onPickLook={(at) => setPicker({ id, at })}
          onHandleDragStart={reorder.onHandleDragStart}
          onHandleDragEnd={reorder.onHandleDragEnd}
        />
        {open && (
          <fieldset className="ui-list" aria-label={`Панели «${name}»`}>
            {workspace.panes.map((pane) => (
              <PaneRow
                key={pane.id}
                workspace={workspace}
                pane={pane}
                inTabOrder={pane.id === tabStop}
                {...panes.rowProps(workspace, pane)}
              />
            ))}
          </fieldset>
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
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the buttons inside take the keys */}
      <div
        className="ws-list"
        {...keptFocus}
        {...rowClicks}
        onFocus={onFocus}
        // The next time Tab leads to the workspace that is shown by then.
        onBlur={({ currentTarget, relatedTarget }) => currentTarget.contains(relatedTarget) || setFocusedId(undefined)}
        onKeyDown={arrowKeys({ items: '.ws-open, .pane-row-open' })}
      >
        {loaded && active.length === 0 && (
          <ListEmpty>
            Пока пусто.
            <br />
            Нажмите «+» выше — соберём первый воркспейс.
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
          actions={
            <>
              <Button icon="edit" onClick={rename}>
                Переименовать
              </Button>
              <Button
                icon="trash"
                kind="danger"
                onClick={() => {
                  setPicker(undefined)
                  void deleteWorkspace(picked)
                }}
              >
                Удалить…
              </Button>
            </>
          }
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
  useEffect(() => {
    if (!dragging) return
    // The end of a drag whose row has gone meanwhile isn't told. While it lasts, the pointer isn't either.
    const listeners = new AbortController()
    addEventListener('pointermove', () => setDragging(false), { signal: listeners.signal })
    return () => listeners.abort()
  }, [dragging])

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
