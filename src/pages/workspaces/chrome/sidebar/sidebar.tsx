import { memo } from 'react'
import { Icon } from '#pages/kit/icons'
import { tip } from '#pages/kit/ui'
import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { useStore } from '#pages/model/workspaces'
import { YIELDS_KEYBOARD } from '#pages/terminal'
import { frame } from '../frame.ts'
import { useHotkey } from '../use-hotkey.ts'
import { SidebarWorkspaces } from '../workspace-list/sidebar-workspaces.tsx'
import { SidebarSettingsNav } from './settings-nav.tsx'
import { SidebarFooter, type SidebarFooterProps } from './sidebar-footer.tsx'
import './sidebar.css'

/** The column at the left of the main window. */
export const Sidebar = memo(function Sidebar(actions: SidebarFooterProps) {
  const mode = useChromeStore((chrome) => chrome.mode)
  const settingsOpen = useSettingsOpen(({ open }) => open)
  return (
    <aside className="sidebar" data-mode={settingsOpen ? 'settings' : mode} {...(!settingsOpen && YIELDS_KEYBOARD)}>
      {settingsOpen ? (
        <SidebarSettingsNav />
      ) : (
        <>
          {frame.has('palette') && <SearchButton />}
          {frame.has('global-agent') && <OwnAgentEntry />}
          <Body />
        </>
      )}
      <SidebarFooter {...actions} />
    </aside>
  )
})

function SearchButton() {
  const enabled = useSettingsStore(({ settings }) => settings.hotkeysEnabled !== false)
  const combination = useHotkey('palette')
  const hotkey = enabled ? combination : undefined
  return (
    <button
      type="button"
      className="sidebar-search"
      {...tip('Найти панель, воркспейс, промпт или команду', hotkey)}
      onClick={() => useChromeStore.getState().openPalette()}
    >
      <Icon name="search" />
      <span>Найти или запустить</span>
      {hotkey && <kbd>{hotkey}</kbd>}
    </button>
  )
}

function OwnAgentEntry() {
  const active = useStore(({ screen }) => screen === 'global-agent')
  return (
    <button
      type="button"
      className="sidebar-entry"
      aria-label="Общий YeltoAgent"
      aria-current={active}
      {...tip('Общий YeltoAgent: задачи для всех воркспейсов')}
      onClick={() => useStore.getState().openGlobalAgent()}
    >
      <Icon name="prompt" />
      <span>YeltoAgent</span>
    </button>
  )
}

function Body() {
  const mode = useChromeStore((chrome) => chrome.mode)
  const screen = useStore((store) => store.screen)
  const { SidebarGlobalAgent, SidebarAgents, SidebarThreads } = frame
  if (SidebarGlobalAgent && mode === 'code' && screen === 'global-agent') return <SidebarGlobalAgent />
  if (SidebarAgents && mode === 'agent') return <SidebarAgents />
  if (SidebarThreads && mode === 'chat') return <SidebarThreads />
  return <SidebarWorkspaces />
}
