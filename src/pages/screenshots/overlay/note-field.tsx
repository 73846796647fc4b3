import { useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { TextInput } from '#pages/kit/ui'
import { isPin, type PinLayer, renumbered } from '../marks/layers.ts'
import { boundsOf, getShot, setShot, useShot } from './store.ts'
import { setLayers } from './to-main.ts'

const FIELD_WIDTH = 260
const FIELD_HEIGHT = 32
const BELOW_PIN = 20
const EDGE = 8

/** A pin without a note says nothing, and goes. */
function commitPinNote(id: string, note: string): void {
  const layers = getShot().layers.flatMap((layer) => {
    if (!isPin(layer) || layer.id !== id) return [layer]
    return note.trim() ? [{ ...layer, note }] : []
  })
  setLayers(renumbered(layers))
  setShot({ editingPin: undefined })
}

export function NoteField() {
  const { sel, pin } = useShot(
    useShallow(({ sel, layers, editingPin }) => ({
      sel,
      pin: layers.filter(isPin).find(({ id }) => id === editingPin),
    })),
  )
  if (!sel || !pin) return null
  const { w, h } = boundsOf(getShot())
  // A selection may be narrower than the field, and end with the display.
  const left = Math.max(EDGE, Math.min(pin.x, sel.x + sel.w - FIELD_WIDTH, w - FIELD_WIDTH - EDGE))
  const top = Math.min(pin.y + BELOW_PIN, h - FIELD_HEIGHT - EDGE)
  return <Field key={pin.id} pin={pin} left={left} top={top} />
}

function Field({ pin, left, top }: { pin: PinLayer; left: number; top: number }) {
  const [note, setNote] = useState(pin.note)
  const commit = () => {
    // Escape has closed the field already; its element loses the focus only then.
    if (getShot().editingPin === pin.id) commitPinNote(pin.id, note)
  }
  const label = `что не так с [${pin.n}]?`
  return (
    <TextInput
      className="shot-note"
      style={{ left, top, width: FIELD_WIDTH }}
      label={label}
      placeholder={label}
      value={note}
      onChange={setNote}
      onEnter={commit}
      onBlur={commit}
      onPointerDown={(event) => event.stopPropagation()}
      autoFocus
    />
  )
}
