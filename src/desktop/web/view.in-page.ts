export type ViewSignal = { fullscreen: boolean } | { external: string }

declare const yeltoPost: (text: string) => void

/** Runs in an isolated world of every frame: it must not refer to anything outside itself. */
export function watchFrame(webSchemes: string): void {
  const post = (signal: ViewSignal) => yeltoPost(JSON.stringify(signal))
  const web = new RegExp(webSchemes, 'i')

  if (window === window.top) {
    addEventListener('fullscreenchange', () => post({ fullscreen: document.fullscreenElement !== null }), true)
  }
  // The engine refuses such addresses too, but would put its error page in this one's place.
  const { navigation } = window as { navigation?: EventTarget }
  navigation?.addEventListener('navigate', (event) => {
    const { url } = (event as Event & { destination: { url: string } }).destination
    if (web.test(url) || !event.isTrusted) return
    event.preventDefault()
    post({ external: url })
  })
}
