import { CURSOR_BLINK_MS } from './constants.ts'
import type { PaneCore } from './core.ts'

function isTypingElsewhere(): boolean {
  const focused = document.activeElement
  if (!(focused instanceof HTMLElement) || focused === document.body || focused.closest('.xterm')) return false
  return focused.isContentEditable || focused.matches('input, textarea, select')
}

/** Focus and blinking of the active pane. Returns what takes a change of it. */
export function followFocus(core: PaneCore): (active: boolean) => void {
  const { host, signal, widget } = core
  const { term } = widget
  let active = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const blink = (): void => {
    if (!active) return
    clearTimeout(timer)
    if (!term.options.cursorBlink) term.options.cursorBlink = true
    timer = setTimeout(() => {
      term.options.cursorBlink = false
    }, CURSOR_BLINK_MS)
  }
  host.addEventListener('keydown', blink, { capture: true, signal })
  core.onEnd(() => clearTimeout(timer))

  return (now) => {
    if (now === active) return
    active = now
    if (active) {
      blink()
      if (!isTypingElsewhere()) term.focus()
    } else {
      clearTimeout(timer)
      term.options.cursorBlink = false
      term.blur()
    }
  }
}
