import { withDeadline } from '#shared/base'
import type { WebSurfaceEvents } from '../../web-types.ts'
import type { EngineView } from '../view.ts'
import { callOf, SURFACE_WORLD } from './frame-script.ts'

/** A frame that hangs has no matches. */
const FRAME_MS = 3000

/** Finds in all frames of a page as in one text. */
export function createFind(view: EngineView, onFound: (...result: WebSurfaceEvents['found']) => void) {
  let active = 0
  let searches = 0

  const inFrames = (call: (place: number) => string, frames = view.frames.inWorld(SURFACE_WORLD)) =>
    Promise.all(
      frames.map((frame, place) => withDeadline(frame.evaluate(call(place)), FRAME_MS, () => 0).catch(() => 0)),
    )

  return {
    async find(text: string, { forward, next }: { forward: boolean; next: boolean }) {
      const search = ++searches
      // Counted at once, so that no step is lost when they come faster than the page answers.
      active = next ? active + (forward ? 1 : -1) : 0
      const frames = view.frames.inWorld(SURFACE_WORLD).sort((a, b) => +b.isMain - +a.isMain)
      const counts = (await inFrames(() => callOf('finder.search', text), frames)).map(Number)
      if (search !== searches) return
      const before = (place: number) => counts.slice(0, place).reduce((sum, count) => sum + count, 0)
      const total = before(counts.length)
      active = total && ((active % total) + total) % total
      onFound({ active: total && active + 1, total })
      await inFrames((place) => callOf('finder.choose', active - before(place)), frames)
    },

    stopFind({ keepSelection }: { keepSelection: boolean }) {
      searches++
      void inFrames(() => callOf('finder.stop', keepSelection))
    },
  }
}
