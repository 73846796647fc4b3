import { objectOrEmpty } from '#shared/base'
import type { HostedApp, HostingServer } from '#shared/online/hosting'
import type { Link } from './link.ts'
import { keysOfVariable } from './project/keys.ts'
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

/** The files and variables of a published project whose keys every visitor can read. `sent`: names of its variables. */
async function placesOf(link: Link, server: HostingServer, app: HostedApp, project: Project, sent: readonly string[]) {
  // What else a program shows is only known to itself.
  if (app.kind !== 'static') return keysForPages(project.summary.env).filter((name) => sent.includes(name))
  const found = await project.keys()
  if (found.length === 0) return []
  // A build leaves out much of a project, and only the server has what it has made.
  const keys = [...new Set(found.map(({ key }) => key))].slice(0, MOST_SOUGHT)
  const input = JSON.stringify(keys)
  const reply = objectOrEmpty(await link.host(server, ['shown', app.name], { input, timeoutMs: SEARCH_MS }))
  const numbers = new Set(Array.isArray(reply.shown) ? reply.shown : [])
  const shown = new Set(keys.filter((_, at) => numbers.has(at)))
  return found.filter(({ key }) => shown.has(key)).map(({ place }) => place)
}

/** Holds nothing back: the page may need the key, and its developer may know. */
export async function toldKeys(...published: Parameters<typeof placesOf>): Promise<string> {
  const places = await placesOf(...published).catch((error: unknown) => {
    // The project is online all the same.
    console.warn('[hosting] ключи на страницах не проверены:', error)
    return []
  })
  const names = [...new Set(places)]
  if (names.length === 0) return ''
  const named = names.slice(0, MOST_NAMED).join(', ') + (names.length > MOST_NAMED ? ' и др.' : '')
  return `Ключи видны каждому посетителю: ${named}. Замените их новыми и обращайтесь к этим сервисам со своего сервера, а не со страницы.`
}
