import type { CdpDriver } from '#main/browser/automation'
import type { PickRecord } from '#shared/browser'
import type { Logins } from '../logins/logins.ts'
import type { PaneLife } from '../pane-life.ts'
import type { Panes, TabPlace } from '../records.ts'
import type { Reports } from '../reports.ts'
import type { Tabs } from '../tabs.ts'
import type { Views } from '../views.ts'
import { createActivity } from './activity.ts'
import { createAgentTabs } from './agent-tabs.ts'
import { createDrivers } from './drivers.ts'
import { createHelp } from './help.ts'
import { createOwners } from './owners.ts'
import { createPicks } from './picks.ts'
import { createSignInWindows } from './sign-in-windows.ts'

interface AgentsDeps {
  panes: Panes
  reports: Reports
  views: Views
  tabs: Tabs
  logins: Logins
  ensureHeadless: PaneLife['ensureHeadless']
  searchTemplate(): string
  worksUnseen(): boolean
  callHuman(paneId: string, reason: string): () => void
  announcePick(paneId: string, pick: PickRecord): void
}

/** What agents do in the tabs of the browser panes. */
export function createAgents(deps: AgentsDeps) {
  const activity = createActivity(deps.reports)
  const picks = createPicks({ ...deps, driverOf: (place) => drivers.driverOf(place) })
  const drivers = createDrivers({ ...deps, activity, picks })
  const signInWindows = createSignInWindows()
  const owners = createOwners(deps)
  const help = createHelp({ ...deps, activity, signInWindows })

  return {
    drivers,
    help,
    owners,
    picks,
    signInWindows,
    forTools: createAgentTabs({ ...deps, activity, drivers, owners, help, signInWindows }),

    /** The page's own dialog in an agent's tab. Nothing: the question is the human's. */
    answerDialog: (place: TabPlace, ...question: Parameters<CdpDriver['answerDialog']>) =>
      place.tab.agent || place.tab.driving ? drivers.driverOf(place).answerDialog(...question) : undefined,
  }
}

export type Agents = ReturnType<typeof createAgents>
