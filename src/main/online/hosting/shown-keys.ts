import { objectOrEmpty } from '#shared/base'
import type { HostedApp, HostingServer } from '#shared/online/hosting'
import type { Link } from './link.ts'
import { keysOfVariable } from './project/keys.ts'
import type { Project } from './project/thread.ts'

const SEARCH_MS = 120_000
const MOST_NAMED = 5

/** What frameworks write into their pages, by the beginning of its name. */
const FOR_PAGES = /^(?:VITE|VUE_APP|REACT_APP|GATSBY|(?:NEXT_|NUXT_|EXPO_)?PUBLIC)_/

/** The files and variables of a published project whose keys every visitor can read. `sent`: names of its variables. */
async function placesOf(link: Link, server: HostingServer, app: HostedApp, project: Project, sent: readonly string[]) {
  const { env } = project.summary
  // What else a program shows is only known to itself.
  if (app.kind !== 'static') {
    return sent.filter((name) => FOR_PAGES.test(name) && keysOfVariable(name, env[name]).length > 0)
  }
  const found = await project.keys()
  if (found.length === 0) return []
  // A build leaves out much of a project, and only the server has what it has made.
  const input = JSON.stringify(found.map(({ key }) => key))
  const reply = objectOrEmpty(await link.host(server, ['shown', app.name], { input, timeoutMs: SEARCH_MS }))
  const shown = new Set(Array.isArray(reply.shown) ? reply.shown : [])
  return found.filter((_, at) => shown.has(at)).map(({ place }) => place)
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
