// The live page of a tab: made on demand, and wired so that its events keep the tab's record true.

import type { ViewHandlers, WebView } from '#desktop'
import { searchUrl } from '#shared/browser'
import { noteForAgent } from './agents/notes.ts'
import { type MenuActions, showContextMenu } from './context-menu.ts'
import { createExternalRequests } from './external.ts'
import { createFavicons } from './favicons.ts'
import type { BrowserTabManager } from './manager.ts'
import { createWindowRule } from './popups.ts'
import { askForLogin, askInTab, createPageDialogs } from './questions.ts'
import { activeTab, agentActive, humanFacing, profileOf, type TabPlace } from './records.ts'

const TITLE_LENGTH = 200
/** Of one address. A title that goes on changing is a clock, and each save writes all workspaces to the disk. */
const SAVED_TITLES = 3
const ABORTED = -3
const NAME_NOT_RESOLVED = -105
const CRASHED = { code: -1, description: 'Страница аварийно завершилась' }
/** A browser that dies again and again is not started for ever. */
const REVIVALS = { most: 3, withinMs: 60_000 }

export type MakeView = (handlers: ViewHandlers) => WebView

export function createViews(manager: BrowserTabManager) {
  const { deps, reports } = manager
  const resolveFavicon = createFavicons()

  function followPage(place: TabPlace, view: WebView) {
    const { pane, tab } = place
    let icons = 0
    let titles = 0
    const change = (changes: Partial<typeof tab>) => {
      Object.assign(tab, changes)
      reports.broadcast(pane)
    }
    const synchronise = (changes?: Partial<typeof tab>) =>
      change({ url: view.url() || tab.url, canGoBack: view.canGoBack(), canGoForward: view.canGoForward(), ...changes })

    view.on('title', (title) => {
      // That of the blank page with which every view begins.
      if (title === 'about:blank' && tab.url !== title) return
      change({ title: title.slice(0, TITLE_LENGTH) })
      if (!tab.loading && ++titles <= SAVED_TITLES) reports.schedulePersist(pane)
    })
    view.on('icon', async (url) => {
      const asked = ++icons
      const favicon = await resolveFavicon(view, url)
      if (asked === icons && tab.view === view && favicon !== tab.favicon) change({ favicon })
    })
    view.on('loadStart', () => change({ loading: true, error: undefined }))
    view.on('loadStop', () => {
      synchronise({ loading: false })
      reports.schedulePersist(pane)
    })
    view.on('navigationStart', (url) => tab.log.newPage(url))
    view.on('console', ({ level, text, source, line }) => tab.log.console(level, text, source, line))
    view.on('navigated', ({ sameDocument }) => {
      titles = 0
      if (!sameDocument) tab.secret = undefined
      synchronise(sameDocument ? {} : { typed: undefined, find: undefined, error: undefined })
      // Some pages never finish loading.
      reports.schedulePersist(pane)
    })
    view.on('loadFailed', (error) => {
      if (error.code === ABORTED) return
      const { typed } = tab
      const isWord = typed && error.code === NAME_NOT_RESOLVED && error.url.includes(hostForm(typed))
      if (!isWord) return change({ typed: undefined, loading: false, error })
      change({ typed: undefined, url: searchUrl(typed, deps.searchTemplate()) })
      view.load(tab.url)
    })
    view.on('crashed', () => change({ loading: false, error: { ...CRASHED, url: tab.url } }))
    // Sound of a page that nobody sees would be a riddle.
    view.on('audible', (audible) => {
      if (audible && tab.agent && agentActive(tab) && view !== pane.attached) view.setMuted(true)
    })
    view.on('zoom', (factor) => change({ zoom: Math.round(factor * 100) }))
    view.on('fullscreen', (on) => {
      if (on && !humanFacing(place)) return view.exitFullscreen()
      tab.htmlFullscreen = on
      if (tab === activeTab(pane)) pane.owner?.page.send('browser:fullscreenToggle', { paneId: pane.paneId, on })
    })
    view.surface.on('found', (find) => tab.find && change({ find }))
  }

  function followHuman({ pane, tab }: TabPlace, view: WebView) {
    const { tabs, commands } = manager
    const actions: MenuActions = {
      point: ({ x, y }) => manager.agents.picks.pickAtPoint(pane, x / view.zoom(), y / view.zoom()),
      openTab: (url, activate) => tabs.openTab(pane, url, { activate }),
      search: (text) => tabs.openTab(pane, searchUrl(text, deps.searchTemplate())),
      copy: (text) =>
        deps.clipboard.writeText(text).catch((error) => console.error('[browser] не скопировано:', error)),
      openExternal: commands.openExternal,
      inspect: () => commands.inspect(tab),
    }
    view.surface.on('zoomRequest', (direction) => commands.zoom(pane, direction))
    view.surface.on('contextMenu', (hit) =>
      showContextMenu(hit, view, actions).catch((error) =>
        console.error('[browser] контекстное меню не показалось:', error),
      ),
    )
  }

  function revive(place: TabPlace) {
    const { pane, tab } = place
    const now = Date.now()
    destroyTab(place)
    tab.lostAt = [...tab.lostAt.filter((at) => now - at < REVIVALS.withinMs), now]
    if (tab.lostAt.length > REVIVALS.most) tab.error = { ...CRASHED, url: tab.url }
    else if (tab === activeTab(pane)) manager.mountActive(pane)
    reports.broadcast(pane)
  }

  /** `makeView`: for a page that another one has opened, and that loads by itself. */
  function ensureView(place: TabPlace, makeView?: MakeView): WebView {
    const { pane, tab } = place
    if (tab.view) return tab.view
    const onExternal = createExternalRequests(manager, place)
    const windows = createWindowRule(manager, place, onExternal)
    const dialogs = createPageDialogs(deps.dialogs)
    const view = (makeView ?? manager.sessionFor(profileOf(place)).createView)({
      windowOpen: windows.windowOpen,
      download: (download) =>
        manager.onDownload(download, humanFacing(place) ? pane.owner : undefined, {
          notify: (text) => reports.showNotice(pane, text),
          note: (text) => noteForAgent(tab, text),
        }),
      login: askForLogin(manager, place),
      dialog: async (question, signal) =>
        manager.agents.answerDialog(place, question, signal) ?? askInTab(place, dialogs, question, signal),
    })
    Object.assign(tab, { view, loading: true, error: undefined })

    followPage(place, view)
    followHuman(place, view)
    view.surface.on('gesture', windows.noteGesture)
    view.on('external', onExternal)
    view.on('navigated', ({ sameDocument }) => sameDocument || dialogs.reset())
    view.on('closed', (by) => {
      if (tab.view !== view) return
      if (by === 'page') manager.tabs.closeTab(pane, tab.id)
      else if (by === 'lost') revive(place)
      else destroyTab(place)
    })
    manager.events.emit('view', place, view)
    if (!makeView) view.load(tab.url)
    return view
  }

  /** The record stays, with its address and title. */
  function destroyTab({ pane, tab }: TabPlace) {
    const { view } = tab
    if (view && view === pane.attached) manager.detachViewFromWindow(pane)
    if (tab.htmlFullscreen) pane.owner?.page.send('browser:fullscreenToggle', { paneId: pane.paneId, on: false })
    tab.auth?.answer()
    tab.driver?.dispose()
    clearTimeout(tab.awakeTimer)
    Object.assign(tab, {
      view: undefined,
      driver: undefined,
      driving: false,
      awakeTimer: undefined,
      secret: undefined,
      find: undefined,
      loading: false,
      htmlFullscreen: false,
      canGoBack: false,
      canGoForward: false,
    })
    view?.close()
  }

  return { ensureView, destroyTab }
}

/** As the engine writes it in an address: in lower case, a Russian word in its encoded form. */
const hostForm = (word: string): string => (URL.canParse(`https://${word}`) ? new URL(`https://${word}`).host : word)
