// Each agent has a work tab of its own. A tab of the human's or of another agent's is never taken.

import { DEFAULT_SEARCH_URL, resolveNavigation } from '#shared/browser'
import { activeTab, type BrowserPaneRecord, type BrowserTabRecord, isWrittenIn, type Panes } from '../records.ts'
import type { Reports } from '../reports.ts'
import { hasText } from '../suspension.ts'
import type { Tabs } from '../tabs.ts'
import { noteForAgent } from './notes.ts'
import { markOwner } from './ownership.ts'
import type { AgentOwner } from './types.ts'

export interface OwnersDeps {
  panes: Panes
  reports: Pick<Reports, 'broadcast' | 'schedulePersist'>
  tabs: Pick<Tabs, 'openTab' | 'closeTab'>
}

const setFree = (tab: BrowserTabRecord) => {
  tab.agent = undefined
}

/** The address would take the human's page from him, with what he has written there. */
function takesPage({ usedByHuman, hasWriting, url }: BrowserTabRecord, address: string): boolean {
  if (hasWriting) return true
  const siteOf = (each: string) => (URL.canParse(each) ? new URL(each).origin : '')
  return usedByHuman === true && siteOf(url) !== siteOf(resolveNavigation(address, DEFAULT_SEARCH_URL))
}

export function createOwners({ panes, reports, tabs }: OwnersDeps) {
  function changed(pane: BrowserPaneRecord) {
    reports.broadcast(pane)
    reports.schedulePersist(pane)
  }

  function release(pane: BrowserPaneRecord, agentPaneId: string) {
    const owned = pane.tabs.filter(({ agent }) => agent?.paneId === agentPaneId)
    for (const tab of owned) {
      const isKept = tab.seenByHuman || tab === activeTab(pane) || pane.tabs.length === 1
      if (isKept) setFree(tab)
      else tabs.closeTab(pane, tab.id)
    }
    if (owned.length > 0) changed(pane)
  }

  return {
    /**
     * A single agent works in the tab that the human sees, unless he is writing there or would lose his page; all further
     * ones get a tab in the background.
     */
    tabForAgent(pane: BrowserPaneRecord, owner: AgentOwner, goingTo?: string): string | undefined {
      const own = pane.tabs.find(({ agent }) => agent?.paneId === owner.paneId)
      if (own?.agent) {
        own.agent.touchedAt = Date.now()
        return own.id
      }
      const active = activeTab(pane)
      const isKept = isWrittenIn(active) || (goingTo !== undefined && takesPage(active, goingTo))
      if (owner.isolated || active.agent || isKept) return tabs.openTab(pane, undefined, { activate: false, owner })
      active.log.forgetEarlierPages()
      markOwner(active, owner)
      active.seenByHuman ||= pane.owner !== undefined
      changed(pane)
      return active.id
    },

    /** Where the agent may open the address: in that tab, or in a new one if it would take the human's page from him. */
    async tabForVisit(pane: BrowserPaneRecord, tabId: string, address: string): Promise<string | undefined> {
      const tab = pane.tabs.find(({ id }) => id === tabId)
      if (!tab?.agent) return tabId
      const { paneId, lent } = tab.agent
      // In its own page the human may only have signed in for the agent, which goes on there.
      const isHis = lent ? takesPage(tab, address) : await hasText({ pane, tab })
      if (!isHis) return tabId
      const owner = { paneId, isolated: tab.profileId !== undefined }
      const opened = tabs.openTab(pane, undefined, { activate: false, owner })
      if (!opened) return undefined
      setFree(tab)
      const note = `вкладку ${tabId} открывал человек, или он в ней писал — она осталась ему, а твоя теперь ${opened}`
      for (const each of pane.tabs) if (each.id === opened) noteForAgent(each, note)
      return opened
    },

    /** False: the human has opened the page, has written there or types an address over it, and the tab stays with him. */
    closeTab(pane: BrowserPaneRecord, tabId: string): boolean {
      const tab = pane.tabs.find(({ id }) => id === tabId)
      // His address would lead the next tab away.
      const isTypedOver = pane.barsInUse && tab === activeTab(pane)
      if (!tab?.agent || !(tab.agent.lent || tab.hasWriting || isTypedOver)) {
        tabs.closeTab(pane, tabId)
        return true
      }
      setFree(tab)
      changed(pane)
      return false
    },

    /** The agent's program has ended. What the human has seen of its tabs becomes his. */
    releaseAgentTabs(agentPaneId: string): void {
      for (const pane of panes.values()) release(pane, agentPaneId)
    },

    /** No open tab has this profile: the human may go on in one whose agent has gone. */
    isProfileFree: (id: string): boolean =>
      ![...panes.values()].some((pane) => pane.tabs.some(({ profileId }) => profileId === id)),
  }
}

export type Owners = ReturnType<typeof createOwners>
