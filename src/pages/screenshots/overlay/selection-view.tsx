import { useShallow } from 'zustand/react/shallow'
import { isPin } from '../marks/layers.ts'
import { physSize } from '../selection.ts'
import { MarksPreview } from './marks-preview.tsx'
import { NoteField } from './note-field.tsx'
import { scaleOf, useShot } from './store.ts'

const HANDLES = [0, 0.5, 1]
  .flatMap((x) => [0, 0.5, 1].map((y) => ({ x, y })))
  .filter(({ x, y }) => x !== 0.5 || y !== 0.5)
const LABEL_ABOVE = 24
const LABEL_ROOM = 26
const LABEL_BELOW = 6

export function Selection() {
  const sel = useShot(({ sel }) => sel)
  if (!sel) return null
  const { x, y, w, h } = sel
  return (
    <>
      <div className="shot-outline" style={{ left: x, top: y, width: w, height: h }}>
        {HANDLES.map((at) => (
          <i key={`${at.x} ${at.y}`} style={{ left: `${at.x * 100}%`, top: `${at.y * 100}%` }} />
        ))}
      </div>
      <MarksPreview />
      <SizeLabel />
      <NoteField />
    </>
  )
}

function SizeLabel() {
  const { sel, pins, isProtected, ...scale } = useShot(
    useShallow((state) => ({
      sel: state.sel,
      pins: state.layers.filter(isPin).length,
      isProtected: state.frame?.likelyProtected,
      ...scaleOf(state),
    })),
  )
  if (!sel) return null
  const { width, height } = physSize(sel, scale)
  const top = sel.y > LABEL_ROOM ? sel.y - LABEL_ABOVE : sel.y + sel.h + LABEL_BELOW
  return (
    <output className="shot-size" style={{ left: sel.x, top }}>
      {width} × {height}
      {pins > 0 && ` · пинов: ${pins}`}
      {isProtected && ' · почти всё чёрное: возможно, защищено от захвата'}
    </output>
  )
}
