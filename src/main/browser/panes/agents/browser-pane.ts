import { setTimeout as pause } from 'node:timers/promises'
import type { InPage, ListedPane, ListedWorkspace } from '#bridge'
import type { AgentTabs, PaneSummary } from './types.ts'

/** A window that shows the workspace mounts its new pane within this time. */
const MOUNT_WAIT_MS = 4000
const MOUNT_CHECK_MS = 120

export interface BrowserPaneDeps {
  tabs(): Promise<AgentTabs>
  inPage: InPage
}

export interface BrowserPaneWish {
  /** This browser pane. */
  paneId?: string
  /** The agent pane that the browser is to serve. */
  forPaneId?: string
  workspaceId?: string
}

export interface BrowserPaneTarget extends Pick<PaneSummary, 'paneId' | 'tabId' | 'headless'> {
  created: boolean
}

/** A browser that belongs to the agent alone comes before the one that the workspace shares. */
function paneServing({ panes }: ListedWorkspace, forPaneId: string | undefined): ListedPane | undefined {
  const browsers = panes.filter(({ agent }) => agent === 'browser')
  const scopeOf = ({ browser }: ListedPane) => browser?.scope ?? 'workspace'
  const own = browsers.find((pane) => scopeOf(pane) === 'pane' && pane.browser?.boundPaneId === forPaneId)
  return (forPaneId && own) || browsers.find((pane) => scopeOf(pane) === 'workspace')
}

const notRaised = (paneId: string) => new Error(`не удалось поднять браузер-панель ${paneId}`)

/** Finds the browser pane in which an agent works, or makes one, also where no window shows the workspace. */
export function createBrowserPanes({ tabs, inPage }: BrowserPaneDeps) {
  /** By workspace: two agents that look at the same moment must not make a pane each. */
  const creating = new Map<string, Promise<string>>()

  const isListed = async (paneId: string) =>
    (await inPage('list', {})).workspaces.some(({ panes }) => panes.some(({ id }) => id === paneId))

  async function workspaceFor({ forPaneId, workspaceId }: BrowserPaneWish): Promise<ListedWorkspace> {
    const { activeWorkspaceId, workspaces } = await inPage('list', {})
    const holder = forPaneId && workspaces.find(({ panes }) => panes.some(({ id }) => id === forPaneId))
    const wanted = workspaceId || activeWorkspaceId || workspaces[0]?.id
    const found = holder || workspaces.find(({ id }) => id === wanted)
    if (!found) throw new Error(`воркспейс не найден: ${wanted ?? '—'}`)
    return found
  }

  async function createPane({ id, browserProfileId }: ListedWorkspace): Promise<string> {
    const { paneId } = await inPage('createPane', {
      workspaceId: id,
      agent: 'browser',
      mode: 'grid',
      title: 'Браузер агента',
      activate: false,
      browser: { scope: 'workspace', ...(browserProfileId && { profileId: browserProfileId }) },
    })
    return paneId
  }

  function createOnce(workspace: ListedWorkspace): Promise<string> {
    const underWay = creating.get(workspace.id)
    if (underWay) return underWay
    const made = createPane(workspace).finally(() => creating.delete(workspace.id))
    creating.set(workspace.id, made)
    return made
  }

  return async function ensureBrowserPane(wish: BrowserPaneWish): Promise<BrowserPaneTarget> {
    const agents = await tabs()
    const target = (paneId: string, created: boolean): BrowserPaneTarget => {
      const summary = agents.describePane(paneId)
      if (!summary) throw notRaised(paneId)
      return { paneId, tabId: summary.tabId, headless: summary.headless, created }
    }
    if (wish.paneId && agents.hasPane(wish.paneId)) return target(wish.paneId, false)

    const workspace = await workspaceFor(wish)
    const found = wish.paneId
      ? workspace.panes.find(({ id }) => id === wish.paneId)
      : paneServing(workspace, wish.forPaneId)
    const known = wish.paneId ?? found?.id
    const paneId = known ?? (await createOnce(workspace))

    for (const until = Date.now() + MOUNT_WAIT_MS; !agents.hasPane(paneId) && Date.now() < until; ) {
      await pause(MOUNT_CHECK_MS)
    }
    if (!agents.hasPane(paneId)) {
      // The user may have closed it meanwhile.
      if ((found || !known) && !(await isListed(paneId))) throw notRaised(paneId)
      const { tabs: saved, activeIndex, profileId } = found?.browser ?? {}
      await agents.ensureHeadless(paneId, {
        ...(saved?.length && { tabs: saved, activeIndex }),
        // The workspace's profile is that of new panes: without one of its own an older pane has the default, as in a window.
        profileId: found ? profileId : workspace.browserProfileId,
      })
    }
    return target(paneId, known === undefined)
  }
}
