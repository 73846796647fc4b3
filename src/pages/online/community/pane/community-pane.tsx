import { useState } from 'react'
import { isPopoutWindow } from '#pages/kit/system'
import { IconButton, Segmented, tip } from '#pages/kit/ui'
import { countUnread, type DockTab, useCommunity, useCommunityDock } from '#pages/model/community'
import { showCodeScreen } from '#pages/model/modes'
import { usePaneShown, WorkspaceVisibility } from '#pages/model/panes'
import type { PaneBodyProps } from '#pages/model/parts'
import { followChange, shownWorkspaceId, useShownWorkspaceId, useStore } from '#pages/model/workspaces'
import { GamesView } from '#pages/online/games'
import { useIsOnline } from '../connection.tsx'
import { ShowGames } from '../conversation/show-games.ts'
import { UnreadBadge } from '../dock/unread-badge.tsx'
import { ChatTab } from './chat-tab.tsx'
import { paneTabs } from './pane-tabs.ts'
import './pane.css'

/** The dock never repeats the screen beside it. */
function useDockTab(): DockTab {
  const tab = useCommunityDock((dock) => dock.tab)
  const screen = useStore((store) => store.screen)
  if (screen === 'games' && tab === 'games') return 'chat'
  return screen === 'messenger' && tab === 'chat' ? 'games' : tab
}

function Connection() {
  const isOnline = useIsOnline()
  const text = isOnline ? 'в сети' : 'нет связи с сервером сообщества'
  return <i className="connection-dot" role="img" aria-label={text} data-online={isOnline} {...tip(text)} />
}

/** Puts the dock's content into the workspace that is shown. */
function unpin() {
  const { workspaces, setActivePane, addPane } = useStore.getState()
  const workspace = workspaces.find(({ id }) => id === shownWorkspaceId())
  if (!workspace) return
  useCommunityDock.getState().pin(false)
  const pane = workspace.panes.find(({ agent }) => agent === 'community')
  if (pane) setActivePane(workspace.id, pane.id)
  else addPane(workspace.id, 'community', 'row')
  followChange(workspace.id)
}

function UnpinButton() {
  const shown = useShownWorkspaceId()
  const isPossible = useStore(({ screen }) => screen === 'workspace') && shown !== undefined
  return (
    <IconButton
      icon="popout"
      label="Открепить"
      disabled={!isPossible && 'Открепить можно, когда открыт воркспейс'}
      onClick={unpin}
      {...tip('Открепить: окном в текущий воркспейс')}
    />
  )
}

function openScreen(tab: DockTab) {
  showCodeScreen()
  const { openMessenger, openGames } = useStore.getState()
  if (tab === 'chat') openMessenger()
  else openGames()
}

const SCREEN_HINT = {
  chat: 'Открыть экран «Чат»: комнаты, каталог, профиль',
  games: 'Открыть экран «Игры»: арена, все режимы',
}

interface CommunityPaneProps {
  /** At the edge of the main window, and in no workspace. */
  docked?: boolean
  pane?: PaneBodyProps['pane']
  workspaceId?: string
  onFocus?(): void
}

/** Chat and games in one pane. */
export function CommunityPane({ docked, pane, workspaceId, onFocus }: CommunityPaneProps) {
  const dockTab = useDockTab()
  const [ownTab, showTab] = useState(() => paneTabs.get(pane?.id ?? '') ?? useCommunityDock.getState().tab)
  const unread = useCommunity(({ chats }) => countUnread(chats))
  const { setTab, pin, collapse } = useCommunityDock.getState()
  const tab = docked ? dockTab : ownTab

  function setOwnTab(next: DockTab) {
    showTab(next)
    if (pane) paneTabs.set(pane.id, next)
  }

  function pinThis() {
    setTab(tab)
    pin(true)
    if (workspaceId && pane) useStore.getState().removePane(workspaceId, pane.id)
  }

  return (
    <div className="community-pane" onMouseDownCapture={onFocus}>
      <header className="community-head">
        <Segmented<DockTab>
          label="Раздел"
          value={tab}
          options={[
            { value: 'chat', label: 'Чат', aside: <UnreadBadge count={unread} /> },
            { value: 'games', label: 'Игры' },
          ]}
          onChange={docked ? setTab : setOwnTab}
        />
        <Connection />
        {docked && <UnpinButton />}
        {/* Only the main window has the dock and the screens. */}
        {!docked && !isPopoutWindow() && (
          <IconButton
            icon="pin"
            label="Закрепить у правого края: останется на всех воркспейсах"
            aria-label="Закрепить"
            onClick={pinThis}
          />
        )}
        {!isPopoutWindow() && (
          <IconButton
            icon="fullscreen"
            label={SCREEN_HINT[tab]}
            aria-label="Во весь экран"
            onClick={() => openScreen(tab)}
          />
        )}
        {docked && (
          <IconButton icon="minus" label="Свернуть к краю" aria-label="Свернуть" onClick={() => collapse(true)} />
        )}
      </header>
      {tab === 'games' ? (
        <GamesView compact />
      ) : isPopoutWindow() ? (
        <ShowGames value={() => setOwnTab('games')}>
          <ChatTab />
        </ShowGames>
      ) : (
        <ChatTab />
      )}
    </div>
  )
}

/** The community as a pane of a workspace. What comes while another pane covers it is not read. */
export const PaneBody = (props: PaneBodyProps) => (
  <WorkspaceVisibility value={usePaneShown(props)}>
    <CommunityPane pane={props.pane} workspaceId={props.workspaceId} onFocus={props.onFocus} />
  </WorkspaceVisibility>
)
