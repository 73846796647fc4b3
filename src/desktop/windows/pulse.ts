import type { Events } from '#shared/events'
import type { Session } from '../protocol/devtools.ts'
import type { PageEvents } from '../types.ts'

const PULSE_MS = 4_000
/** A single missed pulse may only have slept through a closed lid. */
const MISSED_PULSES = 3

/** Asks the page for a sign of life now and then: the browser does not report a page that hangs. */
export function watchPulse(session: Session, emit: Events<PageEvents>['emit'], onMissed: () => void): () => void {
  let waiting = false
  let questionOpen = false
  let missed = 0

  const ask = () => {
    waiting = true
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
  const timer = setInterval(() => {
    if (!waiting) ask()
    else if (!questionOpen) {
      onMissed()
      if (++missed === MISSED_PULSES) emit('unresponsive')
    }
  }, PULSE_MS)
  timer.unref()
  return () => clearInterval(timer)
}
