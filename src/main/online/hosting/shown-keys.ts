import { objectOrEmpty } from '#shared/base'
import type { HostedApp, HostingServer } from '#shared/online/hosting'
import type { Link } from './link.ts'
import { type FoundText, keysOfVariable } from './project/keys.ts'
import type { Project } from './project/thread.ts'

const SEARCH_MS = 120_000
const MOST_NAMED = 5
/** The server looks for each in all files of the site. */
const MOST_SOUGHT = 100

/** What frameworks write into their pages, by the beginning of its name. */
const FOR_PAGES = /^(?:VITE|VUE_APP|REACT_APP|GATSBY|(?:NEXT_|NUXT_|EXPO_)?PUBLIC)_/

/** The variables whose keys a framework writes into its pages. */
export const keysForPages = (env: Readonly<Record<string, string>>): string[] =>
  Object.keys(env).filter((name) => FOR_PAGES.test(name) && keysOfVariable(name, env[name]).length > 0)

/** The texts that every visitor of a site can read. A build leaves out much of a project, and only the server has what it has made. */
export async function shownOf(
  link: Link,
  server: HostingServer,
  app: HostedApp,
  found: readonly FoundText[],
  ...options: '--no-maps'[]
) {
  const texts = [...new Set(found.map(({ text }) => text))].slice(0, MOST_SOUGHT)
  if (texts.length === 0) return []
  const input = JSON.stringify(texts)
  const reply = objectOrEmpty(await link.host(server, ['shown', app.name, ...options], { input, timeoutMs: SEARCH_MS }))
  const numbers = new Set(Array.isArray(reply.shown) ? reply.shown : [])
  const shown = new Set(texts.filter((_, at) => numbers.has(at)))
  return found.filter(({ text }) => shown.has(text))
}

/** The first of these places by name, and none when the search for them has failed. */
export async function namedPlaces(search: Promise<readonly string[]>): Promise<string> {
  const places = await search.catch((error: unknown) => {
    // The project is online all the same.
    console.warn('[hosting] страницы не проверены:', error)
    return []
  })
  const names = [...new Set(places)]
  return names.slice(0, MOST_NAMED).join(', ') + (names.length > MOST_NAMED ? ' и др.' : '')
}

/** The files and variables of a published project whose keys every visitor can read. `sent`: names of its variables. */
async function placesOf(link: Link, server: HostingServer, app: HostedApp, project: Project, sent: readonly string[]) {
  // What else a program shows is only known to itself.
  if (app.kind !== 'static') return keysForPages(project.summary.env).filter((name) => sent.includes(name))
  return (await shownOf(link, server, app, await project.keys())).map(({ place }) => place)
}

/** Holds nothing back: the page may need the key, and its developer may know. */
export async function toldKeys(...published: Parameters<typeof placesOf>): Promise<string> {
  const named = await namedPlaces(placesOf(...published))
  if (!named) return ''
  return `Ключи видны каждому посетителю: ${named}. Замените их новыми и обращайтесь к этим сервисам со своего сервера, а не со страницы.`
}
