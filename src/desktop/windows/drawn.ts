import { withDeadline } from '#shared/base'
import type { Session } from '../protocol/devtools.ts'

/** A page that has not loaded by then is shown as it is: the user must be able to see and close its window. */
export const LOAD_MS = 10_000
/**
 * A page that is busy, or in a window that the desktop hides, draws no frame. A loaded machine takes seconds, and what a
 * window shows before its page is the browser's own light surface.
 */
const DRAW_MS = 5_000
/** The second frame begins when the first has been handed to the screen. */
const TWO_FRAMES = 'new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))'

/** Resolves when the window shows a frame of the page as it is now. Never rejects. */
export async function whenDrawn(session: Session): Promise<void> {
  const frames = session.send('Runtime.evaluate', { expression: TWO_FRAMES, awaitPromise: true, silent: true })
  // A page that went meanwhile has nothing more to draw.
  await withDeadline(frames, DRAW_MS, () => {}).catch(() => {})
}
