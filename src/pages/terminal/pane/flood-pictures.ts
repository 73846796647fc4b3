import type { Terminal } from '@xterm/xterm'
import { drawingOf } from '../support/widget-inside.ts'
import type { OutputTurns } from './output-turns.ts'

/** Who prints so much between two pictures prints faster than anyone reads; no program needs it to draw a screen. */
const FLOOD_CHARACTERS = 65_536
/** A picture costs as much as parsing 100,000 characters: a flood gets no more than thirty a second. */
const FLOOD_PICTURE_MS = 33
/** An echo that meets a picture of another terminal waits for the next frame: few pictures while the user types. */
const BESIDE_TYPING_PICTURE_MS = 200

/** Draws a terminal less often while it is flooded. */
export function spaceFloodPictures(term: Terminal, { progress, besideTyping }: OutputTurns) {
  const drawing = drawingOf(term)
  let parsedAtPicture = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const drawn = term.onRender(() => {
    // What still waits counts too: several floods share the thread, and each gets little parsed for one picture.
    const flooded = progress.written - parsedAtPicture > FLOOD_CHARACTERS
    parsedAtPicture = progress.parsed
    if (!flooded || !drawing) return
    drawing.hold()
    clearTimeout(timer)
    timer = setTimeout(drawing.release, besideTyping() ? BESIDE_TYPING_PICTURE_MS : FLOOD_PICTURE_MS)
  })
  return {
    dispose() {
      clearTimeout(timer)
      drawn.dispose()
    },
  }
}
