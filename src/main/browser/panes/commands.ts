// What toolbar, keys and menu ask of a pane's active tab.

import { homedir } from 'node:os'
import type { DesktopWindow, SystemOpener, WebHost, WebView } from '#desktop'
import { writeTempFile } from '#main/base/platform'
import type { Opener } from '#main/window/shell'
import { messageOf } from '#shared/base'
import { isWebUrl, resolveNavigation, typedSearchFallback, type ZoomAction } from '#shared/browser'
import { type WindowHandlersDeps, windowHandlers } from './popups.ts'
import { askToSendAgain } from './questions.ts'
import { activeTab, type BrowserPaneRecord, humanFacing, type TabPlace } from './records.ts'
import type { Reports } from './reports.ts'
import type { Views } from './views.ts'

const ZOOM_STEPS = [25, 33, 50, 67, 75, 80, 90, 100, 110, 125, 150, 175, 200, 250, 300, 400, 500]
const NOT_PRINTED = 'Эту часть сайта здесь не напечатать — откройте сайт в системном браузере.'
const DEV_TOOLS = { title: 'Инструменты разработчика', width: 1000, height: 700 }

export function nextZoom(current: number, action: ZoomAction): number {
  if (action === 'reset') return 100
  if (action === 'in') return ZOOM_STEPS.find((step) => step > current + 0.5) ?? 500
  return ZOOM_STEPS.findLast((step) => step < current - 0.5) ?? 25
}

export interface CommandsDeps extends WindowHandlersDeps {
  reports: Pick<Reports, 'broadcast' | 'showNotice'>
  views: Pick<Views, 'on' | 'ensureView' | 'mountActive'>
  web: Pick<WebHost, 'openWindow'>
  system: Pick<SystemOpener, 'openPath'> & Pick<Opener, 'openAddress'>
  searchTemplate(): string
}

export function createCommands({ reports, views, web, system, searchTemplate, dialogs, onDownload }: CommandsDeps) {
  /** A tab without a page gets one, which loads the tab's address. */
  function wake(pane: BrowserPaneRecord) {
    views.ensureView({ pane, tab: activeTab(pane) })
    views.mountActive(pane)
    reports.broadcast(pane)
  }

  function stopFind(pane: BrowserPaneRecord, keepSelection: boolean) {
    for (const tab of pane.tabs.filter(({ find }) => find)) {
      tab.find = undefined
      tab.view?.surface.stopFind({ keepSelection })
      reports.broadcast(pane)
    }
  }

  async function openDevTools({ pane, tab }: TabPlace) {
    let window: DesktopWindow | undefined
    const tools = await tab.view
      ?.openDevTools(windowHandlers({ dialogs, onDownload }, () => window))
      .catch((error) => console.error('[browser] devtools:', error))
    const forget = () => {
      tab.devTools = undefined
    }
    if (!tools) return void forget()
    tools.on('closed', forget)
    window = web.openWindow(tools, { ...DEV_TOOLS, over: pane.owner })
    return tools
  }

  function zoom(pane: BrowserPaneRecord, action: ZoomAction) {
    const { view } = activeTab(pane)
    view?.setZoom(nextZoom(Math.round(view.zoom() * 100), action) / 100)
  }

  /** Pages about whose form the human is being asked. */
  const asking = new WeakSet<WebView>()
  async function sendAgain(pane: BrowserPaneRecord, view: WebView, ignoreCache: boolean) {
    if (asking.has(view)) return
    asking.add(view)
    const agreed = await askToSendAgain(dialogs, pane.owner).finally(() => asking.delete(view))
    // The page may have gone on during the question.
    if (agreed && view.isPosted()) view.reload({ ignoreCache })
  }

  async function print(view: WebView) {
    const pdf = await view.printToPdf()
    // The viewer may read it at any time, so it is left to the temp cleaner.
    const path = await writeTempFile('yelto-print', `Страница-${Date.now()}.pdf`, pdf)
    const problem = await system.openPath(path)
    if (problem) throw new Error(problem)
  }

  /** The system's viewer has the print dialog. */
  const printPage = (pane: BrowserPaneRecord, view: WebView): void =>
    void print(view).catch((error) => {
      console.error('[browser] печать:', error)
      // A window that a site opens for its receipt often closes itself at once.
      reports.showNotice(pane, view.isClosed() ? NOT_PRINTED : `Страница не напечатана: ${messageOf(error)}`)
    })

  /** The page may print itself once, and again when the human has done something there: each time a viewer opens. */
  function letPrint(pane: BrowserPaneRecord, view: WebView, isBeforeHuman = () => true) {
    let hasPrinted = false
    view.surface.on('gesture', () => {
      hasPrinted = false
    })
    view.on('print', (isMain) => {
      if (hasPrinted || !isBeforeHuman()) return
      hasPrinted = true
      if (isMain) printPage(pane, view)
      else reports.showNotice(pane, NOT_PRINTED)
    })
  }

  views.on('created', (place, view) => {
    view.surface.on('zoomRequest', (direction) => zoom(place.pane, direction))
    letPrint(place.pane, view, () => humanFacing(place))
  })

  return {
    stopFind,

    navigate(pane: BrowserPaneRecord, input: string) {
      const url = resolveNavigation(input.trim().replace(/^~(?=[\\/])/, homedir), searchTemplate())
      if (!url) return
      const tab = activeTab(pane)
      // The address of another application leaves the page where it is.
      if (tab.view && /^mailto:/i.test(url)) return tab.view.load(url)
      const typed = typedSearchFallback(input) || undefined
      Object.assign(tab, { url, error: undefined, typed, usedByHuman: true, humanAt: Date.now() })
      if (tab.agent) tab.agent.lent = true
      tab.view?.load(url)
      wake(pane)
    },

    reload(pane: BrowserPaneRecord, ignoreCache: boolean): void {
      const tab = activeTab(pane)
      const { view, url } = tab
      tab.humanAt = Date.now()
      if (view?.isPosted())
        return void sendAgain(pane, view, ignoreCache).catch((error) => console.error('[browser]', error))
      // A page that was stopped before it came has nothing to load again.
      if (view?.url()) view.reload({ ignoreCache })
      else view?.load(url)
      wake(pane)
    },

    go(pane: BrowserPaneRecord, way: 'goBack' | 'goForward'): void {
      const tab = activeTab(pane)
      tab.humanAt = Date.now()
      tab.view?.[way]()
    },

    zoom,

    find(pane: BrowserPaneRecord, text: string, { forward, findNext }: { forward: boolean; findNext: boolean }) {
      const tab = activeTab(pane)
      if (!text) return stopFind(pane, false)
      if (!tab.view) return
      tab.view.surface.find(text, { forward, next: findNext && tab.find !== undefined })
      tab.find ??= { active: 0, total: 0 }
      reports.broadcast(pane)
    },

    toggleDevTools(pane: BrowserPaneRecord): void {
      const tab = activeTab(pane)
      if (tab.devTools) void tab.devTools.then((tools) => tools?.close())
      else tab.devTools = openDevTools({ pane, tab })
    },

    inspect(place: TabPlace): void {
      const { tab } = place
      tab.devTools ??= openDevTools(place)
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

    letPrint,
    print: ({ pane, tab }: TabPlace): void => void (tab.view && printPage(pane, tab.view)),

    openExternal(url: string): void {
      if (isWebUrl(url)) system.openAddress(url)
    },
  }
}

export type Commands = ReturnType<typeof createCommands>
