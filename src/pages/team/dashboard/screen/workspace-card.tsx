import { type MouseEvent, memo } from 'react'
import { panesCounted } from '#pages/kit/format'
import { Icon } from '#pages/kit/icons'
import { IconButton, tip } from '#pages/kit/ui'
import { modelLabel } from '#pages/model/agent-options'
import { backgroundName } from '#pages/model/backgrounds'
import { kindOf } from '#pages/model/panes'
import { AgentStatusIcon, useWorkspaceStatus } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { archiveWorkspace, deleteWorkspace } from '#pages/window/workspaces'
import type { Pane, Workspace } from '#shared/window/state'
import { PaneGlyph, WorkspaceDot } from '../marks.tsx'

const MAX_GLYPHS = 8

const paneHint = (pane: Pane): string =>
  [pane.title, kindOf(pane).label, pane.model && modelLabel(pane.agent, pane.model), pane.effort]
    .filter(Boolean)
    .join(' · ')

function Status({ workspace }: { workspace: Workspace }) {
  const { counts, finishedAt } = useWorkspaceStatus(workspace)
  const status = (['waiting', 'working', 'idle'] as const).find((each) => counts[each] > 0)
  return <AgentStatusIcon status={status} scope="workspace" size={13} counts={counts} finishedAt={finishedAt} />
}

interface WorkspaceCardProps {
  workspace: Workspace
  onBackground(workspaceId: string): void
}

export const WorkspaceCard = memo(function WorkspaceCard({ workspace, onBackground }: WorkspaceCardProps) {
  const { id, name, root, panes, archived } = workspace
  const poppedOut = useStore((store) => store.poppedOut.includes(id))
  const hint = archived ? `${root}\n(в архиве — открыть и восстановить)` : root

  function activate({ target }: MouseEvent) {
    if ((target as Element).closest('.dash-card-actions')) return
    const { setWorkspaceArchived, setActiveWorkspace } = useStore.getState()
    if (archived) setWorkspaceArchived(id, false)
    else setActiveWorkspace(id)
  }

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the name is the card's button, and its click arrives here
    <article className="dash-card" data-archived={archived || undefined} aria-label={name} onClick={activate}>
      <div className="dash-card-about" {...(hint && tip(hint))}>
        <header>
          <WorkspaceDot workspace={workspace} />
          <button type="button" className="dash-card-name ui-label">
            {name}
          </button>
          {poppedOut && (
            <span className="dash-popped" {...tip('Открыт в отдельном окне')}>
              <Icon name="popout" size={12} />
            </span>
          )}
          <Status workspace={workspace} />
        </header>
        <small className="ui-label">{root}</small>
      </div>
      <footer>
        {panes.length > 0 && (
          <span className="dash-glyphs">
            {panes.slice(0, MAX_GLYPHS).map((pane) => (
              <PaneGlyph key={pane.id} pane={pane} {...tip(paneHint(pane))} />
            ))}
            {panes.length > MAX_GLYPHS && <small>+{panes.length - MAX_GLYPHS}</small>}
          </span>
        )}
        <small className="ui-label">{panes.length > 0 ? panesCounted(panes.length) : 'пусто'}</small>
        <span className="dash-card-actions">
          <IconButton
            icon="image"
            size={14}
            label={`Фон рабочей области — ${backgroundName(workspace.background, [])}`}
            aria-label="Фон рабочей области"
            onClick={() => onBackground(id)}
          />
          {!archived && (
            <IconButton
              icon="archive"
              size={14}
              label="В архив (остановить процессы и скрыть)"
              aria-label="В архив"
              onClick={() => archiveWorkspace(workspace)}
            />
          )}
          <IconButton icon="close" size={14} label="Удалить воркспейс" onClick={() => deleteWorkspace(workspace)} />
        </span>
      </footer>
    </article>
  )
})
