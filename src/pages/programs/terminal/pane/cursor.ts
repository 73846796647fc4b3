import type { Terminal } from '@xterm/xterm'
import { CURSOR_BLINK_MS } from './constants.ts'
import type { PaneCore } from './core.ts'

/**
 * While anything on the page is animated, the echo of a key is not drawn before the screen's next tick. So the cursor
 * stands still as long as keys follow each other: for the half of its beat in which it shows anyway.
 */
const STEADY_CURSOR = 'data-steady-cursor'
const STEADY_MS = 500

/** The terminal of the pane that the user works in, while it is in view. */
let activeTerm: Terminal | undefined

/** Gives the keyboard back to the terminal that had it before something covered the page. */
export const focusActiveTerminal = (): void => activeTerm?.focus()

/** The keyboard is in a field outside the terminals, or in the settings beside them: it stays there. */
export function isTypingElsewhere(): boolean {
  const focused = document.activeElement
  if (!(focused instanceof HTMLElement) || focused === document.body || focused.closest('.xterm')) return false
  return (
    focused.isContentEditable ||
    focused.matches('input, textarea, select') ||
    !!focused.closest('[data-keeps-keyboard]')
  )
}

/** Focus and blinking of the active pane. Returns what takes a change of it. */
export function followFocus(core: PaneCore): (active: boolean) => void {
  const { host, signal, widget } = core
  const { term } = widget
  let active = false
  let timer: ReturnType<typeof setTimeout> | undefined
  let steadyTimer: ReturnType<typeof setTimeout> | undefined

  const blink = (): void => {
    if (!active) return
    clearTimeout(timer)
    if (!term.options.cursorBlink) term.options.cursorBlink = true
    timer = setTimeout(() => {
      term.options.cursorBlink = false
    }, CURSOR_BLINK_MS)
  }
  const holdSteady = (): void => {
    clearTimeout(steadyTimer)
    host.toggleAttribute(STEADY_CURSOR, true)
    steadyTimer = setTimeout(() => host.removeAttribute(STEADY_CURSOR), STEADY_MS)
  }
  host.addEventListener(
    'keydown',
    () => {
      blink()
      holdSteady()
    },
    { capture: true, signal },
  )

  const takeBack = ({ type, detail, target }: MouseEvent): void => {
    // A click without a pointer comes from a key: that user goes on from the button.
    if (!active || (type === 'click' && detail === 0)) return
    const focused = document.activeElement
    const left = focused === document.body ? target : focused?.matches('button:not(:focus-visible)') && focused
    if (left instanceof Element && left.closest('[data-yields-keyboard]')) term.focus()
  }
  for (const type of ['click', 'dragend'] as const) {
    // Last of all listeners, so that what the press opens has taken the keyboard, and at once: keys may follow.
    addEventListener(type, takeBack, { signal })
    // Some views keep their clicks to themselves.
    addEventListener(type, (event) => setTimeout(takeBack, 0, event), { capture: true, signal })
  }
  core.onEnd(() => {
    clearTimeout(timer)
    clearTimeout(steadyTimer)
    if (activeTerm === term) activeTerm = undefined
  })

  return (now) => {
    if (now === active) return
    active = now
    if (active) {
      activeTerm = term
      blink()
      if (!isTypingElsewhere()) term.focus()
    } else {
      if (activeTerm === term) activeTerm = undefined
      clearTimeout(timer)
      term.options.cursorBlink = false
      term.blur()
    }
  }
}
