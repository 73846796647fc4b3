export type ViewSignal = { fullscreen: boolean } | { external: string } | { print: true }

declare const yeltoPost: (text: string) => void

// The functions of this file run in an isolated world of every frame: none refers to anything outside itself.

/** The engine itself would tell only by asking the user, and would end a page that has nothing to ask. */
export function asksToStay(): boolean {
  const event = document.createEvent('BeforeUnloadEvent')
  event.initEvent('beforeunload', false, true)
  dispatchEvent(event)
  return event.defaultPrevented || event.returnValue !== ''
}

export function watchFrame(webSchemes: string, printEvent: string): void {
  const post = (signal: ViewSignal) => yeltoPost(JSON.stringify(signal))
  const web = new RegExp(webSchemes, 'i')

  if (window === window.top) {
    addEventListener('fullscreenchange', () => post({ fullscreen: document.fullscreenElement !== null }), true)
  }
  // A document that is written anew keeps no listeners of its window, but these.
  const { navigation } = window as { navigation?: EventTarget }
  navigation?.addEventListener(printEvent, () => post({ print: true }))
  // The engine refuses such addresses too, but would put its error page in this one's place.
  navigation?.addEventListener('navigate', (event) => {
    const { url } = (event as Event & { destination: { url: string } }).destination
    if (web.test(url) || !event.isTrusted) return
    event.preventDefault()
    post({ external: url })
  })
}
