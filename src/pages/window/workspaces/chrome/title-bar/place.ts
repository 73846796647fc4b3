import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { type Screen, useShownWorkspace, useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'

export const SCREEN_TITLES = {
  canvas: 'Главный холст',
  dashboard: 'Дашборд',
  library: 'Библиотека',
  hosting: 'Хостинг',
  messenger: 'Чат',
  games: 'Игры',
} as const

type TitledScreen = keyof typeof SCREEN_TITLES

export type Place = { kind: 'workspace'; workspace: Workspace } | { kind: TitledScreen | 'none' }

const NOWHERE: Place = { kind: 'none' }
const DASHBOARD: Place = { kind: 'dashboard' }

const hasTitle = (screen: Screen): screen is TitledScreen => Object.hasOwn(SCREEN_TITLES, screen)

/** What the window shows, for the title bar; `popout` is the workspace of a window of its own, or null. */
export function usePlace(popout: Workspace | null | undefined): Place {
  const settingsOpen = useSettingsOpen(({ open }) => open)
  const mode = useChromeStore((chrome) => chrome.mode)
  const screen = useStore((store) => store.screen)
  const active = useShownWorkspace()

  if (popout !== undefined) return popout ? { kind: 'workspace', workspace: popout } : NOWHERE
  if (settingsOpen || mode !== 'code') return NOWHERE
  if (hasTitle(screen)) return { kind: screen }
  if (screen !== 'workspace') return NOWHERE
  if (!active) return DASHBOARD
  return active.archived ? NOWHERE : { kind: 'workspace', workspace: active }
}
