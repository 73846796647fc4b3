import type { KeyPress } from '../types.ts'

export interface GuardDeps {
  mac: boolean
  /** Shows the main process a key that it may want for itself; true keeps the key from the page. */
  withholds(key: KeyPress): boolean
  /** The page wanted to leave for this address. */
  leave(url: string): void
}

/**
 * Keeps the browser's own keys, menu, zoom and navigation out of a page.
 * Runs in the page, before the page's own scripts: it must not refer to anything outside itself.
 */
export function guardPage({ mac, withholds, leave }: GuardDeps): void {
  // A drop that nobody takes would replace the page with the file.
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => {
      if (!event.defaultPrevented && event.dataTransfer?.types.includes('Files')) {
        event.preventDefault()
        event.dataTransfer.dropEffect = 'none'
      }
    })
  }

  /** Keeps the browser from acting on the event. The page must not take that for somebody's answer to it. */
  const keepFromBrowser = (event: Event) => {
    event.preventDefault()
    let prevented = false
    Object.defineProperties(event, {
      defaultPrevented: { get: () => prevented },
      preventDefault: {
        value: () => {
          prevented = true
        },
      },
    })
  }
  // Captured: a view that stops the event would otherwise bring the browser's menu back.
  addEventListener('contextmenu', keepFromBrowser, true)
  // Beside a passive listener the browser decides by place whether it asks the page, and over some places just zooms.
  const listen = EventTarget.prototype.addEventListener
  EventTarget.prototype.addEventListener = function (type, listener, options) {
    const own = typeof options === 'object' ? options : { capture: options }
    listen.call(this, type, listener, type === 'wheel' ? { ...own, passive: false } : options)
  }
  // Always there: Ctrl may have gone down while another window had the focus, and a pinch has no key at all.
  addEventListener('wheel', (event) => event.ctrlKey && keepFromBrowser(event), { capture: true, passive: false })

  // The browser has one list of changes for all fields of a page, and would take back what was typed in another one.
  // Where nobody sees it, as in the field behind a terminal, nothing is lost, and what lies below can be taken back next.
  const keepOthersText = (event: InputEvent) => {
    const field = event.target as Element
    if (!event.inputType.startsWith('history') || field === document.activeElement) return
    if (field.checkVisibility({ opacityProperty: true })) event.preventDefault()
  }
  addEventListener('beforeinput', keepOthersText, true)

  /** A key by its place on most keyboards. On Dvorak or a French one its letter is typed elsewhere, and means the same. */
  const nameOf = ({ code, key }: KeyboardEvent) => (/^[!-~]$/.test(key) ? `Key${key.toUpperCase()}` : code)
  /** What the command key does in a text field, without Shift and with it. */
  const editing = /^(Key[ACVXYZ]|Arrow.*|Home|End|Backspace|Delete|Insert|Enter|NumpadEnter|Space)$/
  const shiftedEditing = /^(Key[VZ]|Arrow.*|Home|End|Insert|Enter|NumpadEnter|Space)$/
  /** The system closes, hides or minimises the window with it, unless a page takes it. On Linux no page is asked. */
  const isForWindow = ({ code, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent) => {
    if (ctrlKey || shiftKey) return false
    if (mac) return metaKey && !altKey && /^Key[QHM]$/.test(code)
    return altKey && !metaKey && code === 'F4' && /^Win/.test(navigator.platform)
  }
  /** Keys on which the browser would act itself: open a tab, print, reload, go back, zoom. */
  const isBrowserKey = (event: KeyboardEvent) => {
    if (isForWindow(event)) return false
    if (/^(F\d+|Browser.*)$/.test(event.code)) return true
    if (event.getModifierState('AltGraph')) return false
    const command = mac ? event.metaKey : event.ctrlKey
    if (command) return !(event.shiftKey ? shiftedEditing : editing).test(nameOf(event))
    return !mac && event.altKey && /^(ArrowLeft|ArrowRight|Home|Key[DEF])$/.test(event.code)
  }
  /** Keys that the main process may want for itself, and so sees first. */
  const isWindowKey = (event: KeyboardEvent) =>
    /^F\d+$/.test(event.code) || ((event.ctrlKey || event.metaKey) && /^Key[RI]$/.test(event.code))

  addEventListener(
    'keydown',
    (event) => {
      if (!isBrowserKey(event)) return
      keepFromBrowser(event)
      // A page that records a combination takes those too: none of them may reload it meanwhile.
      if (!isWindowKey(event) || document.querySelector('[data-recording]')) return
      const key: KeyPress = {
        code: event.code,
        key: event.key,
        ctrl: event.ctrlKey,
        shift: event.shiftKey,
        alt: event.altKey,
        meta: event.metaKey,
        repeat: event.repeat,
      }
      if (withholds(key)) event.stopImmediatePropagation()
    },
    true,
  )

  window.open = (url) => {
    if (url) leave(new URL(url, document.baseURI).href)
    return null
  }
  for (const type of ['click', 'auxclick'] as const) {
    addEventListener(type, (event) => {
      const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href)
      if (event.defaultPrevented || event.button === 2 || !(link instanceof HTMLAnchorElement)) return
      const staysHere = link.href.split('#')[0] === location.href.split('#')[0]
      if (link.hasAttribute('download') || (staysHere && link.href.includes('#'))) return
      event.preventDefault()
      leave(link.href)
    })
  }
}
