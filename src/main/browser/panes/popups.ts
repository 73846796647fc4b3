// What a page may open: tabs of its pane and a few real windows, and only in answer to the human.

import type { DesktopWindow, Dialogs, ViewHandlers, WebHost, WebView, WindowOpenRequest } from '#desktop'
import type { CdpDriver } from '#main/browser/automation'
import { isBlankPage, isMadeByPage, isWebUrl } from '#shared/browser'
import type { Drivers } from './agents/drivers.ts'
import type { SignInWindows } from './agents/sign-in-windows.ts'
import { isAuthPopupUrl } from './auth-pages.ts'
import type { DownloadListener, OnDownload } from './downloads.ts'
import { externalAppFor } from './external.ts'
import { AUTOFILL_WORLD } from './logins/autofill.ts'
import { focusPage } from './placing.ts'
import { askToLeave, createPageDialogs } from './questions.ts'
import { agentActive, type BrowserPaneRecord, isSeen, type TabPlace } from './records.ts'
import type { Tabs } from './tabs.ts'

const POPUP_GESTURE_MS = 5000
const RATE = { most: 6, withinMs: 10_000 }
const MAX_POPUPS = 3
const POPUP_SIZE = { width: 800, height: 600 }
const LARGEST = { width: 1600, height: 1200 }
/** A site may load several files in the same window, one after the other. */
const NEXT_FILE_MS = 2000

function windowOpenKind({ url, disposition }: WindowOpenRequest): 'window' | 'tab' | 'deny' {
  if (url === '' || url === 'about:blank') return 'window'
  if (!isWebUrl(url) && !isMadeByPage(url)) return 'deny'
  return disposition === 'new-window' ? 'window' : 'tab'
}

/** Neither has it loaded a page, nor has its opener written anything into it. */
async function isEmpty(popup: WebView): Promise<boolean> {
  if (!isBlankPage(popup.url(), undefined) || popup.isLeaving()) return false
  const hasNothing = '!document.body?.hasChildNodes()'
  return (await popup.mainFrame(AUTOFILL_WORLD)?.evaluate(hasNothing)) === true
}

/** The window closes by itself when the site has opened it only for the files that it loads there. */
function closingAfterFiles(handlers: ViewHandlers, popup: () => WebView): ViewHandlers {
  let files = 0
  async function end() {
    if (--files === 0 && (await isEmpty(popup()))) popup().close()
  }
  return {
    ...handlers,
    async download(download) {
      files++
      try {
        // The human may be asked in this window where to save the file.
        return await handlers.download(download)
      } finally {
        setTimeout(() => end().catch(() => {}), NEXT_FILE_MS) // its document has gone
      }
    },
  }
}

export interface WindowHandlersDeps {
  dialogs: Dialogs
  onDownload: OnDownload
}

/** For a view in a window of its own: it opens nothing, and asks in that window. */
export function windowHandlers(
  deps: WindowHandlersDeps,
  window: () => DesktopWindow | undefined,
  /** For a window that an agent works in: it need not wait for a human. */
  driver: () => CdpDriver | undefined = () => undefined,
  /** The window itself has no place for a notice. */
  listener: DownloadListener = { notify() {}, note() {} },
): ViewHandlers {
  const dialogs = createPageDialogs(deps.dialogs)
  return {
    windowOpen() {},
    download: (download) => deps.onDownload(download, window(), listener),
    login: async () => undefined,
    async dialog(question, signal) {
      const own = window()
      const answer = driver()?.answerDialog(question, signal)
      if (answer) return answer
      return own ? dialogs.ask(question, own, signal) : { accept: false }
    },
  }
}

export interface WindowRuleDeps extends WindowHandlersDeps {
  web: Pick<WebHost, 'openWindow'>
  tabs: Pick<Tabs, 'openTab'>
  signInWindows: Pick<SignInWindows, 'adopt'>
  drivers: Pick<Drivers, 'driverOfWindow'>
  letPrint(pane: BrowserPaneRecord, view: WebView): void
}

