import { create } from 'zustand'
import { isPopoutWindow } from '#pages/kit/system'
import { closeSettingsAndFlush, setUiMode, useChromeStore, useSettingsOpen } from '#pages/model/modes'

/** The dock at the side of code mode. In agent mode it fills the main area instead. */
export const useFloatingDock = create<{ floating: boolean }>(() => ({ floating: false }))

type Chrome = Pick<ReturnType<typeof useChromeStore.getState>, 'mode' | 'agentSurface'>

/** A window with one workspace has no modes, whatever the main window shows. */
export const modeHere = ({ mode }: Pick<Chrome, 'mode'>): Chrome['mode'] => (isPopoutWindow() ? 'code' : mode)

export const fillsMain = (chrome: Chrome): boolean => modeHere(chrome) === 'agent' && chrome.agentSurface === 'yelt'

/** Wherever the user is: opening leads to the dock, closing back to the code. */
export function setDockVisible(visible: boolean): void {
  // Settings that cannot be saved stay on screen.
  if (visible && useSettingsOpen.getState().open) void closeSettingsAndFlush()
  const chrome = useChromeStore.getState()
  if (modeHere(chrome) === 'code') useFloatingDock.setState({ floating: visible })
  else if (visible) chrome.setMode('agent')
  else if (fillsMain(chrome)) setUiMode('code')
}
