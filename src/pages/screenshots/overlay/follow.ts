import { getShotDisplayId } from '#pages/kit/system'
import { nextId } from '../marks/layers.ts'
import { contains } from '../selection.ts'
import { dragTo, forgetDrag, isDragging } from './drag.ts'
import { forgetRecognition } from './recognition.ts'
import { boundsOf, fromDesktop, getShot, resetSession, setShot } from './store.ts'

const reset = (...arm: Parameters<typeof resetSession>) => {
  forgetDrag()
  forgetRecognition()
  resetSession(...arm)
}

/** Follows the sessions of the main process; the result ends that. */
export function followSessions(): () => void {
  const own = getShotDisplayId()
  const isOther = (sessionId: string) => getShot().arm?.sessionId !== sessionId

  const ends = [
    yelto.onShotArm((arm) => {
      if (arm.displayId === own) reset(arm)
    }),
    yelto.onShotFrame((frame) => {
      if (frame.displayId !== own || (getShot().arm && isOther(frame.sessionId))) return
      setShot({ frame })
    }),
    yelto.onShotSel(({ sessionId, sel, masks }) => {
      if (isOther(sessionId) || isDragging()) return
      forgetRecognition()
      // The marks go with the selection that another display has taken over, but what is covered stays covered.
      setShot({
        sel: sel ? fromDesktop(sel) : undefined,
        mirrored: true,
        layers: masks.map((mask) => ({ kind: 'mask', id: nextId(), mode: 'solid', ...fromDesktop(mask) })),
        ocr: undefined,
        ocrError: '',
        secrets: undefined,
        secretsAck: true,
        editingPin: undefined,
        pickerOpen: false,
      })
    }),
    yelto.onShotCursor(({ sessionId, globalDip }) => {
      if (isOther(sessionId) || !isDragging()) return
      const { x, y } = fromDesktop({ ...globalDip, w: 0, h: 0 })
      // Over its own display the page hears of the pointer itself, and sooner.
      if (!contains(boundsOf(getShot()), { x, y })) dragTo({ x, y })
    }),
    yelto.onShotClose(({ sessionId, reason }) => {
      if (reason === 'cancel') setShot({ cancelled: sessionId })
      if (!getShot().arm || !isOther(sessionId)) reset()
    }),
  ]
  return () => {
    for (const end of ends) end?.()
  }
}
