import { useShallow } from 'zustand/react/shallow'
import { AIMED_CLICKS_ONLY, Button } from '#pages/kit/ui'
import { acknowledge, clearAutoMasks } from './recognition.ts'
import { boundsOf, type ShotState, useShot } from './store.ts'
import { OWN_PRESSES, toolbarPlace } from './toolbar.tsx'

const EDGE = 8
const WIDTH = 420
/** With the names of many kinds. */
const HEIGHT = 100
/** The toolbar and what it says. */
const TOOLBAR_HEIGHT = 88

/** Above the selection and the toolbar, or under the toolbar where there is no room: its buttons are the way on. */
function panelPlace(state: ShotState) {
  const { sel } = state
  if (!sel) return
  const { w, h } = boundsOf(state)
  const left = Math.max(EDGE, Math.min(sel.x, w - WIDTH))
  const toolbar = toolbarPlace(state)
  const top = Math.min(sel.y, toolbar?.top ?? sel.y)
  if (top >= HEIGHT + 2 * EDGE) return { left, bottom: h - top + EDGE }
  return { left, top: toolbar && toolbar.top < HEIGHT + 2 * EDGE ? toolbar.top + TOOLBAR_HEIGHT : EDGE }
}

/** The secrets are covered already: the user is asked whether all of them are, and nothing else. */
export function SecretsPanel() {
  const secrets = useShot(({ secrets }) => secrets)
  const place = useShot(useShallow(panelPlace))
  if (!place || !secrets) return null
  return (
    <div className="shot-panel shot-secrets" role="alert" style={place} {...OWN_PRESSES} {...AIMED_CLICKS_ONLY}>
      <span>
        Замазал возможные секреты: {secrets.count} — {secrets.what}
      </span>
      <Button onClick={acknowledge}>Ок</Button>
      <Button kind="quiet" onClick={clearAutoMasks}>
        Снять
      </Button>
    </div>
  )
}

export function Hint() {
  const { hasSel, ocrError } = useShot(useShallow(({ sel, ocrError }) => ({ hasSel: sel !== undefined, ocrError })))
  if (!hasSel) return <p className="shot-hint">Выделите область · Esc — отмена · двойной клик — копировать</p>
  if (!ocrError) return null
  return (
    <p className="shot-hint" data-warning>
      OCR: {ocrError} · текст со снимка агент не получит
    </p>
  )
}