/** The rule for one view of a tab. */
export function createWindowRule(
  deps: WindowRuleDeps,
  place: TabPlace,
  onExternal: (url: string, asked: boolean) => void,
  listener: DownloadListener,
) {
  const { web, tabs, signInWindows, drivers } = deps
  const { pane, tab } = place
  let gestureAt = Number.NEGATIVE_INFINITY
  /** The human writes into the page: that asks for nothing. */
  let isWriting = false
  let hasLeft = false
  let openStamps: number[] = []

  function openPopup(
    { accept, url, size = POPUP_SIZE }: WindowOpenRequest,
    opener: WebView,
    { inactive, byHuman }: { inactive: boolean; byHuman: boolean },
  ) {
    const handlers = windowHandlers(
      deps,
      () => window,
      () => adopted && drivers.driverOfWindow(pane, adopted),
      listener,
    )
    const popup: WebView = accept(closingAfterFiles(handlers, () => popup))
    const gone = new AbortController()
    const [width, height] = [Math.min(size.width, LARGEST.width), Math.min(size.height, LARGEST.height)]
    const window: DesktopWindow = web.openWindow(popup, {
      title: tab.title,
      width,
      height,
      over: pane.owner,
      inactive,
      mayLeave: () => askToLeave(deps.dialogs, window, { asked: true, signal: gone.signal }),
    })
    const forget = opener.on('closed', popup.close)
    const adopted = byHuman ? undefined : signInWindows.adopt(place, popup, window, url)
    if (!adopted) deps.letPrint(pane, popup)
    tab.popups.set(popup, false)
    popup.surface.on('gesture', () => {
      tab.popups.set(popup, true)
      tab.humanAt = Date.now()
    })
    popup.on('closed', () => {
      gone.abort()
      forget()
      tab.popups.delete(popup)
    })
  }

  return {
    noteGesture(writes: boolean) {
      gestureAt = Date.now()
      isWriting = writes
      hasLeft = false
    },

    /** The keyboard has gone elsewhere: what the page still opens does not fetch it back. */
    noteLeft() {
      hasLeft = true
    },

    windowOpen(request: WindowOpenRequest) {
      const kind = windowOpenKind(request)
      const now = Date.now()
      if (kind === 'deny') return externalAppFor(request.url) && onExternal(request.url, request.asked === true)
      const isAgents = tab.agent !== undefined || tab.driving
      if ((!isAgents && now - gestureAt > POPUP_GESTURE_MS) || !tab.view) return
      openStamps = [...openStamps.filter((at) => now - at <= RATE.withinMs), now].slice(-RATE.most - 1)
      if (openStamps.length > RATE.most) return
      // Also from a page in which an agent works, and when the first that his click has opened covers this one.
      const byHuman = now - gestureAt <= POPUP_GESTURE_MS && !agentActive(tab)
      const isWaitedFor = byHuman && isSeen(place) && !isWriting && !hasLeft
      const agent = byHuman ? undefined : tab.agent
      if (kind === 'window' && (!agent || isAuthPopupUrl(request.url)))
        return tab.popups.size < MAX_POPUPS && openPopup(request, tab.view, { inactive: !isWaitedFor, byHuman })
      const owner = agent && { paneId: agent.paneId, isolated: tab.profileId !== undefined }
      // Another tab in front would take the page away in which he writes.
      const activate = !owner && !(isWriting && !hasLeft) && request.disposition !== 'background-tab'
      const opened = tabs.openTab(pane, request.url, { activate, makeView: request.accept, owner, opener: tab })
      if (!byHuman) tab.spawned = opened ?? tab.spawned
      // A page that opens a tab by itself leaves the keyboard where it is.
      if (opened && activate && isWaitedFor) focusPage(pane)
    },
  }
}
