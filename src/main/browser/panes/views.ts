// The live page of a tab: made on demand, and wired so that its events keep the tab's record true.

import type { ViewHandlers, WebView } from '#desktop'
import { createEvents } from '#shared/base'
import { searchUrl } from '#shared/browser'
import { createFavicons } from './favicons.ts'
import { attachViewToWindow, detachViewFromWindow } from './placing.ts'
import { activeTab, agentActive, type BrowserPaneRecord, humanFacing, profileOf, type TabPlace } from './records.ts'
import type { Reports } from './reports.ts'
import type { SessionFor } from './sessions.ts'

const TITLE_LENGTH = 200
/** For one address: a title that goes on changing is a clock, and each save writes all workspaces to the disk. */
const SAVED_TITLES = 3
const ABORTED = -3
const NAME_NOT_RESOLVED = -105
const CRASHED = { code: -1, description: 'Страница аварийно завершилась' }
/** A browser that dies again and again is not started for ever. */
const REVIVALS = { most: 3, withinMs: 60_000 }

export type MakeView = (handlers: ViewHandlers) => WebView

/** What one page asks for is answered above the views; the answers may depend on what happens in the page. */
export interface PageAnswers {
  handlers: ViewHandlers
  follow(view: WebView): void
}

interface ViewEvents {
  /** A tab has got a page, which has loaded nothing yet. */
  created: [place: TabPlace, view: WebView]
  /** The page has closed itself, and its tab is to go with it. */
  closedItself: [place: TabPlace]
}

export interface ViewsDeps {
  reports: Pick<Reports, 'broadcast' | 'schedulePersist'>
  sessionFor: SessionFor
  answersFor(place: TabPlace): PageAnswers
  searchTemplate(): string
}

export function createViews({ reports, sessionFor, answersFor, searchTemplate }: ViewsDeps) {
  const events = createEvents<ViewEvents>('browser')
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
      // The title of the blank page with which every view begins.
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
      if (!sameDocument) Object.assign(tab, { secret: undefined, isTouched: undefined, hasWriting: undefined })
      synchronise(sameDocument ? {} : { typed: undefined, find: undefined, error: undefined })
      // Some pages never finish loading.
      reports.schedulePersist(pane)
    })
    view.on('loadFailed', (error) => {
      if (error.code === ABORTED) return
      const { typed } = tab
      const isWord = typed && error.code === NAME_NOT_RESOLVED && error.url.includes(hostForm(typed))
      if (!isWord) return change({ typed: undefined, loading: false, error })
      change({ typed: undefined, url: searchUrl(typed, searchTemplate()) })
      view.load(tab.url)
    })
    view.on('crashed', () => change({ loading: false, error: { ...CRASHED, url: tab.url } }))
    // Sound of a page that nobody sees would be a riddle.
    view.on('audible', (audible) => {
      if (audible && tab.agent && agentActive(tab) && view !== pane.attached) view.setMuted(true)
    })
    view.on('zoom', (factor) => change({ zoom: Math.round(factor * 100) }))
    let hasKeyboard = false
    view.surface.on('focus', () => {
      hasKeyboard = true
    })
    view.surface.on('blur', () => {
      hasKeyboard = false
    })
    view.on('fullscreen', (on) => {
      // It would cover what the human is at, and take his keys.
      if (on && !(humanFacing(place) && hasKeyboard)) return view.exitFullscreen()
      tab.htmlFullscreen = on
      if (tab === activeTab(pane)) pane.owner?.page.send('browser:fullscreenToggle', { paneId: pane.paneId, on })
    })
    view.surface.on('found', (find) => tab.find && change({ find }))
  }

  function revive(place: TabPlace) {
    const { pane, tab } = place
    const now = Date.now()
    destroyTab(place)
    tab.lostAt = [...tab.lostAt.filter((at) => now - at < REVIVALS.withinMs), now]
    if (tab.lostAt.length > REVIVALS.most) tab.error = { ...CRASHED, url: tab.url }
    else if (tab === activeTab(pane)) mountActive(pane)
    reports.broadcast(pane)
  }

  /** `makeView`: for a page that another one has opened, and that loads by itself. */
  function ensureView(place: TabPlace, makeView?: MakeView): WebView {
    const { tab } = place
    if (tab.view) return tab.view
    const { handlers, follow } = answersFor(place)
    const view = (makeView ?? sessionFor(profileOf(place)).createView)(handlers)
    Object.assign(tab, { view, loading: true, error: undefined })

    followPage(place, view)
    follow(view)
    view.on('closed', (by) => {
      if (tab.view !== view) return
      if (by === 'page') events.emit('closedItself', place)
      else if (by === 'lost') revive(place)
      else destroyTab(place)
    })
    events.emit('created', place, view)
    if (makeView) return view
    if (tab.siteMemory) view.runFirst(tab.siteMemory)
    tab.siteMemory = undefined
    view.load(tab.url)
    return view
  }

  function mountActive(pane: BrowserPaneRecord) {
    if (pane.owner) attachViewToWindow(pane, ensureView({ pane, tab: activeTab(pane) }), pane.owner)
  }

  /** The record stays, with its address and title. */
  function destroyTab({ pane, tab }: TabPlace) {
    const { view } = tab
    if (view && view === pane.attached) detachViewFromWindow(pane)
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
      isTouched: undefined,
      hasWriting: undefined,
      find: undefined,
      loading: false,
      htmlFullscreen: false,
      canGoBack: false,
      canGoForward: false,
    })
    view?.close()
  }

  return {
    on: events.on,
    ensureView,
    destroyTab,
    mountActive,

    suspendTab(place: TabPlace): void {
      destroyTab(place)
      reports.broadcast(place.pane)
    },
  }
}

export type Views = ReturnType<typeof createViews>

/** As the engine writes it in an address: in lower case, a Russian word in its encoded form. */
const hostForm = (word: string): string => (URL.canParse(`https://${word}`) ? new URL(`https://${word}`).host : word)
