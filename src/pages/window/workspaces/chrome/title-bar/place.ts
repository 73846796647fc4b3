import { useChromeStore, useSettingsOpen } from '#pages/model/modes'
import { useShownWorkspace, useStore } from '#pages/model/workspaces'
import type { Workspace } from '#shared/window/state'

export type Place = { kind: 'workspace'; workspace: Workspace } | { kind: 'canvas' | 'dashboard' | 'library' | 'none' }

const NOWHERE: Place = { kind: 'none' }
const DASHBOARD: Place = { kind: 'dashboard' }

/** What the window shows, for the title bar; `popout` is the workspace of a window of its own, or null. */
export function usePlace(popout: Workspace | null | undefined): Place {
  const settingsOpen = useSettingsOpen(({ open }) => open)
  const mode = useChromeStore((chrome) => chrome.mode)
  const screen = useStore((store) => store.screen)
  const active = useShownWorkspace()

  if (popout !== undefined) return popout ? { kind: 'workspace', workspace: popout } : NOWHERE
  if (settingsOpen || mode !== 'code') return NOWHERE
  if (screen === 'canvas' || screen === 'library' || screen === 'dashboard') return { kind: screen }
  if (screen !== 'workspace') return NOWHERE
  if (!active) return DASHBOARD
  return active.archived ? NOWHERE : { kind: 'workspace', workspace: active }
}
