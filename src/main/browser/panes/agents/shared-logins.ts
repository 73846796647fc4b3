import { DEFAULT_SEARCH_URL, resolveNavigation } from '#shared/browser'
import { type Panes, profileOf, type TabPlace } from '../records.ts'
import { noteForAgent } from './notes.ts'

/**
 * Cookies belong to a host with all its ports. An agent that tries out a login on its own server would end the one that the
 * human or another agent has on theirs: it hears so when it comes there from another site.
 */
export function warnOfSharedLogins(panes: Panes, place: TabPlace, address: string, from = ''): void {
  const { tab } = place
  const url = resolveNavigation(address, DEFAULT_SEARCH_URL)
  if (!URL.canParse(url)) return
  const { origin, hostname, port } = new URL(url)
  const isThere = URL.canParse(from) && new URL(from).origin === origin
  const isBeside = (other: string) => {
    const { hostname: host, port: otherPort } = URL.canParse(other) ? new URL(other) : {}
    return host === hostname && otherPort !== port
  }
  const others = [...panes.values()].flatMap((pane) =>
    pane.tabs.filter(
      (other) => other.agent?.paneId !== tab.agent?.paneId && profileOf({ pane, tab: other }) === profileOf(place),
    ),
  )
  if (isThere || !others.some((other) => isBeside(other.url))) return
  noteForAgent(
    tab,
    `cookie у ${hostname} общие на всех портах, а другой его порт открыт у человека или другого агента: вход и выход здесь могут сбить вход там. Для них открой вкладку со своими cookie: browser_tabs (action open, isolated true)`,
  )
}
