import type { ExtensionPage } from './page.ts'

/** Pages do not report that they hang, so each is asked now and then. */
const PULSE_MS = 10_000
/** A page may compute for a while. */
const MISSED_PULSES = 3

/** Tells once when one of the watched pages has hung. */
export function createPulse(onHung: () => void) {
  /** How often each page has been waited for since its last sign of life. */
  const missed = new Map<ExtensionPage, number>()
  let timer: NodeJS.Timeout | undefined

  function ask() {
    for (const [page, times] of missed) {
      if (times >= MISSED_PULSES) return onHung()
      missed.set(page, times + 1)
      if (times === 0) void page.pulse().then(() => missed.has(page) && missed.set(page, 0))
    }
  }

  return {
    watch(page: ExtensionPage) {
      missed.set(page, 0)
      page.view.on('closed', () => missed.delete(page))
      timer ??= setInterval(ask, PULSE_MS).unref()
    },
    stop: () => clearInterval(timer),
  }
}
