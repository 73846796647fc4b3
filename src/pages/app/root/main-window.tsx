import { useEffect } from 'react'
import { Button, EmptyState, ErrorBoundary, useOccluded } from '#pages/kit/ui'
import { closeSettings, resolveMainView, useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { usePage } from '#pages/model/parts'
import { useSettingsStore } from '#pages/model/settings'
import { useShownWorkspace, useStore } from '#pages/model/workspaces'
import { TerminalPool } from '#pages/programs/terminal'
import { Sidebar, TitleBar, WorkspaceDeck, WorkspaceDialogs } from '#pages/window/workspaces'
import type { Workspace } from '#shared/window/state'
import { type Boot, useBooted } from './boot.ts'
import { frameStyle } from './frame-style.ts'
import { Layers } from './layers.tsx'
import { Loading, PersistenceNotice } from './notices.tsx'
import { SidebarResizer } from './sidebar-resizer.tsx'

/** What the window shows, and what stays beside the settings while they are open. */
function useMainView() {
  const mode = useChromeStore((chrome) => chrome.mode)
  const screen = useStore((store) => store.screen)
  const { open: settingsOpen, peek } = useSettingsOpen()
  const below = resolveMainView({ mode, screen, settingsOpen: false, popout: false })
  return { settingsOpen, shown: settingsOpen && !peek ? undefined : below }
}

/** Surfaces of extensions lie above the page: they show only where nothing of the page would be covered. */
function useExtensionSurfaces(): void {
  const loaded = useStore((store) => store.loaded)
  const screen = useStore((store) => store.screen)
  const mode = useChromeStore((chrome) => chrome.mode)
  const settingsOpen = useSettingsOpen(({ open }) => open)
  const occluded = useOccluded()
  const visible =
    loaded && !settingsOpen && !occluded && mode === 'code' && (screen === 'workspace' || screen === 'canvas')
  useEffect(() => {
    // Without extensions there is nothing to hide.
    yelto.extensionsControl('surface-visibility', { visible }).catch(() => {})
  }, [visible])
}

export function MainWindow({ boot }: { boot: Boot }) {
  const SettingsScreen = usePage().screens.settings
  const booted = useBooted()
  const { settingsOpen, shown } = useMainView()
  const sidebarHidden = useChromeStore((chrome) => chrome.sidebarHidden)
  const sidebarWidth = useSettingsStore(({ settings }) => settings.sidebarWidth)
  const opacity = useSettingsStore(({ settings }) => settings.paneOpacity)
  const poppedOut = useStore((store) => store.poppedOut)
  const active = useShownWorkspace()
  const inDeck = shown === 'workspace' && active && !poppedOut.includes(active.id)
  useExtensionSurfaces()

  return (
    <div className="page-frame" style={frameStyle(opacity, sidebarWidth)}>
      <TitleBar />
      <PersistenceNotice />
      <div className="page-body" data-no-sidebar={sidebarHidden || undefined}>
        {!sidebarHidden && (
          <>
            <ErrorBoundary label="Сайдбар дал сбой">
              <Sidebar />
            </ErrorBoundary>
            <SidebarResizer />
          </>
        )}
        {booted ? (
          <>
            <ErrorBoundary key={shown} label="Экран дал сбой">
              <Screen view={shown} active={active} poppedOut={poppedOut} />
            </ErrorBoundary>
            <WorkspaceDeck activeId={inDeck ? active.id : undefined} poppedOut={poppedOut} />
          </>
        ) : (
          <Loading boot={boot} />
        )}
        <TerminalPool />
        {booted && settingsOpen && (
          <ErrorBoundary label="Настройки дали сбой" onClose={closeSettings}>
            <SettingsScreen />
          </ErrorBoundary>
        )}
        <Layers shown={({ beside, early }) => !!beside && (booted || !!early)} />
      </div>
      <Layers shown={({ beside, early }) => !beside && (booted || !!early)} />
    </div>
  )
}

interface ScreenProps {
  view: ReturnType<typeof useMainView>['shown']
  active: Workspace | undefined
  poppedOut: readonly string[]
}

function Screen({ view, active, poppedOut }: ScreenProps) {
  const { screens } = usePage()
  if (view === undefined || view === 'settings') return null
  if (view === 'workspace' && active) return poppedOut.includes(active.id) ? <InOtherWindow workspace={active} /> : null
  const View = screens[view === 'workspace' ? 'dashboard' : view]
  return <View />
}

const InOtherWindow = ({ workspace }: { workspace: Workspace }) => (
  <>
    <EmptyState
      title={`«${workspace.name}» открыт в отдельном окне`}
      actions={
        <Button icon="dock" onClick={() => void yelto.dockWorkspace(workspace.id)}>
          Вернуть в это окно
        </Button>
      }
    >
      Воркспейс работает в своём окне — например, на втором мониторе.
    </EmptyState>
    {/* The workspace's menu, which opens these dialogs, still stands in the title bar. */}
    <WorkspaceDialogs workspace={workspace} />
  </>
)
