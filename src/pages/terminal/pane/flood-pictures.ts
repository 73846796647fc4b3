import type { Terminal } from '@xterm/xterm'
import { drawingOf } from '../support/widget-inside.ts'

/** Who prints so much between two pictures prints faster than anyone reads; no program needs it to draw a screen. */
const FLOOD_CHARACTERS = 65_536
/** A picture costs as much as parsing 100,000 characters: a flood gets no more than thirty a second. */
const FLOOD_PICTURE_MS = 33

/** Draws a terminal less often while it is flooded. */
export function spaceFloodPictures(term: Terminal) {
  const drawing = drawingOf(term)
  let parsed = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const drawn = term.onRender(() => {
    const flooded = parsed > FLOOD_CHARACTERS
    parsed = 0
    if (!flooded || !drawing) return
    drawing.hold()
    clearTimeout(timer)
    timer = setTimeout(drawing.release, FLOOD_PICTURE_MS)
  })
  return {
    noteParsed(length: number) {
      parsed += length
    },
    dispose() {
      clearTimeout(timer)
      drawn.dispose()
    },
  }
}
