import type { DragEvent, MouseEvent } from 'react'
import { Icon } from '#pages/kit/icons'
import { IconButton, tip } from '#pages/kit/ui'
import { kindOf } from '#pages/model/panes'
import { AgentStatusIcon, usePaneFinishedAt, usePaneStatus } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import type { Pane, Workspace } from '#shared/window/state'
import { closePane } from '../../views/panes/actions.ts'
import { dragUnlessOwnPress } from '../../views/panes/own-press.ts'

interface Props {
  workspace: Workspace
  pane: Pane
  selected: boolean
  /** Of all rows Tab stops at this one. */
  inTabOrder: boolean
  onChoose(event: MouseEvent): void
  onDragStart(event: DragEvent): void
  onDragEnd(): void
}

/** The host of the page that a browser pane shows. */
function browserHint({ browser }: Pane): string {
  const tab = browser?.tabs?.[browser.activeIndex ?? 0] ?? browser?.tabs?.[0]
  return tab && URL.canParse(tab.url) ? new URL(tab.url).host : ''
}

function rowHint(pane: Pane): string {
  const { label } = kindOf(pane)
  // The row may have cut the title short.
  const title = pane.title !== label && pane.title
  return [title, pane.model ? `${label} · ${pane.model}` : label, pane.cwd].filter(Boolean).join('\n')
}

export function PaneRow({ workspace, pane, selected, inTabOrder, onChoose, onDragStart, onDragEnd }: Props) {
  const { id, title } = pane
  const current = useStore(
    ({ screen, activeWorkspaceId }) =>
      screen === 'workspace' && activeWorkspaceId === workspace.id && workspace.activePaneId === id,
  )
  const status = usePaneStatus(id)
  const finishedAt = usePaneFinishedAt(id)
  const { icon, color } = kindOf(pane)
  const tabIndex = inTabOrder ? 0 : -1
  const host = browserHint(pane)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: dragging is for the pointer; the menu of the pane does the same
    <div
      className="pane-row"
      data-row-of={id}
      {...dragUnlessOwnPress('.pane-row-close')}
      data-selected={selected || undefined}
      onDragStart={onDragStart}
      onDragEnd={onDragEnd}
      {...tip(rowHint(pane))}
    >
      <button
        type="button"
        className="pane-row-open"
        tabIndex={tabIndex}
        aria-current={current}
        aria-pressed={selected}
        // With Shift the browser would select the text between two clicks.
        onMouseDown={(event) => event.shiftKey && event.preventDefault()}
        onClick={onChoose}
      >
        <Icon name={icon} size={13} style={{ color }} />
        <span className="pane-row-title">{title}</span>
        {host && <small>{host}</small>}
        {status && <AgentStatusIcon status={status} scope="pane" finishedAt={finishedAt} size={10} />}
      </button>
      <IconButton
        icon="close"
        size={12}
        tabIndex={tabIndex}
        label={`Закрыть «${title}»`}
        className="pane-row-close"
        onClick={() => closePane(workspace.id, id)}
      />
    </div>
  )
}
