import type { HostedApp, HostingServer } from '#shared/online/hosting'
import type { Link } from './link.ts'
import type { Project } from './project/thread.ts'
import { namedPlaces, shownOf } from './shown-keys.ts'

/** Where programs mostly have their pages and the scripts of these. */
const OF_PAGES = /(?:^|\/)(?:public|static|templates|views)\/|\.html?$/i

async function shownBy(link: Link, server: HostingServer, app: HostedApp, project: Project, sent: readonly string[]) {
  if (app.kind === 'worker') return []
  const found = await project.localAddresses()
  if (app.kind !== 'static') return found.filter(({ place }) => OF_PAGES.test(place))
  // The build may have it from a variable, and of those the user is told anyway.
  const { env } = project.summary
  const others = found.filter(({ text }) => !sent.some((name) => env[name]?.startsWith(text)))
  // Maps also have what a build has left out, such as the address for development.
  return shownOf(link, server, app, others, '--no-maps')
}

const placesOf = async (...published: Parameters<typeof shownBy>) =>
  (await shownBy(...published)).map(({ text, place }) => `${place} (${text})`)

/** The developer doesn't notice it: in his own browser such a page finds the server on his computer. */
export async function toldLocalPages(...published: Parameters<typeof placesOf>): Promise<string> {
  const named = await namedPlaces(placesOf(...published))
  if (!named) return ''
  const advice =
    'Укажите там адрес опубликованного сервера или, если страницы отдаёт он сам, только путь, например /order.'
  return `На страницах остался адрес вашего компьютера, и у других посетителей он не сработает: ${named}. ${advice}`
}
