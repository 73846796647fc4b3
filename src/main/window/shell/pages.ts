import { fileURLToPath } from 'node:url'
import { type Broadcast, skipsAuxiliary } from '#bridge'
import type { AppPage, DesktopWindow, WindowHost } from '#desktop'
import { HOTFIX_PATH, type Hotfix } from './hotfix.ts'
import type { Opener } from './open.ts'

/** Empty for the main window, "popout=<workspace id>", "notify" or "shot=<display id>": also the page's fragment. */
export type WindowKind = string

const isAuxiliary = (kind: WindowKind) => kind === 'notify' || kind.startsWith('shot=')

export interface PagesDeps {
  windows: WindowHost
  hotfix: Hotfix
  opener: Pick<Opener, 'openExternalSafe' | 'openPath'>
}

/** Knows which windows show the application page, loads it into them and sends them events. */
export interface Pages {
  load(window: DesktopWindow, kind?: WindowKind): void
  /** The kind with which the window was loaded, or undefined for a window without an application page. */
  kindOf(window: DesktopWindow): WindowKind | undefined
  /** Reloads every application page; how many windows that were. */
  reloadAll(): number
  broadcast: Broadcast<AppPage>
}

export function createPages({ windows, hotfix, opener }: PagesDeps): Pages {
  const kinds = new WeakMap<AppPage, WindowKind>()

  const openOutside = (address: string) => {
    if (address.startsWith('file:')) void opener.openPath(fileURLToPath(address))
    else opener.openExternalSafe(address)
  }

  const load = (window: DesktopWindow, kind: WindowKind = '') => {
    // The notice window opens its links through `notify:link` instead.
    if (!kinds.has(window.page) && kind !== 'notify') window.page.on('leaving', openOutside)
    kinds.set(window.page, kind)
    const replacement = hotfix.folder()
    window.page
      .load({
        file: replacement ? `${HOTFIX_PATH.slice(1)}index.html` : 'index.html',
        folder: replacement?.slice(0, -HOTFIX_PATH.length + 1),
        query: { w: kind.replace(/[^A-Za-z0-9=-]/g, '_') || 'main' },
        fragment: kind || undefined,
      })
      .catch((error) => {
        // A window that was closed meanwhile has nothing left to load.
        if (!window.isDestroyed()) console.error('Не удалось загрузить окно:', error)
      })
  }

  return {
    load,
    kindOf: (window) => kinds.get(window.page),
    reloadAll() {
      const shown = windows.list().filter(({ page }) => kinds.has(page) && !page.isDestroyed())
      for (const window of shown) load(window, kinds.get(window.page))
      return shown.length
    },
    broadcast(channel, payload, except) {
      for (const { page } of windows.list()) {
        const kind = kinds.get(page)
        if (kind === undefined || page === except || page.isDestroyed()) continue
        if (skipsAuxiliary(channel) && isAuxiliary(kind)) continue
        page.send(channel, payload)
      }
    },
  }
}
