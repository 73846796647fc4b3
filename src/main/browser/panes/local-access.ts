// The page of a public site that wants to reach this machine or its network is refused, and the human is asked once for
// each site. An agent can neither see the question nor answer it.

import { noteForAgent } from './agents/notes.ts'
import { hostOf } from './external.ts'
import type { Profiles } from './profiles.ts'
import { activeTab, type BrowserPaneRecord, type Panes, type TabPlace } from './records.ts'
import type { Reports } from './reports.ts'
import type { SessionFor } from './sessions.ts'
import type { Views } from './views.ts'

export type LocalAnswer = 'allow' | 'never' | 'later'

export interface LocalAccessDeps {
  panes: Panes
  reports: Pick<Reports, 'broadcast'>
  views: Pick<Views, 'on'>
  profiles: Pick<Profiles, 'localSites' | 'setLocalSite'>
  sessionFor: SessionFor
}

export function createLocalAccess({ panes, reports, views, profiles, sessionFor }: LocalAccessDeps) {
  function onRefused({ pane, tab }: TabPlace, origin: string) {
    if (tab.localWish?.origin === origin) return
    // An agent's own storage is in no list of the settings, where an answer could be taken back.
    const sites = tab.profileId ? [] : profiles.localSites(pane.profileId)
    const decided = sites.find((site) => site.origin === origin)
    // The site is allowed, but has not passed that on to a frame of another site.
    if (decided?.allowed) return
    tab.localWish = { origin, open: false }
    const advice = tab.profileId
      ? 'во вкладке со своими cookie этого не разрешить, открой сайт в обычной'
      : decided
        ? 'человек запретил это сайту, вернуть можно только в Настройках → Браузер'
        : 'разрешить это может только человек: browser_request_human'
    noteForAgent(tab, `сайт ${hostOf(origin)} хотел обратиться к этому компьютеру или его сети — отказано; ${advice}`)
    if (tab.profileId || decided) return
    tab.localWish.open = true
    reports.broadcast(pane)
  }

  views.on('created', (place, view) => {
    view.on('localRefused', (origin) => onRefused(place, origin))
    view.on('navigationStart', (url) => {
      const { localWish } = place.tab
      if (!URL.canParse(url) || new URL(url).origin !== localWish?.origin) place.tab.localWish = undefined
    })
  })

  /** Holds for the page's next request, in all panes. */
  async function decide(profileId: string, origin: string, allowed?: boolean) {
    const saved = await profiles.setLocalSite(profileId, origin, allowed)
    await sessionFor(profileId).applyRules()
    for (const pane of panes.values()) {
      if (pane.profileId !== profileId) continue
      for (const tab of pane.tabs) if (tab.localWish?.origin === origin) tab.localWish = undefined
      reports.broadcast(pane)
    }
    return saved
  }

  return {
    /** `site`: the one that the human was asked about; another may have come to the tab meanwhile. */
    async answer(pane: BrowserPaneRecord, site: string, answer: LocalAnswer): Promise<void> {
      const { localWish } = activeTab(pane)
      if (!localWish?.open || hostOf(localWish.origin) !== site) return
      try {
        // The question goes once the page's next request gets the answer.
        if (answer !== 'later') await decide(pane.profileId, localWish.origin, answer === 'allow')
      } finally {
        localWish.open = false
        reports.broadcast(pane)
      }
    },
    forget: (profileId: string, origin: string) => decide(profileId, origin),
  }
}
