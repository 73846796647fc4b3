import { DEFAULT_SEARCH_URL, resolveNavigation } from '#shared/browser'
import { type BrowserTabRecord, type Panes, profileOf, type TabPlace } from '../records.ts'
import { noteForAgent } from './notes.ts'

/**
 * Cookies belong to a host with all its ports. An agent that signs in to its own server, or to a site as another user, would end
 * the login that the human or another agent has there: it hears so when it comes there from another site. Not where only the
 * human has the same site open: agents are to use his logins.
 */
export function warnOfSharedLogins(panes: Panes, place: TabPlace, address: string, from = ''): void {
  const { tab } = place
  const url = resolveNavigation(address, DEFAULT_SEARCH_URL)
  if (!URL.canParse(url)) return
  const { origin, hostname, port } = new URL(url)
  const isThere = URL.canParse(from) && new URL(from).origin === origin
  const isBeside = ({ url: other, agent }: BrowserTabRecord) => {
    const { hostname: host, port: otherPort } = URL.canParse(other) ? new URL(other) : {}
    return host === hostname && (otherPort !== port || agent !== undefined)
  }
  const others = [...panes.values()].flatMap((pane) =>
    pane.tabs.filter(
      (other) => other.agent?.paneId !== tab.agent?.paneId && profileOf({ pane, tab: other }) === profileOf(place),
    ),
  )
  if (isThere || !others.some(isBeside)) return
  noteForAgent(
    tab,
    `${hostname} открыт и у человека или другого агента, а cookie у вас общие, на всех портах: вход и выход здесь могут сбить вход там. Чтобы войти другим пользователем или на своём сервере, открой вкладку со своими cookie: browser_tabs (action open, isolated true)`,
  )
}
