import { useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import { connectPageServices } from '#pages/model/workspaces'
import { connectTerminalPage, usePaneRuntimeStore } from '#pages/terminal'
import { connectFrame, type Destination, showCodeScreen } from '#pages/workspaces/chrome'
import { connectViews } from '#pages/workspaces/views'
import type { PagePart } from './page-part.ts'
import { PARTS } from './parts.ts'

/** The parts as one: of two that give the same thing, the later one. */
export const page = {
  ...(Object.assign({}, ...PARTS) as PagePart),
  screens: Object.assign({}, ...PARTS.map(({ screens }) => screens)) as NonNullable<PagePart['screens']>,
  serves: PARTS.flatMap(({ serves = [] }) => serves),
  layers: PARTS.flatMap(({ layers = [] }) => layers),
  watchers: PARTS.flatMap(({ watchers = [] }) => watchers),
}

export function has(destination: Destination): boolean {
  if (destination === 'settings') return page.SettingsScreen !== undefined
  return destination === 'workspace' || Object.hasOwn(page.screens, destination) || page.serves.includes(destination)
}

/** Brings the parts together; before anything is drawn or loaded. */
export function connectPage(): void {
  const suppressFinishSound = (paneId: string) => page.suppressFinishSound?.(paneId)
  connectPageServices({
    settings: () => useSettingsStore.getState().settings,
    suppressFinishSound,
    forgetExit: (paneId) => usePaneRuntimeStore.getState().clearExit(paneId),
    showCodeMode: showCodeScreen,
  })
  connectTerminalPage({ suppressFinishSound })
  connectFrame({ has })
  for (const { frame, views } of PARTS) {
    connectFrame(frame ?? {})
    connectViews(views ?? {})
  }
  // A window may remember a mode that this page can't show.
  const { mode } = useChromeStore.getState()
  if (mode !== 'code' && !has(mode)) useChromeStore.setState({ mode: 'code' })
}
