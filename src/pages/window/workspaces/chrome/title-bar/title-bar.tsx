import { memo } from 'react'
import { Logo } from '#pages/kit/icons'
import { YIELDS_KEYBOARD } from '#pages/kit/keyboard'
import { Button, IconButton, tip } from '#pages/kit/ui'
import { useHotkey } from '#pages/model/actions'
import { Gauges, ScreenActionsSlot } from '#pages/model/headers'
import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { usePage } from '#pages/model/parts'
import { useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'
import { ModeSwitch } from '../../views/attention/mode-switch.tsx'
import { NotifyBell } from '../../views/attention/notify-bell.tsx'
import { useRegionKeys } from '../region-keys.ts'
import { type Place, SCREEN_TITLES, usePlace } from './place.ts'
import { WorkspaceActions } from './workspace-actions.tsx'
import { WorkspaceTitle } from './workspace-title.tsx'
import './title-bar.css'

interface Props {
  /** In a window of one workspace: that workspace, or null while there is none. */
  popout?: Workspace | null
}

/** The strip at the top of every window. */
export const TitleBar = memo(function TitleBar({ popout }: Props) {
  const place = usePlace(popout)
  const isPopout = popout !== undefined
  const tools = Object.entries(usePage().titleTools)
  useRegionKeys()
  return (
    <header className="title-bar" data-place={place.kind} {...YIELDS_KEYBOARD}>
      <div className="title-left">
        <Logo />
        <span className="title-product">YeltoCode</span>
        {!isPopout && <SidebarToggle />}
        <PlaceTitle place={place} popout={isPopout} />
      </div>
      <div className="title-center">
        <Center popout={popout} />
      </div>
      <div className="title-right">
        <PlaceActions place={place} popout={isPopout} />
        {tools.map(([key, View]) => (
          <View key={key} />
        ))}
        {!isPopout && <NotifyBell />}
      </div>
    </header>
  )
})

function SidebarToggle() {
  const hidden = useChromeStore(({ sidebarHidden }) => sidebarHidden)
  const hotkey = useHotkey('sidebar')
  return (
    <IconButton
      icon="sidebar"
      label={hidden ? 'Показать сайдбар' : 'Скрыть сайдбар'}
      hotkey={hotkey}
      pressed={!hidden}
      className="title-sidebar"
      onClick={() => useChromeStore.getState().toggleSidebar()}
    />
  )
}

function PlaceTitle({ place, popout }: { place: Place; popout: boolean }) {
  if (place.kind === 'none') return null
  if (place.kind !== 'workspace') {
    return <span className="title-place">{SCREEN_TITLES[place.kind]}</span>
  }
  return <WorkspaceTitle key={place.workspace.id} workspace={place.workspace} popout={popout} />
}

function Center({ popout }: Props) {
  const settingsOpen = useSettingsOpen(({ open }) => open)
  if (popout !== undefined) return popout ? null : 'YeltoCode'
  if (settingsOpen) return 'Настройки'
  return <ModeSwitch />
}

function PlaceActions({ place, popout }: { place: Place; popout: boolean }) {
  switch (place.kind) {
    case 'canvas':
    case 'hosting':
    case 'messenger':
    case 'games':
      return <ScreenActionsSlot />
    case 'workspace':
      return <WorkspaceActions key={place.workspace.id} workspace={place.workspace} popout={popout} />
    case 'dashboard':
    case 'library':
      return (
        <div className="title-actions">
          <Gauges />
          <Button icon="plus" {...tip('Создать новый воркспейс')} onClick={useStore.getState().openNewWorkspace}>
            Воркспейс
          </Button>
        </div>
      )
    case 'none':
      return null
  }
}
