import type { Protocol } from 'devtools-protocol'
import { type Events, messageOf, serialQueue, settledWithin } from '#shared/base'
import type { Session } from '../protocol/devtools.ts'
import type { WebViewEvents } from '../web-types.ts'
import { whenAttached } from './attached.ts'
import { netError } from './net-errors.ts'

/** Reading the history must not hold back a page's events when the engine is busy. */
const HISTORY_MS = 2000

/** What a page can show itself; every other address belongs to another application. */
export const WEB_SCHEMES = [
  'http',
  'https',
  'ws',
  'wss',
  'about',
  'data',
  'blob',
  'file',
  'filesystem',
  'javascript',
  'view-source',
  'chrome',
  'chrome-error',
  'chrome-extension',
  'chrome-untrusted',
  'devtools',
]
export const WEB_ADDRESS = new RegExp(`^(?:${WEB_SCHEMES.join('|')}):`, 'i')

const historyOf = (session: Session) =>
  whenAttached(() => session.send('Page.getNavigationHistory')).catch(() => undefined) // the page is gone

type Way = 'back' | 'forward'

function neighboursIn({ entries, currentIndex: at }: Protocol.Page.GetNavigationHistoryResponse) {
  // The blank page that a view begins with is nowhere to go back to.
  const back = at === 1 && entries[0]?.url === 'about:blank' ? undefined : entries[at - 1]
  return { back, forward: entries[at + 1] }
}

export interface NavigationDeps {
  emit: Events<WebViewEvents>['emit']
  /** What the filter proxy knows of a failed connection. */
  failureOf(url: string): string | undefined
  /** The main frame is about to leave its document. */
  onLeaving(): void
}

/** Follows where a page's main frame is and has been. */
export function followNavigation(
  session: Session,
  mainFrameId: string,
  { emit, failureOf, onLeaving }: NavigationDeps,
) {
  /** Events that need the history wait for it, and the later ones wait behind them. */
  const inOrder = serialQueue()
  const tell: typeof emit = (...event) => void inOrder.run(() => emit(...event))
  /** The addresses of the main frame's loads that are under way, by request. */
  const loads = new Map<string, string>()
  let url = ''
  let hasDocument = false
  let neighbours: Partial<Record<Way, Protocol.Page.NavigationEntry>> = {}
  let readPlanned = false
  let underWay = false
  /** Told when its error page has come, which would abort a load that began in answer to it. */
  let failure: WebViewEvents['loadFailed'][0] | undefined

  function arrive() {
    underWay = false
    readHistory()
    if (failure) tell('loadFailed', failure)
    failure = undefined
  }
  let newestLoader = ''
  /** The newest load that sends a form. */
  let posting: string | undefined
  let isPosted = false
  /** The last address given to `load`, until the engine has answered. */
  let wanted: { address: string } | undefined

  /** A page that changes its address in a loop causes one reading at a time. */
  function readHistory() {
    if (readPlanned) return
    readPlanned = true
    void inOrder.run(async () => {
      readPlanned = false
      const read = historyOf(session).then((history) => {
        if (history) neighbours = neighboursIn(history) // else the next event reads it again
      })
      await settledWithin(read, HISTORY_MS)
    })
  }

  async function load(address: string) {
    const wish = { address }
    wanted = wish
    try {
      await whenAttached(async () => {
        if (wanted === wish) await session.send('Page.navigate', { url: address, transitionType: 'typed' })
      })
    } catch (error) {
      // Refused at once: an address that is none.
      if (!/invalid URL/i.test(messageOf(error))) throw error
      tell('loadFailed', { ...netError('ERR_INVALID_URL', undefined), url: address })
    } finally {
      if (wanted === wish) wanted = undefined
    }
  }

  const ofMain =
    <Event extends { frameId?: string }>(listener: (event: Event) => void) =>
    (event: Event) =>
      event.frameId === mainFrameId && listener(event)

  session.on(
    'Page.frameStartedLoading',
    ofMain(() => tell('loadStart')),
  )
  session.on(
    'Page.frameStoppedLoading',
    ofMain(() => {
      arrive()
      tell('loadStop')
    }),
  )
  session.on(
    'Page.frameStartedNavigating',
    ofMain((started) => {
      if (/samedocument/i.test(started.navigationType)) return
      underWay = true
      failure = undefined
      newestLoader = started.loaderId
      onLeaving()
      tell('navigationStart', started.url)
    }),
  )
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== mainFrameId) return
    url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? '')
    hasDocument = !frame.unreachableUrl
    isPosted = frame.loaderId === posting
    // What fails from here on leaves a page that was cut short, not an error page.
    loads.delete(frame.loaderId)
    arrive()
    if (!frame.unreachableUrl) {
      tell('navigated', { sameDocument: false, overtaken: frame.loaderId !== newestLoader })
    }
    // An older load has replaced the page that was being asked whether it may be left. The engine would wait for that
    // page's answer for ever.
    if (wanted && frame.loaderId !== newestLoader) load(wanted.address).catch(() => {}) // the page is gone
  })
  session.on(
    'Page.navigatedWithinDocument',
    ofMain((moved) => {
      url = moved.url
      // The page has given itself an address that can be fetched.
      if (moved.navigationType === 'historyApi') isPosted = false
      readHistory()
      tell('navigated', { sameDocument: true })
    }),
  )

  session.on(
    'Network.requestWillBeSent',
    ofMain(({ type, requestId, request }) => {
      if (type !== 'Document') return
      loads.set(requestId, request.url + (request.urlFragment ?? ''))
      // A redirect mostly leads the same load to a page that is only fetched.
      if (request.method === 'POST') posting = requestId
      else if (posting === requestId) posting = undefined
    }),
  )
  session.on('Network.loadingFinished', ({ requestId }) => loads.delete(requestId))
  session.on('Network.loadingFailed', ({ requestId, errorText }) => {
    const failed = loads.get(requestId)
    if (failed === undefined) return
    loads.delete(requestId)
    const details = { ...netError(errorText, failureOf(failed)), url: failed }
    if (underWay && details.description !== 'ERR_ABORTED') failure = details
    else tell('loadFailed', details)
  })

  return {
    url: () => url,
    /** Another document is being fetched; the page answers nothing until it has come. */
    isUnderWay: () => underWay,
    isPosted: () => isPosted,
    /** So far there is only the blank page of the beginning, or the engine's own page about a failure. */
    isFirstUnderWay: () => underWay && !hasDocument,
    can: (way: Way) => neighbours[way] !== undefined,
    async go(way: Way) {
      // What was read last may be one page old, and would lead past the one before.
      const history = await historyOf(session)
      const entry = history && neighboursIn(history)[way]
      if (entry) await whenAttached(() => session.send('Page.navigateToHistoryEntry', { entryId: entry.id }))
    },
    load,
  }
}
