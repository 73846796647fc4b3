import { createContext, use } from 'react'
import type { Page, PagePart } from './page.ts'

/** Throws when two parts use one key: neither may replace the other unnoticed. */
export function joinParts(parts: readonly PagePart[]): Page {
  function join<Name extends keyof Page>(name: Name): Page[Name] {
    const lists = parts.map((part) => part[name] ?? {})
    const keys = lists.flatMap(Object.keys)
    const doubled = keys.find((key, index) => keys.indexOf(key) !== index)
    if (doubled) throw new Error(`Two parts of the page contribute ${name}.${doubled}`)
    return Object.freeze(Object.assign({}, ...lists))
  }
  return {
    screens: join('screens'),
    layers: join('layers'),
    paneBodies: join('paneBodies'),
    paneMenu: join('paneMenu'),
    drawerTabs: join('drawerTabs'),
    sidebarSections: join('sidebarSections'),
    titleTools: join('titleTools'),
    gauges: join('gauges'),
    workspaceFeet: join('workspaceFeet'),
    settingsPages: join('settingsPages'),
    actions: join('actions'),
    watchers: join('watchers'),
  }
}

export const PageContext = createContext<Page | undefined>(undefined)

/** How a view reads what the features above it contribute. It never changes while the window lives. */
export function usePage(): Page {
  const page = use(PageContext)
  if (!page) throw new Error('usePage is called outside PageContext')
  return page
}
