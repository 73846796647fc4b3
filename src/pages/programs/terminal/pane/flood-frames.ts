import type { Terminal } from '@xterm/xterm'
import { isGpuMissing } from '../renderer/webgl-controller.ts'
import { drawingOf } from '../support/widget-inside.ts'
import type { OutputTurns } from './output-turns.ts'

/** Who prints so much between two frames prints faster than anyone reads; no program needs it to draw a screen. */
const FLOOD_CHARACTERS = 65_536
/**
 * A frame costs as much as parsing a megabyte, and of a flood nobody can read more than a glimpse: fifteen a second show
 * that it goes on.
 */
const FLOOD_FRAME_MS = 66
/** An echo that meets a frame of another terminal waits for the next one: few frames while the user types. */
const BESIDE_TYPING_FRAME_MS = 200
/**
 * Without a graphics card a frame of a terminal costs what moves above it a frame of its own. Nothing that this
 * application moves takes longer.
 */
const BENEATH_MOTION_FRAME_MS = 1000
/** As long as one frame and the next may lie apart on a busy page. */
const MOTION_MS = 100

let motionUntil = 0

/** Something moves above the terminals in this frame. Those without the keyboard wait for its end where that helps. */
export function noteMotionAbove(): void {
  motionUntil = performance.now() + MOTION_MS
}

/** Draws a terminal less often while it is flooded or something moves above it. */
export function spaceFloodFrames(term: Terminal, { progress, besideTyping }: OutputTurns) {
  const drawing = drawingOf(term)
  let parsedAtFrame = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const drawn = term.onRender(() => {
    // What still waits counts too: several floods share the thread, and each gets little parsed for one frame.
    const flooded = progress.written - parsedAtFrame > FLOOD_CHARACTERS
    parsedAtFrame = progress.parsed
    const yields = isGpuMissing() && performance.now() < motionUntil && document.activeElement !== term.textarea
    if (!(flooded || yields) || !drawing) return
    drawing.hold()
    clearTimeout(timer)
    const rest = yields ? BENEATH_MOTION_FRAME_MS : besideTyping() ? BESIDE_TYPING_FRAME_MS : FLOOD_FRAME_MS
    timer = setTimeout(drawing.release, rest)
  })
  // What the user scrolls or types in the flood shows without the wait.
  for (const type of ['wheel', 'keydown'] as const) {
    term.element?.addEventListener(type, () => drawing?.release(), { capture: true, passive: true })
  }
  return {
    dispose() {
      clearTimeout(timer)
      drawn.dispose()
    },
  }
}
