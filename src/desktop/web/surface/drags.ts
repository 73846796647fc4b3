import type { Protocol } from 'devtools-protocol'
import type { Session } from '../../protocol/devtools.ts'
import type { EngineView } from '../view.ts'
import type { MouseInput } from './messages.ts'

type Step = Protocol.Input.DispatchDragEventRequest['type']

/** The engine may tell of a drag so long after the page has answered the release that ended it. */
const LATE_MS = 1000

/**
 * A card or a selected text that the human picks up in a page is the desktop's to drag. For the engine's window, which
 * is not on the screen, the desktop ends that at once; so it is carried here.
 */
export function createDrags(view: EngineView) {
  let carried: Protocol.Input.DragData | undefined
  let isHeld = false
  /** Where the hand was last while it held the button, or where it let go. */
  let hand: MouseInput
  let untilIdle: NodeJS.Timeout | undefined

  async function carry(session: Session, ...steps: Step[]) {
    if (!carried) return
    const { x, y, modifiers } = hand
    const data = carried
    await Promise.all(steps.map((type) => session.send('Input.dispatchDragEvent', { type, x, y, modifiers, data })))
  }
  function end(session: Session, ...steps: Step[]) {
    carry(session, ...steps).catch(() => {}) // the page has gone
    carried = undefined
  }

  view.withPage(({ session }) =>
    session.on('Input.dragIntercepted', ({ data }) => {
      carried = data
      carry(session, 'dragEnter', 'dragOver').catch(() => {}) // the page has gone
      // A quick hand has let go already.
      if (!isHeld) end(session, 'drop')
    }),
  )

  /** Agents drag in this page too, and those drags are theirs. */
  const intercept = (session: Session, enabled: boolean) =>
    void session.send('Input.setInterceptDrags', { enabled }).catch(() => {}) // the page has gone

  return {
    /** Answers whether there was something to put back. */
    cancel() {
      const isCarrying = carried !== undefined
      view.withPage(({ session }) => end(session, 'dragCancel'))
      return isCarrying
    },

    /** What the mouse does goes to the page by `dispatch`, unless it moves what it carries. */
    async mouse(session: Session, input: MouseInput, dispatch: () => Promise<unknown>) {
      const { type, buttons } = input
      if (type === 'mousePressed') {
        isHeld = true
        intercept(session, true)
      }
      if (type === 'mouseMoved' && isHeld && !buttons) {
        // It was let go while the page asked something.
        isHeld = false
        intercept(session, false)
      }
      if (isHeld) hand = input
      if (type === 'mouseMoved' && carried) {
        if (buttons & 1) return carry(session, 'dragOver')
        // It let go where the page could not hear of it.
        end(session, 'dragCancel')
      }
      const dispatched = dispatch()
      if (type !== 'mouseReleased') return dispatched
      isHeld = false
      end(session, 'dragOver', 'drop')
      await dispatched
      clearTimeout(untilIdle)
      untilIdle = setTimeout(() => isHeld || intercept(session, false), LATE_MS).unref()
    },
  }
}
