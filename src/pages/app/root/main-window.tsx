import { type ComponentType, useEffect, useState } from 'react'
import { Button, useModalDialog, useOccluded } from '#pages/kit/ui'
import { closeSettings, openSettings, resolveMainView, useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { ProfilesModal, useProfileStore } from '#pages/profiles'
import { TerminalPool } from '#pages/terminal'
import { ErrorBoundary, Sidebar, TitleBar } from '#pages/workspaces/chrome'
import { WorkspaceDeck } from '#pages/workspaces/views'
import type { Workspace } from '#shared/state'
import { type Boot, useBooted } from './boot.ts'
import { frameStyle } from './frame-style.ts'
import { Layers } from './layers.tsx'
import { Loading, PersistenceNotice } from './notices.tsx'
import { page } from './page.ts'
import { SidebarResizer } from './sidebar-resizer.tsx'
import { StartView } from './start-view.tsx'

const { SettingsScreen, AccountDialog, AchievementsDialog, Onboarding } = page

const showOnboarding = () => useSettingsStore.getState().update({ onboarded: false })

/** What the window shows, and what stays beside the settings while they are open. */
function useMainView() {
  const mode = useChromeStore((chrome) => chrome.mode)
  const screen = useStore((store) => store.screen)
  const { open, peek } = useSettingsOpen()
  const settingsOpen = open && SettingsScreen !== undefined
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
    globalThis.yelto?.extensionsControl?.('surface-visibility', { visible }).catch(() => {})
  }, [visible])
}

export function MainWindow({ boot }: { boot: Boot }) {
  const [dialog, setDialog] = useState<'account' | 'achievements'>()
  const booted = useBooted()
  const { settingsOpen, shown } = useMainView()
  const sidebarHidden = useChromeStore((chrome) => chrome.sidebarHidden)
  const sidebarWidth = useSettingsStore(({ settings }) => settings.sidebarWidth)
  const opacity = useSettingsStore(({ settings }) => settings.paneOpacity)
  const poppedOut = useStore((store) => store.poppedOut)
  const active = useStore(({ workspaces, activeWorkspaceId }) => workspaces.find(({ id }) => id === activeWorkspaceId))
  const inDeck = shown === 'workspace' && active && !poppedOut.includes(active.id)
  useExtensionSurfaces()

  useEffect(() => {
    const open = () => setDialog('account')
    addEventListener('yelto:open-account', open)
    return () => removeEventListener('yelto:open-account', open)
  }, [])

  return (
    <div className="page-frame" style={frameStyle(opacity, sidebarWidth)}>
      <TitleBar />
      <PersistenceNotice />
      <div className="page-body" data-no-sidebar={sidebarHidden || undefined}>
        {!sidebarHidden && (
          <>
            <ErrorBoundary label="Сайдбар дал сбой">
              <Sidebar
                onOpenSettings={SettingsScreen && openSettingsScreen}
                onOpenAccount={AccountDialog && (() => setDialog('account'))}
                onOpenAchievements={AchievementsDialog && (() => setDialog('achievements'))}
                onCheckPrograms={Onboarding && showOnboarding}
              />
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
        {booted && settingsOpen && SettingsScreen && (
          <ErrorBoundary label="Настройки дали сбой" onClose={closeSettings}>
            <SettingsScreen />
          </ErrorBoundary>
        )}
        <Layers shown={({ beside, early }) => !!beside && (booted || !!early)} />
      </div>
      <Dialogs open={dialog} onClose={() => setDialog(undefined)} />
      <FirstSteps />
      <Layers shown={({ beside, early }) => !beside && (booted || !!early)} />
    </div>
  )
}

const openSettingsScreen = () => openSettings()

interface ScreenProps {
  view: ReturnType<typeof resolveMainView> | undefined
  active: Workspace | undefined
  poppedOut: readonly string[]
}

function Screen({ view, active, poppedOut }: ScreenProps) {
  if (view === undefined || view === 'settings') return null
  if (view === 'workspace' && active) return poppedOut.includes(active.id) ? <InOtherWindow workspace={active} /> : null
  const View: ComponentType = page.screens[view === 'workspace' ? 'dashboard' : (view as 'dashboard')] ?? StartView
  return <View />
}

const InOtherWindow = ({ workspace: { id, name } }: { workspace: Workspace }) => (
  <main className="page-message">
    <h1>«{name}» открыт в отдельном окне</h1>
    <p>Воркспейс работает в своём окне — например, на втором мониторе.</p>
    <Button icon="dock" onClick={() => void globalThis.yelto?.dockWorkspace?.(id)}>
      Вернуть в это окно
    </Button>
  </main>
)

function Dialogs({ open, onClose }: { open: 'account' | 'achievements' | undefined; onClose(): void }) {
  const { modal, setModal } = useProfileStore()
  const closeProfiles = () => setModal(false)
  const Dialog = open === 'account' ? AccountDialog : open === 'achievements' ? AchievementsDialog : undefined
  return (
    <>
      {Dialog && (
        <ErrorBoundary label="Окно дало сбой" onClose={onClose}>
          <Dialog onClose={onClose} />
        </ErrorBoundary>
      )}
      {modal && (
        <ErrorBoundary label="Окно дало сбой" onClose={closeProfiles}>
          <ProfilesModal onClose={closeProfiles} useModalDialog={useModalDialog} />
        </ErrorBoundary>
      )}
    </>
  )
}

function FirstSteps() {
  const { loaded, settings, update } = useSettingsStore()
  if (!Onboarding || !loaded || settings.onboarded !== false) return null
  return <Onboarding onDone={() => update({ onboarded: true })} />
}
