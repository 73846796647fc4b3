import type { PhoneInputEvent, PhoneOs } from '#shared/phone'
import { compressGesture, type TimedPoint } from './gesture.ts'

const LONG_PRESS_MS = 550
/** How long the phone then holds the finger. */
const LONG_HOLD_MS = 700
/** A hand that only clicks trembles as far. */
const STILL_PX = 6
const POINT_EVERY_MS = 12

const DOUBLE_MS = 320
const DOUBLE_PX = 14

export type PressKind = 'tap' | 'double' | 'long'

export interface Place {
  /** Fractions of the picture. */
  x: number
  y: number
}

/** Where the pointer is, in pixels of the window. */
export interface PointerAt {
  clientX: number
  clientY: number
}

interface Drag {
  from: Place & PointerAt
  last: Place
  points: TimedPoint[]
  moved: boolean
  long: boolean
  timer?: ReturnType<typeof setTimeout>
  /** The display frame in which the next move is sent. */
  frame?: number
}

export interface PointerDeps {
  os: PhoneOs
  send(event: PhoneInputEvent): void
  /** The picture's box in the window. */
  box(): DOMRect | undefined
  onPress(kind: PressKind, place: Place): void
  /** The line that the finger draws; `over` once it has left. */
  onTrail(points: readonly Place[], over: boolean): void
}

const within = (value: number, start: number, size: number) => Math.min(1, Math.max(0, (value - start) / size))

/**
 * Turns presses and moves of the left button into touches. An Android phone gets them as they happen; an iPhone, which
 * needs half a second for each, gets what they add up to.
 */
export function createPointer({ os, send, box, onPress, onTrail }: PointerDeps) {
  let drag: Drag | undefined
  let tap: (PointerAt & { at: number }) | undefined

  const placeOf = ({ clientX, clientY }: PointerAt, { left, top, width, height }: DOMRect): Place => ({
    x: within(clientX, left, width),
    y: within(clientY, top, height),
  })
  const touch = (action: 'down' | 'move' | 'up', { x, y }: Place) => send({ t: 'touch', action, x, y })
  const note = ({ points }: Drag, place: Place, always = false) => {
    const t = performance.now()
    if (always || t - (points.at(-1)?.t ?? 0) > POINT_EVERY_MS) points.push({ ...place, t })
  }

  function pressLong(held: Drag) {
    held.long = true
    onPress('long', held.from)
    send({ t: 'long', x: held.from.x, y: held.from.y, ms: LONG_HOLD_MS })
  }

  function clicked({ from }: Drag) {
    const { x, y, clientX, clientY } = from
    const now = performance.now()
    const again =
      tap && now - tap.at < DOUBLE_MS && Math.hypot(clientX - tap.clientX, clientY - tap.clientY) < DOUBLE_PX
    tap = again ? undefined : { clientX, clientY, at: now }
    const kind = again ? 'double' : 'tap'
    onPress(kind, from)
    send({ t: kind, x, y })
  }

  function finish(held: Drag) {
    clearTimeout(held.timer)
    cancelAnimationFrame(held.frame ?? 0)
    if (held.moved) {
      note(held, held.last, true)
      onTrail([...held.points], true)
    }
    if (os === 'android') {
      if (!held.moved) onPress('tap', held.from)
      touch('up', held.last)
    } else if (held.moved) {
      const { width = 300, height = 600 } = box() ?? {}
      send({ t: 'gesture', points: compressGesture(held.points, width, height) })
    } else if (!held.long) clicked(held)
  }

  return {
    /** False for a press beside the picture. */
    down(at: PointerAt): boolean {
      const area = box()
      if (!area || drag) return false
      const { clientX, clientY } = at
      const inside =
        clientX >= area.left && clientX <= area.right && clientY >= area.top && clientY <= area.bottom && area.width > 0
      if (!inside) return false
      const place = placeOf(at, area)
      const held: Drag = { from: { ...place, clientX, clientY }, last: place, points: [], moved: false, long: false }
      drag = held
      note(held, place, true)
      onTrail([], false)
      if (os === 'android') touch('down', place)
      else held.timer = setTimeout(pressLong, LONG_PRESS_MS, held)
      return true
    },

    move(at: PointerAt) {
      const held = drag
      const area = box()
      if (!held || !area) return
      held.last = placeOf(at, area)
      if (!held.moved && Math.hypot(at.clientX - held.from.clientX, at.clientY - held.from.clientY) > STILL_PX) {
        held.moved = true
        clearTimeout(held.timer)
        // The phone has lifted that finger already: the next one begins where the hand moves on.
        if (held.long) held.points = []
      }
      note(held, held.last)
      held.frame ??= requestAnimationFrame(() => {
        held.frame = undefined
        if (held.moved) onTrail([...held.points], false)
        if (os === 'android') touch('move', held.last)
      })
    },

    /** The button was let go of, or the pointer or the whole view was taken away: no finger may stay on the phone. */
    up(at?: PointerAt) {
      const held = drag
      if (!held) return
      drag = undefined
      const area = box()
      if (at && area && area.width > 0) held.last = placeOf(at, area)
      finish(held)
    },
  }
}
