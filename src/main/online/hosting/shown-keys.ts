import { objectOrEmpty } from '#shared/base'
import { type HostedApp, type HostingServer, isBuiltIntoPages } from '#shared/online/hosting'
import type { Link } from './link.ts'
import { keysOfVariable } from './project/keys.ts'
import type { Project } from './project/thread.ts'

const SEARCH_MS = 120_000
const MOST_NAMED = 5
/** The server looks for each in all files of the site. */
const MOST_SOUGHT = 100

interface Sought {
  /** Or the variable that has it, where only the server knows its value. */
  text: string | { variable: string }
  place: string
}

const isKey = (env: Readonly<Record<string, string>>, name: string) => keysOfVariable(name, env[name]).length > 0

/** Nuxt and SvelteKit may also read them anew at each start, and PUBLIC_URL is often a server's own. */
const PUBLIC = /^(?:NUXT_)?PUBLIC_/

/** The variables whose keys a framework writes into its pages. */
export const keysForPages = (env: Readonly<Record<string, string>>): string[] =>
  Object.keys(env).filter((name) => (isBuiltIntoPages(name) || PUBLIC.test(name)) && isKey(env, name))

/** The texts that every visitor of a site can read. A build leaves out much of a project, and only the server has what it has made. */
export async function shownOf<Found extends Sought>(
  link: Link,
  server: HostingServer,
  app: HostedApp,
  found: readonly Found[],
  ...options: '--no-maps'[]
): Promise<Found[]> {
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

/**
 * The files and variables of a published project whose keys every visitor can read. `sent` and `kept`: names of its variables,
 * and of those that have another value on the server, mostly a new key in place of one that was shown.
 */
async function placesOf(
  link: Link,
  server: HostingServer,
  app: HostedApp,
  project: Project,
  sent: readonly string[],
  kept: readonly string[],
): Promise<string[]> {
  const { env } = project.summary
  // What else a program shows is only known to itself.
  if (app.kind !== 'static') return keysForPages(env).filter((name) => sent.includes(name) || kept.includes(name))
  const changed = kept.filter((name) => isKey(env, name)).map((name) => ({ text: { variable: name }, place: name }))
  return (await shownOf<Sought>(link, server, app, [...changed, ...(await project.keys())])).map(({ place }) => place)
}

/** Holds nothing back: the page may need the key, and its developer may know. */
export async function toldKeys(...published: Parameters<typeof placesOf>): Promise<string> {
  const named = await namedPlaces(placesOf(...published))
  if (!named) return ''
  return `Ключи видны каждому посетителю: ${named}. Замените их новыми и обращайтесь к этим сервисам со своего сервера, а не со страницы.`
}
