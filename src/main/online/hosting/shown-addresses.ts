import type { HostedApp, HostingServer } from '#shared/online/hosting'
import type { Link } from './link.ts'
import type { Project } from './project/thread.ts'
import { namedPlaces, shownOf } from './shown-keys.ts'

/** Where programs mostly have their pages and the scripts of these. */
const OF_PAGES = /(?:^|\/)(?:public|static|templates|views)\/|\.html?$/i

async function placesOf(link: Link, server: HostingServer, app: HostedApp, project: Project): Promise<string[]> {
  if (app.kind === 'worker') return []
  const found = await project.localAddresses()
  const isSite = app.kind === 'static'
  const shown = isSite ? await shownOf(link, server, app, found) : found.filter(({ place }) => OF_PAGES.test(place))
  return shown.map(({ text, place }) => `${place} (${text})`)
}

/** The developer doesn't notice it: in his own browser such a page finds the server on his computer. */
export async function toldLocalPages(...published: Parameters<typeof placesOf>): Promise<string> {
  const named = await namedPlaces(placesOf(...published))
  if (!named) return ''
  const advice =
    'Укажите там адрес опубликованного сервера или, если страницы отдаёт он сам, только путь, например /order.'
  return `На страницах остался адрес вашего компьютера, и у других посетителей он не сработает: ${named}. ${advice}`
}
