import type { ResizeHandle } from '#pages/kit/ui'
import type { Box, Point } from '#shared/screenshots'
import { isMask, nextId, type ShotLayer } from '../marks/layers.ts'
import { handleAt, moveSel, normalize, resizeSel } from '../selection.ts'
import { runOcr } from './recognition.ts'
import { boundsOf, getShot, setShot, type Tool } from './store.ts'
import { pushSel, setDragging, setLayers } from './to-main.ts'

/** Smaller selections and marks are slips of the hand. */
export const MIN_MEANINGFUL = 4

type Drag =
  /** `drawn`: the pointer has gone farther than a hand trembles in a click. */
  | { kind: 'new'; from: Point; drawn?: true }
  | { kind: 'move'; from: Point; start: Box }
  | { kind: 'resize'; from: Point; start: Box; zone: ResizeHandle }
  | { kind: 'draw'; from: Point; layerId: string }

let drag: Drag | undefined
/** Ctrl is held. The main process, which follows the pointer on other displays, does not know. */
let square = false

export const isDragging = (): boolean => drag !== undefined

export const forgetDrag = (): void => {
  drag = undefined
}

const begin = (next: Drag) => {
  drag = next
  square = false
  setDragging(true)
}

function drawing(tool: Exclude<Tool, 'select' | 'pin'>, { x, y }: Point): ShotLayer {
  const id = nextId()
  const empty = { id, x, y, w: 0, h: 0 }
  if (tool === 'arrow') return { kind: 'arrow', id, from: { x, y }, to: { x, y } }
  return tool === 'mask' ? { kind: 'mask', mode: 'solid', ...empty } : { kind: 'rect', ...empty }
}

/** Drops the selection, and the marks on it but `kept`. */
export function dropSel(kept: readonly ShotLayer[] = []): void {
  setLayers(kept)
  setShot({ secrets: undefined, secretsAck: true, editingPin: undefined, pickerOpen: false })
  pushSel(undefined)
}

/** The primary button goes down; true when the pointer is to be followed. */
export function press(p: Point): boolean {
  const { sel, tool, layers, busy } = getShot()
  // What is being exported must stay what was checked.
  if (busy) return false
  const zone = sel && handleAt(sel, p)
  if (sel && zone && zone !== 'inside') {
    begin({ kind: 'resize', from: p, start: sel, zone })
    return true
  }
  if (tool === 'select' || !sel) {
    begin(sel && zone ? { kind: 'move', from: p, start: sel } : { kind: 'new', from: p })
    return true
  }
  if (!zone) return false
  if (tool === 'pin') {
    const pin = {
      kind: 'pin',
      id: nextId(),
      n: layers.filter(({ kind }) => kind === 'pin').length + 1,
      note: '',
    } as const
    setLayers([...layers, { ...pin, x: p.x, y: p.y }])
    setShot({ editingPin: pin.id })
    return false
  }
  const layer = drawing(tool, p)
  setLayers([...layers, layer])
  begin({ kind: 'draw', from: p, layerId: layer.id })
  return true
}

function draw(layerId: string, from: Point, to: Point) {
  const { layers } = getShot()
  const drawn = (layer: ShotLayer): ShotLayer =>
    layer.kind === 'arrow' ? { ...layer, from, to } : ({ ...layer, ...normalize(from, to) } as ShotLayer)
  setLayers(layers.map((layer) => (layer.id === layerId ? drawn(layer) : layer)))
}

/** The pointer is here now. `ctrl` is not known while it is on another display. */
export function dragTo(p: Point, ctrl = square): void {
  if (!drag) return
  square = ctrl
  const bounds = boundsOf(getShot())
  const { from } = drag
  if (drag.kind === 'new') {
    // A click beside the selection must not cost the user its marks and notes.
    if (!drag.drawn && Math.max(Math.abs(p.x - from.x), Math.abs(p.y - from.y)) < MIN_MEANINGFUL) return
    drag.drawn = true
    const { layers } = getShot()
    // What was marked in the old selection says nothing about the new one, but what was covered stays covered.
    if (!layers.every(isMask)) setLayers(layers.filter(isMask))
    pushSel(normalize(from, p))
  } else if (drag.kind === 'move') pushSel(moveSel(drag.start, p.x - from.x, p.y - from.y, bounds))
  else if (drag.kind === 'resize')
    pushSel(resizeSel(drag.zone, drag.start, p.x - from.x, p.y - from.y, bounds, { square }))
  else draw(drag.layerId, from, p)
}

function isMeaningful(layer: ShotLayer): boolean {
  if (layer.kind === 'arrow') {
    return Math.abs(layer.to.x - layer.from.x) + Math.abs(layer.to.y - layer.from.y) > MIN_MEANINGFUL
  }
  return !('w' in layer) || (layer.w > MIN_MEANINGFUL && layer.h > MIN_MEANINGFUL)
}

export function endDrag(): void {
  const ended = drag
  if (!ended) return
  drag = undefined
  setDragging(false)
  const { sel, layers } = getShot()
  if (ended.kind === 'draw') {
    setLayers(layers.filter((layer) => layer.id !== ended.layerId || isMeaningful(layer)))
    pushSel(sel)
    return
  }
  if (sel && (sel.w < MIN_MEANINGFUL || sel.h < MIN_MEANINGFUL)) dropSel(layers.filter(isMask))
  else runOcr()
}
