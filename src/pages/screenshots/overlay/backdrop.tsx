import type { ShotFrame } from '#shared/screenshots'
import { boundsOf, useShot } from './store.ts'

const nextFrame = () => new Promise(requestAnimationFrame)

/** The window comes to the screen when the frozen picture is in it: the user sees nothing change. */
async function tellDrawn({ sessionId, displayId }: ShotFrame) {
  // The second frame begins when the first has been handed to the screen.
  await nextFrame()
  await nextFrame()
  yelto.shotDrawn({ sessionId, displayId })
}

export function Backdrop() {
  const frame = useShot(({ frame }) => frame)
  if (!frame) return null
  return (
    <img
      className="shot-backdrop"
      src={frame.previewDataUrl}
      alt=""
      draggable={false}
      decoding="sync"
      onLoad={() => void tellDrawn(frame)}
    />
  )
}

/** Four dark rectangles round the selection: one shadow over the whole screen would be a huge layer. */
export function Shade() {
  const sel = useShot(({ sel }) => sel)
  const { w, h } = boundsOf(useShot.getState())
  if (!sel) return <div className="shot-shade" style={{ left: 0, top: 0, width: w, height: h }} />
  const [right, bottom] = [sel.x + sel.w, sel.y + sel.h]
  return (
    <>
      <div className="shot-shade" style={{ left: 0, top: 0, width: w, height: Math.max(0, sel.y) }} />
      <div className="shot-shade" style={{ left: 0, top: bottom, width: w, height: Math.max(0, h - bottom) }} />
      <div className="shot-shade" style={{ left: 0, top: sel.y, width: Math.max(0, sel.x), height: sel.h }} />
      <div className="shot-shade" style={{ left: right, top: sel.y, width: Math.max(0, w - right), height: sel.h }} />
    </>
  )
}
