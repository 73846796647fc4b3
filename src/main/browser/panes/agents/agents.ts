import type { CdpDriver } from '#main/browser/automation'
import type { PickRecord } from '#shared/browser'
import type { BrowserTabManager } from '../manager.ts'
import type { TabPlace } from '../records.ts'
import { createActivity } from './activity.ts'
import { createAgentTabs } from './agent-tabs.ts'
import { createDrivers } from './drivers.ts'
import { createHelp } from './help.ts'
import { createOwners } from './owners.ts'
import { createPicks } from './picks.ts'
import { createSignInWindows } from './sign-in-windows.ts'

export interface AgentDeps {
  /** Agents may work in panes that no window shows. */
  worksUnseen(): boolean
  /** The agent pane still exists, though its program may sleep. */
  agentPaneAlive(agentPaneId: string): boolean
  callHuman(paneId: string, reason: string): void
  announcePick(paneId: string, pick: PickRecord): void
}

/** What agents do in the tabs of the browser panes. */
export function createAgents(manager: BrowserTabManager, deps: AgentDeps) {
  const activity = createActivity(manager)
  const picks = createPicks(manager, (place) => drivers.driverOf(place), deps.announcePick)
  const drivers = createDrivers(manager, activity, picks, deps.worksUnseen)
  const signInWindows = createSignInWindows()
  const owners = createOwners(manager)
  const help = createHelp(manager, activity, signInWindows, deps.callHuman)
  const parts = { activity, drivers, owners, help, picks, signInWindows }

  return {
    ...parts,
    forTools: createAgentTabs(manager, parts),

    /** The page's own dialog in an agent's tab. Nothing: the question is the human's. */
    answerDialog: (place: TabPlace, ...question: Parameters<CdpDriver['answerDialog']>) =>
      place.tab.agent || place.tab.driving ? drivers.driverOf(place).answerDialog(...question) : undefined,
  }
}
