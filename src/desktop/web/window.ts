import type { DesktopWindow, WindowOptions } from '../types.ts'
import type { WebView, WebWindowOptions } from '../web-types.ts'
import type { EnginePage } from '../windows/page.ts'

const LEAST = { width: 320, height: 240 }
/** The window's page always objects to being closed, so that the web page can be asked first. */
const HOLD = `addEventListener('beforeunload', (event) => event.preventDefault())`

/** The host comes first: without an address bar nothing else tells whose sign-in form this is. */
function titleOf(view: WebView, title: string): string {
  const { host, protocol } = URL.canParse(view.url()) ? new URL(view.url()) : { host: '', protocol: '' }
  return [/^https?:$/.test(protocol) && host, title].filter(Boolean).join(' — ')
}

/** `create` makes a window that is none of the application's: its page has no bridge, and no list names it. */
export function openWebWindow(
  create: (options: WindowOptions) => DesktopWindow,
  view: WebView,
  options: WebWindowOptions,
): DesktopWindow {
  const { title, keepsTitle, width, height, least = LEAST, backgroundColor = '#ffffff', inactive, mayLeave } = options
  const window = create({ title, width, height, minWidth: least.width, minHeight: least.height, backgroundColor })
  const { surface } = view
  const fill = () => surface.setBounds({ x: 0, y: 0, ...window.contentSize() })
  let pageTitle = title

  window.on('resize', fill)
  window.on('minimize', () => surface.setVisible(false))
  window.on('restore', () => surface.setVisible(true))
  window.on('closed', view.close)
  view.on('closed', window.destroy)
  const showTitle = () => keepsTitle || window.setTitle(titleOf(view, pageTitle))
  view.on('navigated', showTitle)
  view.on('title', (next) => {
    pageTitle = next
    showTitle()
  })
  // The window's page loads again after the browser that draws the windows has died and come back.
  window.page.on('loaded', () => {
    surface.mount(window)
    fill()
    surface.focus()
    // Every window of this desktop is the engine's.
    const session = mayLeave && (window.page as EnginePage).connection()?.session
    session?.send('Runtime.evaluate', { expression: HOLD }).catch(() => {}) // the window has gone
  })
  let isAsking = false
  window.page.on('closeRefused', async () => {
    if (isAsking) return
    isAsking = true
    try {
      if (!(await view.asksToStay()) || (await mayLeave?.())) window.destroy()
    } catch (error) {
      console.error('[desktop] окно:', error)
    } finally {
      isAsking = false
    }
  })
  window.page
    .load({ file: 'web.html' })
    .catch((error) => window.isDestroyed() || console.error('[desktop] окно:', error.message))
  if (inactive) window.showInactive()
  else window.show()
  return window
}
