import { enterHome, takeEarlyText } from '#pages/kit/keyboard'
import { CURSOR_BLINK_MS } from './constants.ts'
import type { PaneCore } from './core.ts'

/**
 * Without a GPU the widget's cursor blinks by an animation, and the page works on a frame sixty times a second for two
 * that differ. While anything is animated, the echo of a key is not drawn before the screen's next tick either. So this
 * attribute sets the beat: it is there while the cursor does not show.
 */
const HIDDEN_CURSOR = 'data-hidden-cursor'
const HALF_BEAT_MS = 500

/** Focus and blinking of the active pane. Returns what takes a change of it. */
export function followFocus(core: PaneCore): (active: boolean) => void {
  const { host, signal, widget } = core
  const { term } = widget
  let active = false
  let leaveHome = () => {}
  let timer: ReturnType<typeof setTimeout> | undefined
  let beat: ReturnType<typeof setInterval> | undefined

  const standStill = (): void => {
    clearTimeout(timer)
    clearInterval(beat)
    host.removeAttribute(HIDDEN_CURSOR)
  }
  /** Begins with the half of the beat in which the cursor shows, so it stands still while keys follow each other. */
  const blink = (): void => {
    if (!active) return
    standStill()
    if (!term.options.cursorBlink) term.options.cursorBlink = true
    beat = setInterval(() => host.toggleAttribute(HIDDEN_CURSOR), HALF_BEAT_MS)
    timer = setTimeout(() => {
      standStill()
      term.options.cursorBlink = false
    }, CURSOR_BLINK_MS)
  }
  host.addEventListener('keydown', blink, { capture: true, signal })

  core.onEnd(() => {
    standStill()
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
      standStill()
      term.options.cursorBlink = false
      term.blur()
    }
  }
}
