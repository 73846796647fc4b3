import { type DragEvent, type KeyboardEvent, type MouseEvent, type SyntheticEvent, useEffect, useRef } from 'react'
import { flushSync } from 'react-dom'
import { Icon } from '#pages/kit/icons'
import { Badge, EditableLabel, IconButton, tip } from '#pages/kit/ui'
import { useWorkspaceStatus } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import { popOutWorkspace } from '../../counted.ts'
import { archiveWorkspace, deleteWorkspace } from '../../put-away.ts'
import { wsRowVars } from '../look/row-colors.ts'
import { WsEmoji } from '../look/ws-emoji.tsx'
import { hasStatus, statusTitle, WsStatus } from '../workspace-status.tsx'

interface Props {
  workspace: Workspace
  /** The workspace's panes are listed below the row. */
  open: boolean
  /** Of all rows Tab stops at this one. */
  inTabOrder: boolean
  onToggle(): void
  /** Asks for the picker of the emoji and colours, at an element. */
  onPickLook(at: Element): void
  onHandleDragStart(event: DragEvent, workspace: Workspace, row: Element): void
  onHandleDragEnd(): void
}

const keep = (event: SyntheticEvent) => event.stopPropagation()

/** Lets the user type the name in its row. */
export const startRenaming = (row: Element | null): void =>
  void row?.querySelector('.ws-name')?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))

function moveBy(id: string, step: number): void {
  const { workspaces, moveWorkspace } = useStore.getState()
  const live = workspaces.filter(({ archived }) => !archived)
  const neighbour = live[live.findIndex((workspace) => workspace.id === id) + step]
  if (neighbour) moveWorkspace(id, neighbour.id, step < 0 ? 'before' : 'after')
}

function rowHint({ root, archived, panes }: Workspace): string {
  const lines = [
    root,
    archived && '(в архиве — клик, чтобы достать)',
    panes.length > 0 && `Панелей: ${panes.length}`,
    'Правый клик — название, значок и цвета воркспейса',
  ]
  return lines.filter(Boolean).join('\n')
}

export function WorkspaceRow(props: Props) {
  const { workspace, open, inTabOrder, onToggle, onPickLook, onHandleDragStart, onHandleDragEnd } = props
  const { id, name, panes, archived } = workspace
  const row = useRef<HTMLDivElement>(null)
  const active = useStore(({ screen, activeWorkspaceId }) => screen === 'workspace' && activeWorkspaceId === id)
  const poppedOut = useStore((store) => store.poppedOut.includes(id))
  const { counts, finishedAt } = useWorkspaceStatus(workspace)
  const busy = hasStatus(counts)

  // A new one stands at the end, and keys and the palette lead to rows out of sight.
  useEffect(() => {
    if (active) row.current?.scrollIntoView({ block: 'nearest' })
  }, [active])

  function show() {
    const { setWorkspaceArchived, setActiveWorkspace } = useStore.getState()
    if (archived) setWorkspaceArchived(id, false)
    else setActiveWorkspace(id)
  }

  function pickLook(event: MouseEvent) {
    event.preventDefault()
    onPickLook(event.currentTarget)
  }

  /** What the pointer does with the name, the toggle and the handle. */
  function onKeyDown(event: KeyboardEvent<HTMLButtonElement>) {
    const { key, altKey, currentTarget } = event
    const step = { ArrowUp: -1, ArrowDown: 1 }[key]
    if (key === 'F2') {
      startRenaming(row.current)
    } else if (key === (open ? 'ArrowLeft' : 'ArrowRight') && panes.length > 0) {
      onToggle()
    } else if (step && altKey && !archived) {
      // A row that changes its place on the page loses the focus.
      flushSync(() => moveBy(id, step))
      currentTarget.focus()
    } else return
    event.preventDefault()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the button inside takes the keyboard
    <div
      ref={row}
      className="ws-row"
      data-ws-id={workspace.id}
      style={wsRowVars(workspace)}
      data-active={active || undefined}
      {...tip(rowHint(workspace))}
      onClick={show}
      // The terminal keeps the keyboard, or the picker could not give it back.
      onMouseDown={(event) => event.button === 2 && event.preventDefault()}
      onContextMenu={pickLook}
    >
      {/* Needs no `onClick`: the button's clicks reach the row. */}
      <button
        type="button"
        className="ws-open"
        tabIndex={inTabOrder ? 0 : -1}
        aria-label={name}
        aria-current={active}
        aria-keyshortcuts="F2 ArrowRight ArrowLeft Alt+ArrowUp Alt+ArrowDown"
        onKeyDown={onKeyDown}
      />
      {!archived && (
        // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: only a handle to drag
        <span
          className="ws-handle"
          draggable
          {...tip('Перетащить для перестановки')}
          onClick={keep}
          onDragStart={(event) => row.current && onHandleDragStart(event, workspace, row.current)}
          onDragEnd={onHandleDragEnd}
        >
          ⠿
        </span>
      )}
      <Toggle {...props} />
      <EditableLabel
        className="ws-name"
        value={name}
        title={`${name}\nДвойной клик — переименовать`}
        onSubmit={(next) => useStore.getState().renameWorkspace(id, next)}
      />
      {poppedOut && (
        <span className="ws-popped" {...tip('Открыт в отдельном окне')}>
          <Icon name="popout" size={12} />
        </span>
      )}
      <span className="ws-info">
        {panes.length > 0 && !open && !busy && <Badge>{panes.length}</Badge>}
        <WsStatus counts={counts} title={statusTitle(counts)} finishedAt={finishedAt} />
      </span>
      <Actions workspace={workspace} poppedOut={poppedOut} tabIndex={inTabOrder ? 0 : -1} />
    </div>
  )
}

