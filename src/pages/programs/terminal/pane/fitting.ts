import { discreteRelayoutRecent, gestureActive, MIN_TERM_COLS, MIN_TERM_ROWS } from '#pages/model/layout'
import { useChromeStore } from '#pages/model/modes'
import { resizeForFullRepaint, resizeTerminal } from '#shared/programs/terminals'
import { FIT_MAX_WAIT_MS, FIT_SETTLE_MS, SPAWN_SIZE_WAIT_MS } from './constants.ts'
import type { PaneCore, Size } from './core.ts'
import { dropFit, queueFit } from './fit-queue.ts'
import { selectionPlace } from './selection-place.ts'
import { resizingAnimations } from './size-animations.ts'

/** Keeps the grid as large as the host, and the process informed of it. */
export interface Fitting {
  /** False when the host has no usable size; then the grid stays. */
  fitTerminal(fullRepaint?: boolean): boolean
  /** Fits and tells the process when its grid changed. */
  applyFit(): void
  /** `applyFit` once the widget has parsed what was written before. */
  doFit(): void
  resizeOnceParsed(size: Size): void
  /** The grid that the host has settled on; nothing when it doesn't in time. */
  whenMeasured(maxWait?: number): Promise<Size | undefined>
  /** Follows the host's size from now on. */
  follow(): void
}

export function createFitting(core: PaneCore): Fitting {
  const { paneId, host, page, signal, state, starting, widget } = core
  const { term, viewport } = widget
  const selection = selectionPlace(term)
  let timer: ReturnType<typeof setTimeout> | undefined
  let burstSince = 0

  const measureHost = (): Size | undefined => {
    if (state.disposed || host.clientWidth === 0 || host.clientHeight === 0) return
    try {
      const size = widget.proposeSize()
      if (size && size.cols >= MIN_TERM_COLS && size.rows >= MIN_TERM_ROWS) return size
    } catch {
      // The widget has not drawn yet; the next size change asks again.
    }
  }

  const fitTerminal = (fullRepaint = false): boolean => {
    const size = measureHost()
    if (!size) return false
    const { cols, rows } = size
    viewport.fit(() => {
      if (cols === term.cols && rows === term.rows) return
      const restoreSelection = selection.hold()
      if (fullRepaint) resizeForFullRepaint(term, cols, rows)
      else resizeTerminal(term, cols, rows)
      restoreSelection()
    })
    return true
  }

  /** Claude Code draws its whole screen anew after a resize and would leave a copy of the old one in the history. */
  const repaintsOnResize = (): boolean =>
    page.pane().agent === 'claude' &&
    state.liveFrame &&
    state.shown &&
    !state.replaying &&
    !state.exited &&
    !state.sleeping &&
    !core.sleep.waking &&
    term.buffer.active.type === 'normal'

  const applyFit = (): void => {
    if (state.restoring || !fitTerminal(repaintsOnResize())) return
    // Nothing was started or restored yet that could have a size.
    if (state.replaying && state.cols === 0) return
    const { cols, rows } = term
    if (cols === state.cols && rows === state.rows) return
    starting.traceResize(`${cols}x${rows}`)
    state.cols = cols
    state.rows = rows
    yelto.ptyResize(paneId, cols, rows)
  }

  const doFit = (): void => {
    if (state.disposed) return
    term.write('', () => {
      if (!state.disposed) applyFit()
    })
  }

  const enqueue = (): void => queueFit(doFit, () => state.shown)

  const scheduleFit = (): void => {
    const gesture = gestureActive()
    const fire = (): void => {
      timer = undefined
      if (gestureActive()) scheduleFit()
      else enqueue()
    }
    if (!gesture && timer === undefined && discreteRelayoutRecent()) {
      timer = setTimeout(fire, 0)
      return
    }
    const now = performance.now()
    if (timer === undefined) burstSince = now
    clearTimeout(timer)
    const left = Math.max(0, burstSince + FIT_MAX_WAIT_MS - now)
    timer = setTimeout(fire, gesture ? FIT_SETTLE_MS : Math.min(FIT_SETTLE_MS, left))
  }

  /** The query holds for one ratio only, so each change asks for the next. */
  const followPixelRatio = (): void => {
    const query = matchMedia(`(resolution: ${devicePixelRatio}dppx)`)
    query.addEventListener(
      'change',
      () => {
        followPixelRatio()
        scheduleFit()
      },
      { once: true, signal },
    )
  }

  core.onEnd(() => {
    clearTimeout(timer)
    dropFit(doFit)
    selection.dispose()
  })

  return {
    fitTerminal,
    applyFit,
    doFit,

    resizeOnceParsed({ cols, rows }) {
      term.write('', () => {
        if (!state.disposed && (cols !== term.cols || rows !== term.rows)) resizeTerminal(term, cols, rows)
      })
    },

    whenMeasured(maxWait = SPAWN_SIZE_WAIT_MS) {
      return new Promise((resolve) => {
        let last: Size | undefined
        let frame = 0
        let paused = false
        let settled = false
        const finish = (size: Size | undefined): void => {
          settled = true
          paused = true
          clearTimeout(limit)
          cancelAnimationFrame(frame)
          observer.disconnect()
          signal.removeEventListener('abort', giveUp)
          resolve(size)
        }
        const giveUp = (): void => finish(undefined)
        const check = (): void => {
          if (paused) return
          const animations = resizingAnimations(host)
          if (animations.length > 0) {
            paused = true
            void Promise.allSettled(animations.map(({ finished }) => finished)).then(() => {
              paused = settled
              check()
            })
            return
          }
          const size = measureHost()
          if (!size) return
          if (size.cols === last?.cols && size.rows === last.rows) {
            finish(size)
            return
          }
          last = size
          cancelAnimationFrame(frame)
          frame = requestAnimationFrame(check)
        }
        const limit = setTimeout(() => finish(measureHost()), maxWait)
        const observer = new ResizeObserver(check)
        observer.observe(host)
        signal.addEventListener('abort', giveUp)
        check()
      })
    },

    follow() {
      const observer = new ResizeObserver(scheduleFit)
      observer.observe(host)
      followPixelRatio()
      let frame = requestAnimationFrame(doFit)
      const stopFollowingChrome = useChromeStore.subscribe((now, before) => {
        if (now.drawer === before.drawer && now.sidebarHidden === before.sidebarHidden) return
        cancelAnimationFrame(frame)
        frame = requestAnimationFrame(() => {
          if (!gestureActive()) enqueue()
        })
      })
      core.onEnd(() => {
        observer.disconnect()
        cancelAnimationFrame(frame)
        stopFollowingChrome()
      })
    },
  }
}
