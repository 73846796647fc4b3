// A PDF file is drawn by frames of the browser's own. While one of them has the focus, the page hears no key, and the
// application's hotkeys would be dead. These two run in pages and must not refer to anything outside themselves.

/** In a frame: shows the page above each key that may be a hotkey. `name` marks the message. */
export function passKeysUp(name: string, origin: string): void {
  // Blank frames are our own, such as the one that shows a web page and keeps its keys to itself.
  if (window === window.top || location.protocol === 'about:') return
  addEventListener(
    'keydown',
    ({ isTrusted, key, code, ctrlKey, shiftKey, altKey, metaKey, repeat }) => {
      if (!isTrusted || !(ctrlKey || altKey || metaKey || /^F\d+$/.test(code))) return
      window.top?.postMessage({ [name]: { key, code, ctrlKey, shiftKey, altKey, metaKey, repeat } }, origin)
    },
    true,
  )
}

/** In the page: the keys from its frames count as pressed on the frame that has the focus. */
export function takeFrameKeys(name: string): void {
  addEventListener('message', ({ data }) => {
    const press = data?.[name]
    const target = document.activeElement ?? document.body
    if (press) target.dispatchEvent(new KeyboardEvent('keydown', { ...press, bubbles: true, cancelable: true }))
  })
}