function Toggle({ workspace: { emoji, panes }, open, onToggle, onPickLook }: Props) {
  const expandable = panes.length > 0
  const hint = open ? 'Свернуть список панелей' : expandable ? `Показать панели (${panes.length})` : 'Значок воркспейса'
  return (
    <button
      type="button"
      className="ws-toggle"
      tabIndex={-1}
      aria-label={expandable ? (open ? 'Свернуть панели' : 'Показать панели') : undefined}
      aria-expanded={expandable ? open : undefined}
      data-expandable={expandable || undefined}
      {...tip(`${hint}\nПравый клик — значок и цвета`)}
      onMouseDown={(event) => event.preventDefault()}
      onClick={(event) => {
        if (!expandable) return
        event.stopPropagation()
        onToggle()
      }}
      onContextMenu={(event) => {
        event.preventDefault()
        event.stopPropagation()
        onPickLook(event.currentTarget)
      }}
    >
      {emoji ? <WsEmoji emoji={emoji} /> : <span className="ws-dot" />}
      {expandable && <Icon name="chevron-down" size={12} />}
    </button>
  )
}

interface ActionsProps {
  workspace: Workspace
  poppedOut: boolean
  tabIndex: number
}

function Actions({ workspace, poppedOut, tabIndex }: ActionsProps) {
  const { id, archived } = workspace
  const { setWorkspaceArchived } = useStore.getState()

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: keeps the clicks of its buttons from the row
    <span className="ws-actions" onClick={keep}>
      {archived ? (
        <IconButton
          icon="restore"
          size={13}
          tabIndex={tabIndex}
          label="Достать из архива"
          onClick={() => setWorkspaceArchived(id, false)}
        />
      ) : (
        <>
          {poppedOut ? (
            <IconButton
              icon="dock"
              size={13}
              tabIndex={tabIndex}
              label="Вернуть в это окно"
              onClick={() => void yelto.dockWorkspace(id)}
            />
          ) : (
            <IconButton
              icon="popout"
              size={13}
              tabIndex={tabIndex}
              label="Открыть в отдельном окне"
              onClick={() => popOutWorkspace(id)}
            />
          )}
          <IconButton
            icon="archive"
            size={13}
            tabIndex={tabIndex}
            label="В архив (остановить процессы и скрыть, не удаляя)"
            onClick={() => archiveWorkspace(workspace)}
          />
        </>
      )}
      <IconButton
        icon="close"
        size={13}
        tabIndex={tabIndex}
        label="Удалить воркспейс"
        className="ws-delete"
        onClick={() => deleteWorkspace(workspace)}
      />
    </span>
  )
}
