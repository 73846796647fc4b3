import { findPane } from '#pages/model/records'
import { useSettingsStore } from '#pages/model/settings'
import { gotoWorkspace, shownWorkspaceId, useStore } from '#pages/model/workspaces'
import { normalizeUrl } from '#shared/base'
import { type BrowserPaneState, isBlankPage } from '#shared/browser'
import type { Pane, Workspace } from '#shared/window/state'
import { activeTabOf, browserStateOf } from './states.ts'

export interface LinkPlace {
  /** The terminal that the address comes from. */
  paneId?: string
  workspaceId?: string
  background?: boolean
}

/** Nothing while this window doesn't have the pane open. */
type LiveTabs = BrowserPaneState | undefined

const isBlankTab = (url = ''): boolean => isBlankPage(url, useSettingsStore.getState().settings.browserHomepage)

/** The terminal's own browser, else the workspace's, else any. */
function browserPaneFor({ panes }: Workspace, paneId: string | undefined): Pane | undefined {
  const browsers = panes.filter(({ agent }) => agent === 'browser')
  return (
    (paneId && browsers.find(({ browser }) => browser?.boundPaneId === paneId)) ||
    browsers.find(({ browser }) => (browser?.scope ?? 'workspace') === 'workspace') ||
    browsers[0]
  )
}

/** For the pane's next start: one that runs, perhaps without this window, never reads its saved tabs again. */
function saveTab(workspaceId: string, { id, browser }: Pane, url: string, background = false): void {
  const { tabs = [], activeIndex = 0 } = browser ?? {}
  const saved = tabs.findIndex((tab) => tab.url === url)
  const shown = tabs[activeIndex]?.url
  // As in a pane that runs: only an empty or a local page makes way for one that nobody has asked for.
  const staysShown = background && shown && !isBlankTab(shown) && !shown.startsWith('file:')
  const place = saved < 0 ? tabs.length : saved
  const next = saved < 0 ? [...tabs, { url, own: true }] : tabs
  useStore.getState().setPaneBrowserTabs(workspaceId, id, next, staysShown ? activeIndex : place)
}

function openInBackground(workspaceId: string, pane: Pane, url: string, live: LiveTabs): void {
  // A pane that doesn't run hears nothing.
  yelto.browserOpenTab(pane.id, url, { background: true })
  if (!live && !pane.browser?.tabs?.some((tab) => tab.url === url)) saveTab(workspaceId, pane, url, true)
}

function openInForeground(workspaceId: string, pane: Pane, url: string, live: LiveTabs): void {
  const { id } = pane
  useStore.getState().setActivePane(workspaceId, id)
  if (!live) {
    yelto.browserOpenTab(id, url, { once: true })
    saveTab(workspaceId, pane, url)
  } else if (isBlankTab(activeTabOf(live)?.url)) yelto.browserNavigate(id, url)
  else yelto.browserOpenTab(id, url)
}

/** Adds a browser pane beside a terminal, bound to it. */
export function addBrowserBeside(
  { id, browserProfileId: profileId }: Workspace,
  source: Pane | undefined,
  { url, background = false }: { url?: string; background?: boolean } = {},
): void {
  const scope = source ? ({ scope: 'pane', boundPaneId: source.id } as const) : ({ scope: 'workspace' } as const)
  useStore
    .getState()
    .addPane(
      id,
      'browser',
      'row',
      undefined,
      source ? `Браузер · ${source.title}` : 'Браузер',
      { ...scope, ...(url && { tabs: [{ url, own: true }], activeIndex: 0 }), ...(profileId && { profileId }) },
      { nextTo: source?.id, activate: !background },
    )
}

/** Opens a normalised address in a browser pane of the workspace; false when there is no place for one. */
function openInAppBrowser(url: string, { workspaceId, paneId, background }: LinkPlace): boolean {
  const { workspaces } = useStore.getState()
  const wanted = workspaceId ?? (paneId && findPane(workspaces, paneId)?.workspace.id) ?? shownWorkspaceId()
  const workspace = workspaces.find(({ id }) => id === wanted)
  if (!workspace) return false
  // The address may come from a screen that shows no workspace, or from another window.
  if (!background) gotoWorkspace(workspace.id)
  const target = browserPaneFor(workspace, paneId)
  if (!target) {
    const source = workspace.panes.find(({ id }) => id === paneId)
    addBrowserBeside(workspace, source, { url, background })
  } else if (background) openInBackground(workspace.id, target, url, browserStateOf(target.id))
  else openInForeground(workspace.id, target, url, browserStateOf(target.id))
  return true
}

export function openUrlInPane(rawUrl: string, context: LinkPlace): boolean {
  const url = normalizeUrl(rawUrl)
  return url !== '' && openInAppBrowser(url, context)
}
