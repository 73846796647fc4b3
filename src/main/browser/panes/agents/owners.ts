// Each agent has a work tab of its own. A tab of the human's or of another agent's is never taken.

import type { BrowserTab } from '#shared/window/state'
import type { BrowserTabManager } from '../manager.ts'
import { activeTab, type BrowserPaneRecord, type BrowserTabRecord } from '../records.ts'
import type { AgentOwner } from './types.ts'

const ISO_ID_LENGTH = 40

/** Used as a profile's id, though no list has it. */
export const isoProfileId = (agentPaneId: string): string =>
  `iso-${agentPaneId.replace(/[^\w-]/g, '').slice(0, ISO_ID_LENGTH)}`

/** Isolation is for a tab without a page only: cookies cannot change under a page. */
export function markOwner(tab: BrowserTabRecord, { paneId, isolated }: AgentOwner): void {
  tab.agent = { paneId, touchedAt: Date.now() }
  if (isolated && !tab.view) tab.profileId = isoProfileId(paneId)
}

/** Gives a saved tab back to its agent, unless that already has one: commands would land on an old page. */
export function restoreOwner(
  tab: BrowserTabRecord,
  { agent }: BrowserTab,
  placed: readonly BrowserTabRecord[],
  isAlive: (agentPaneId: string) => boolean,
): void {
  const paneId = agent?.paneId
  if (!paneId || !isAlive(paneId) || placed.some((other) => other.agent?.paneId === paneId)) return
  markOwner(tab, { paneId })
  tab.seenByHuman = true
}

const setFree = (tab: BrowserTabRecord) => {
  tab.agent = undefined
}

export function createOwners({ panes, reports, tabs }: Pick<BrowserTabManager, 'panes' | 'reports' | 'tabs'>) {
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
    /** A single agent works in the tab that the human sees; all further ones get a tab in the background. */
    tabForAgent(pane: BrowserPaneRecord, owner: AgentOwner): string | undefined {
      const own = pane.tabs.find(({ agent }) => agent?.paneId === owner.paneId)
      if (own?.agent) {
        own.agent.touchedAt = Date.now()
        return own.id
      }
      const active = activeTab(pane)
      if (owner.isolated || active.agent) return tabs.openTab(pane, undefined, { activate: false, owner })
      markOwner(active, owner)
      active.seenByHuman ||= pane.owner !== undefined
      changed(pane)
      return active.id
    },

    /** The agent's program has ended. What the human has seen of its tabs becomes his. */
    releaseAgentTabs(agentPaneId: string): void {
      for (const pane of panes.values()) release(pane, agentPaneId)
    },

    isoPartitionFree(agentPaneId: string): boolean {
      const id = isoProfileId(agentPaneId)
      return ![...panes.values()].some((pane) => pane.tabs.some(({ profileId }) => profileId === id))
    },
  }
}

export type Owners = ReturnType<typeof createOwners>
