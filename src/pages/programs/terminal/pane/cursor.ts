import { enterHome, takeEarlyText } from '#pages/kit/keyboard'
import { CURSOR_BLINK_MS } from './constants.ts'
import type { PaneCore } from './core.ts'

/**
 * While anything on the page is animated, the echo of a key is not drawn before the screen's next tick. So the cursor
 * stands still as long as keys follow each other: for the half of its beat in which it shows anyway.
 */
const STEADY_CURSOR = 'data-steady-cursor'
const STEADY_MS = 500

/** Focus and blinking of the active pane. Returns what takes a change of it. */
export function followFocus(core: PaneCore): (active: boolean) => void {
  const { host, signal, widget } = core
  const { term } = widget
  let active = false
  let leaveHome = () => {}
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

  core.onEnd(() => {
    clearTimeout(timer)
    clearTimeout(steadyTimer)
    leaveHome()
  })

  const searchBar = () => host.closest('.terminal-pane')?.querySelector('.terminal-search')

  let isNew = true
  return (now) => {
    const early = isNew && takeEarlyText(core.paneId)
    isNew = false
    if (early) term.input(early, true)
    if (now === active) return
    active = now
    if (active) {
      leaveHome = enterHome({
        paneId: core.paneId,
        focus: () => term.focus(),
        // What is pressed and typed after a click on one of its buttons is for the search, and not for the program.
        get body() {
          return searchBar()
        },
        write: () => searchBar()?.querySelector('input')?.focus(),
      })
      blink()
    } else {
      leaveHome()
      clearTimeout(timer)
      term.options.cursorBlink = false
      term.blur()
    }
  }
}
