import { IconButton, lazyView } from '#pages/kit/ui'
import { countUnread, DOCK_WIDTHS, type DockTab, useCommunity, useCommunityDock } from '#pages/model/community'
import { ColumnGrip } from '#pages/model/layout'
import { UnreadBadge } from './unread-badge.tsx'
import './dock.css'

const CommunityPane = lazyView(async () => (await import('../pane/community-pane.tsx')).CommunityPane)

function Rail() {
  const unread = useCommunity(({ chats }) => countUnread(chats))
  const open = (tab: DockTab) => useCommunityDock.getState().setTab(tab)
  return (
    <nav className="community-rail" aria-label="Чат и игры">
      <span>
        <IconButton icon="send" label="Чат" onClick={() => open('chat')} />
        <UnreadBadge count={unread} />
      </span>
      <IconButton icon="trophy" label="Игры" onClick={() => open('games')} />
    </nav>
  )
}

/** The community beside every screen of the main window. */
export function CommunityDock() {
  const { pinned, collapsed, width } = useCommunityDock()
  if (!pinned) return null
  if (collapsed) return <Rail />
  return (
    <aside className="community-dock" aria-label="Чат и игры" style={{ width }} data-key-region>
      <ColumnGrip
        className="community-grip"
        label="Ширина чата"
        hint="Потяните, чтобы изменить ширину"
        edge="right"
        width={width}
        {...DOCK_WIDTHS}
        onMove={(now, grip) => {
          if (grip.parentElement) grip.parentElement.style.width = `${now}px`
        }}
        onChange={useCommunityDock.getState().setWidth}
      />
      <CommunityPane docked />
    </aside>
  )
}
