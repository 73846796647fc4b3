// Waits for the documents to which a command leads.

import type { WebView, WebViewEvents } from '#desktop'
import { withDeadline } from '#shared/base'
import { BrowserCommandError } from './types.ts'

const COMMIT_MS = 30_000
/** Pictures and counters may load for ever; the page can be used long before. */
const LOAD_MS = 8000
const ABORTED = -3

type Failure = WebViewEvents['loadFailed'][0]

const loadError = ({ code, description, url }: Failure) =>
  new BrowserCommandError(
    'navigate_failed',
    code === ABORTED
      ? `по этому адресу не страница, а файл или пустой ответ; открыта прежняя страница — ${url}`
      : `страница не открылась: ${description} (${code}) — ${url}`,
  )

/** Loads an address and waits for its page. What the page before it still does meanwhile counts for nothing. */
export async function arriveAt(view: WebView, url: string): Promise<void> {
  const staysInPage = url.includes('#') && sameAddress(withoutHash(url), withoutHash(view.url()))
  const stops: (() => void)[] = []
  let hasBegun = false
  let isNewPage = false
  try {
    const loaded = new Promise<void>((resolve) => {
      stops.push(view.on('loadStop', () => isNewPage && resolve()))
    })
    const arrived = new Promise<void>((resolve, reject) => {
      const fail = (failure: Failure) => {
        // An earlier load gives way to this one.
        if (failure.code !== ABORTED || sameAddress(failure.url, url)) reject(loadError(failure))
      }
      stops.push(
        view.on('navigationStart', () => {
          hasBegun = true
        }),
        // An earlier load may arrive yet, such as that of a window which a page has just opened.
        view.on('navigated', ({ sameDocument, overtaken }) => {
          isNewPage ||= !sameDocument && hasBegun && !overtaken
          if (isNewPage || staysInPage) resolve()
        }),
        view.on('loadFailed', fail),
        view.on('closed', () => reject(new BrowserCommandError('closed', 'вкладка закрылась'))),
      )
    })
    view.load(url)
    await withDeadline(arrived, COMMIT_MS, () => {
      throw new BrowserCommandError('timeout', `сайт не ответил за ${COMMIT_MS / 1000} с — ${url}`)
    })
    if (isNewPage) await withDeadline(loaded, LOAD_MS, () => {})
  } finally {
    for (const stop of stops) stop()
  }
}

const withoutHash = (url: string) => url.replace(/#.*/s, '')
const sameAddress = (a: string, b: string) => URL.canParse(a) && URL.canParse(b) && new URL(a).href === new URL(b).href

/** Follows where the view goes from now on. */
export function watchArrival(view: WebView) {
  let navigated = false
  let loads = false
  /** A load has ended, whether it led anywhere or not. */
  let ended = false
  let failure: Failure | undefined
  let wake = () => {}
  const on = <Event extends keyof WebViewEvents>(event: Event, note: (...args: WebViewEvents[Event]) => void) =>
    view.on(event, (...args) => {
      note(...args)
      wake()
    })
  const stops = [
    on('loadStart', () => {
      loads = true
    }),
    on('navigated', ({ sameDocument }) => {
      navigated ||= !sameDocument
    }),
    on('loadFailed', (details) => {
      // An aborted one was a download, or has given way to another.
      if (details.code !== ABORTED) failure = details
      ended = true
      loads = false
    }),
    on('loadStop', () => {
      ended = true
      loads = false
    }),
  ]
  return {
    navigated: () => navigated,
    /** `leaving`: the document itself has said that it is being left. Rejects when the next page failed. */
    async settled(leaving: boolean): Promise<void> {
      const isSettled = () => !loads && (navigated || ended || !leaving)
      const waiting = async () => {
        while (!isSettled())
          await new Promise<void>((resolve) => {
            wake = resolve
          })
      }
      await withDeadline(waiting(), LOAD_MS, () => {})
      if (failure) throw loadError(failure)
    },
    stop() {
      for (const stop of stops) stop()
    },
  }
}
