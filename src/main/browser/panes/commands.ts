// What toolbar, keys and menu ask of a pane's active tab.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { DesktopWindow } from '#desktop'
import { ownTempFolder } from '#main/base/platform'
import { isWebUrl, resolveNavigation, typedSearchFallback, type ZoomAction } from '#shared/browser'
import type { BrowserTabManager } from './manager.ts'
import { windowHandlers } from './popups.ts'
import { activeTab, type BrowserPaneRecord, type BrowserTabRecord } from './records.ts'

const ZOOM_STEPS = [25, 33, 50, 67, 75, 80, 90, 100, 110, 125, 150, 175, 200, 250, 300, 400, 500]
const DEV_TOOLS = { title: 'Инструменты разработчика', width: 1000, height: 700 }

export function nextZoom(current: number, action: ZoomAction): number {
  if (action === 'reset') return 100
  if (action === 'in') return ZOOM_STEPS.find((step) => step > current + 0.5) ?? 500
  return ZOOM_STEPS.findLast((step) => step < current - 0.5) ?? 25
}

export function createCommands(manager: BrowserTabManager) {
  const { deps, reports, views } = manager

  /** A tab without a page gets one, which loads the tab's address. */
  function wake(pane: BrowserPaneRecord) {
    views.ensureView({ pane, tab: activeTab(pane) })
    manager.mountActive(pane)
    reports.broadcast(pane)
  }

  function stopFind(pane: BrowserPaneRecord, keepSelection: boolean) {
    for (const tab of pane.tabs.filter(({ find }) => find)) {
      tab.find = undefined
      tab.view?.surface.stopFind({ keepSelection })
      reports.broadcast(pane)
    }
  }

  async function openDevTools(tab: BrowserTabRecord) {
    let window: DesktopWindow | undefined
    const tools = await tab.view
      ?.openDevTools(windowHandlers(manager, () => window))
      .catch((error) => console.error('[browser] devtools:', error))
    const forget = () => {
      tab.devTools = undefined
    }
    if (!tools) return void forget()
    tools.on('closed', forget)
    const over = [...manager.panes.values()].find(({ tabs }) => tabs.includes(tab))?.owner
    window = deps.web.openWindow(tools, { ...DEV_TOOLS, over })
    return tools
  }

  async function print({ view }: BrowserTabRecord) {
    if (!view) return
    const pdf = await view.printToPdf()
    // The viewer may read it at any time, so it is left to the temp cleaner.
    const path = join(await ownTempFolder('yelto-print'), `Страница-${Date.now()}.pdf`)
    await writeFile(path, pdf)
    await deps.system.openPath(path)
  }

  return {
    stopFind,

    navigate(pane: BrowserPaneRecord, input: string) {
      const url = resolveNavigation(input, deps.searchTemplate())
      if (!url) return
      const tab = activeTab(pane)
      // The address of another application leaves the page where it is.
      if (tab.view && /^mailto:/i.test(url)) return tab.view.load(url)
      Object.assign(tab, { url, error: undefined, typed: typedSearchFallback(input) || undefined })
      tab.view?.load(url)
      wake(pane)
    },

    reload(pane: BrowserPaneRecord, ignoreCache: boolean): void {
      const { view, url } = activeTab(pane)
      // A page that was stopped before it came has nothing to load again.
      if (view?.url()) view.reload({ ignoreCache })
      else view?.load(url)
      wake(pane)
    },

    zoom(pane: BrowserPaneRecord, action: ZoomAction): void {
      const { view } = activeTab(pane)
      view?.setZoom(nextZoom(Math.round(view.zoom() * 100), action) / 100)
    },

    find(pane: BrowserPaneRecord, text: string, { forward, findNext }: { forward: boolean; findNext: boolean }) {
      const tab = activeTab(pane)
      if (!text) return stopFind(pane, false)
      if (!tab.view) return
      tab.view.surface.find(text, { forward, next: findNext && tab.find !== undefined })
      tab.find ??= { active: 0, total: 0 }
      reports.broadcast(pane)
    },

    toggleDevTools(tab: BrowserTabRecord): void {
      if (tab.devTools) void tab.devTools.then((tools) => tools?.close())
      else tab.devTools = openDevTools(tab)
    },

    inspect(tab: BrowserTabRecord): void {
      tab.devTools ??= openDevTools(tab)
      void tab.devTools.then((tools) => tools && tab.view?.surface.inspect(tools))
    },

    /** The picture of a tab that must show this address, and go on showing it. */
    async screenshot(pane: BrowserPaneRecord | undefined, tabId: string, url: string): Promise<Uint8Array> {
      const tab = pane?.tabs.find(({ id }) => id === tabId)
      const { view } = tab ?? {}
      if (!view || view.url() !== url) throw new Error('Откройте ту же страницу в выбранной вкладке перед снимком')
      const picture = await view.surface.captureSharp()
      if (view.url() !== url) throw new Error('Страница изменилась во время снимка')
      return picture
    },

    /** The system's viewer has the print dialog. */
    print: (tab: BrowserTabRecord): void => void print(tab).catch((error) => console.error('[browser] печать:', error)),

    openExternal(url: string): void {
      if (isWebUrl(url)) deps.system.openAddress(url)
    },
  }
}
