import type { Events } from '#shared/base'
import type { Session } from '../protocol/devtools.ts'
import type { PageEvents } from '../types.ts'

const PULSE_MS = 4_000
/** One missed answer proves nothing: the machine may have been suspended. */
const MISSED_PULSES = 3
/** A page that has sent nothing for so long is not in use, and is asked only this often. */
const QUIET_MS = 20_000

/** Asks the page for a sign of life now and then: the browser does not report a page that hangs. */
export function watchPulse(
  session: Session,
  emit: Events<PageEvents>['emit'],
  onMissed: (isAnswered: () => boolean) => void,
): () => void {
  let waiting = false
  let questionOpen = false
  let missed = 0
  let askedAt = 0
  let heardAt = performance.now()

  const ask = () => {
    waiting = true
    askedAt = performance.now()
    session
      .send('Runtime.evaluate', { expression: '0', silent: true })
      .catch(() => {})
      .finally(() => {
        waiting = false
        if (missed >= MISSED_PULSES) emit('responsive')
        missed = 0
      })
  }
  // A page that shows an alert waits for the user.
  session.on('Page.javascriptDialogOpening', () => {
    questionOpen = true
  })
  session.on('Page.javascriptDialogClosed', () => {
    questionOpen = false
    missed = 0
  })
  session.on('Inspector.targetCrashed', () => {
    missed = 0
  })
  session.on('Runtime.bindingCalled', () => {
    heardAt = performance.now()
  })
  const timer = setInterval(() => {
    if (!waiting) {
      const now = performance.now()
      if (now - heardAt < QUIET_MS || now - askedAt >= QUIET_MS) ask()
    } else if (!questionOpen) {
      onMissed(() => !waiting)
      // Again and again: who has chosen to wait may have enough of it, and can't close a window whose page hangs.
      if (++missed % MISSED_PULSES === 0) emit('unresponsive')
    }
  }, PULSE_MS)
  timer.unref()
  return () => clearInterval(timer)
}
