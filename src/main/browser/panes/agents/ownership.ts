// Which agent a tab belongs to.

import type { BrowserTab } from '#shared/window/state'
import type { BrowserTabRecord } from '../records.ts'
import type { AgentOwner } from './types.ts'

const ISO_ID_LENGTH = 40

/** Used as a profile's id, though no list has it. */
export const isoProfileId = (agentPaneId: string): string =>
  `iso-${agentPaneId.replace(/[^\w-]/g, '').slice(0, ISO_ID_LENGTH)}`

/** Isolation is for a tab without a page only: cookies cannot change under a page. */
export function markOwner(tab: BrowserTabRecord, { paneId, isolated }: AgentOwner): void {
  tab.agent = { paneId, touchedAt: Date.now(), lent: tab.usedByHuman }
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
