import type { IMarker, Terminal } from '@xterm/xterm'
import type { TerminalViewport } from '../support/types.ts'
import { ignoreScroll, syncScrollBar } from '../support/widget-inside.ts'

/** Keys that may move the view; all others at most lead it to the bottom. */
const MOVES_VIEW = /^(Page(Up|Down)|Home|End|Arrow(Up|Down))$/

interface Position {
  revision: number
  typed: number
  atBottom: boolean
  /** On the line at the top of a view that is scrolled up. */
  top?: IMarker
}

/** Writes and resizes that leave the user at the same text, unless the user scrolls meanwhile. */
export function terminalViewport(term: Terminal, host: HTMLElement): TerminalViewport {
  const listening = new AbortController()
  const early = { capture: true, passive: true, signal: listening.signal }
  /** Grows with each sign that the user moves the view. */
  let revision = 0
  const note = (): void => {
    revision++
  }
  host.addEventListener('wheel', ({ deltaY }) => deltaY !== 0 && note(), early)
  host.addEventListener('pointerdown', note, early)
  host.addEventListener('pointermove', ({ buttons }) => buttons !== 0 && note(), early)
  /** Grows with each other key. */
  let typed = 0
  host.addEventListener('keydown', ({ key }) => (MOVES_VIEW.test(key) ? note() : typed++), early)

  const capture = (): Position | undefined => {
    const { type, viewportY, baseY, cursorY } = term.buffer.active
    if (type !== 'normal') return
    const atBottom = viewportY >= baseY
    const top = atBottom ? undefined : term.registerMarker(viewportY - baseY - cursorY)
    return { revision, typed, atBottom, top }
  }

  let lastTop = 0
  /** A box that grew, or whose text was cleared, is pushed up by the page, which the widget would take for the user. */
  const noticePush = ({ target }: Event): void => {
    if (!(target instanceof Element)) return
    const { scrollTop, clientHeight, scrollHeight } = target
    if (scrollTop < lastTop && scrollTop + clientHeight >= scrollHeight - 0.5) ignoreScroll(term)
    lastTop = scrollTop
  }
  host.addEventListener('scroll', noticePush, early)

  // A terminal that is moved while it is hidden loses its scrollTop, and nobody can read that beforehand.
  let hidden = false
  const sizes = new ResizeObserver(([entry]) => {
    const wasHidden = hidden
    hidden = entry?.contentRect.height === 0
    if (wasHidden && !hidden) syncScrollBar(term)
  })
  sizes.observe(host)

  const restore = (position: Position | undefined): void => {
    if (!position) return
    const { atBottom, top } = position
    const { type, viewportY, baseY } = term.buffer.active
    const line = atBottom ? baseY : (top?.line ?? -1)
    const untouched = position.revision === revision && (atBottom || position.typed === typed)
    const stands = untouched && !listening.signal.aborted && type === 'normal'
    if (stands && line >= 0 && line !== viewportY) term.scrollToLine(line)
    top?.dispose()
  }

  return {
    write(data, done) {
      const position = capture()
      term.write(data, () => {
        restore(position)
        done?.()
      })
    },
    fit(resize) {
      const position = capture()
      try {
        resize()
      } finally {
        restore(position)
      }
    },
    dispose() {
      listening.abort()
      sizes.disconnect()
    },
  }
}
