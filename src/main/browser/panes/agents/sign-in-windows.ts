// A sign-in page that an agent's click has opened keeps its real window: its scripts need their opener. The agent works
// in it as in a tab, until the page closes itself.

import type { DesktopWindow, WebView } from '#desktop'
import { type CdpDriver, PageLog } from '#main/browser/automation'
import type { BrowserTabView } from '#shared/browser'
import type { BrowserPaneRecord, BrowserTabRecord, TabPlace } from '../records.ts'
import { profileOf } from '../records.ts'
import { noteForAgent } from './notes.ts'

export interface SignInWindow {
  readonly id: string
  readonly paneId: string
  readonly agentPaneId: string
  readonly opener: BrowserTabRecord
  /** Of the tab that opened it. */
  readonly profileId: string
  readonly view: WebView
  readonly window: DesktopWindow
  readonly agentNotes: string[]
  readonly log: PageLog
  title: string
  loading: boolean
  /** When the human last did anything there. */
  humanAt?: number
  driver?: CdpDriver
  /** A saved password that the application has put into the present document. */
  secret?: string
}

let lastWindow = 0

const siteOf = (url: string) => {
  const origin = URL.canParse(url) ? new URL(url).origin : 'null'
  return origin === 'null' ? '' : ` ${origin}`
}

export function createSignInWindows() {
  const open = new Map<string, SignInWindow>()
  const ofPane = (pane: BrowserPaneRecord) => [...open.values()].filter(({ paneId }) => paneId === pane.paneId)

  return {
    /** `url`: what the page asked for; the window may not have loaded it yet. */
    adopt(place: TabPlace, view: WebView, window: DesktopWindow, url: string): SignInWindow | undefined {
      const { pane, tab } = place
      if (!tab.agent) return undefined
      const adopted: SignInWindow = {
        id: `${tab.id}-w${++lastWindow}`,
        paneId: pane.paneId,
        agentPaneId: tab.agent.paneId,
        opener: tab,
        profileId: profileOf(place),
        view,
        window,
        agentNotes: [],
        log: new PageLog(),
        title: '',
        loading: true,
      }
      const { id, log } = adopted
      open.set(id, adopted)
      tab.spawned = id
      noteForAgent(
        tab,
        `клик открыл отдельное окно${siteOf(url)} (вход/подтверждение) — оно твоё: передавай tabId=${id} в browser_snapshot/click/type/screenshot. Когда вход закончится, окно закроется само — тогда вернись в свою вкладку и сделай browser_snapshot.`,
      )
      view.on('navigated', ({ sameDocument }) => {
        if (!sameDocument) adopted.secret = undefined
      })
      view.surface.on('gesture', () => Object.assign(adopted, { humanAt: Date.now() }))
      view.on('title', (title) => Object.assign(adopted, { title }))
      view.on('loadStart', () => Object.assign(adopted, { loading: true }))
      view.on('loadStop', () => Object.assign(adopted, { loading: false }))
      view.on('navigationStart', (url) => log.newPage(url))
      view.on('console', ({ level, text, source, line }) => log.console(level, text, source, line))
      view.on('closed', () => {
        open.delete(id)
        adopted.driver?.dispose()
        noteForAgent(tab, `окно ${id} закрылось — продолжай в своей вкладке (browser_snapshot)`)
      })
      return adopted
    },

    ofPane,
    find: (pane: BrowserPaneRecord, id: string) => ofPane(pane).find((window) => window.id === id),

    list: (pane: BrowserPaneRecord): BrowserTabView[] =>
      ofPane(pane).map(({ id, view, title, loading, agentPaneId }) => ({
        id,
        url: view.url(),
        title: `${title || 'Окно входа'} (окно)`,
        loading,
        canGoBack: false,
        canGoForward: false,
        agent: { paneId: agentPaneId },
      })),
  }
}

export type SignInWindows = ReturnType<typeof createSignInWindows>
