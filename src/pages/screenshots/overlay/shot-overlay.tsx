import { type PointerEvent, useEffect } from 'react'
import { lastTheme, themeVars } from '#pages/kit/themes'
import { watchPointer } from '#pages/kit/ui'
import type { Point } from '#shared/screenshots'
import { isAuto } from '../marks/layers.ts'
import { cursorFor, handleAt } from '../selection.ts'
import { doCopy } from './actions.ts'
import { Backdrop, Shade } from './backdrop.tsx'
import { dragTo, endDrag, isDragging, press } from './drag.ts'
import { followSessions } from './follow.ts'
import { leaveTool, onKeyDown, onKeyUp } from './keys.ts'
import { TargetPicker } from './picker.tsx'
import { Hint, SecretsPanel } from './secrets-panel.tsx'
import { Selection } from './selection-view.tsx'
import { getShot, setShot, useShot } from './store.ts'
import { touch } from './to-main.ts'
import { Toolbar } from './toolbar.tsx'
import './shot.css'

/** The whole page of a screenshot overlay; empty while no screenshot is being taken. */
export function ShotOverlay() {
  useEffect(followSessions, [])
  useEffect(watchPointer, [])
  const armed = useShot(({ arm }) => arm !== undefined)
  return armed ? <Armed /> : <div className="shot-idle" />
}

const pointOf = ({ clientX: x, clientY: y }: PointerEvent): Point => ({ x, y })

function onPointerDown(event: PointerEvent) {
  if (event.button === 2) leaveTool()
  if (event.button !== 0) return
  // A note that is being written keeps its text: its field loses the focus.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
  event.preventDefault()
  if (!press(pointOf(event))) return
  try {
    event.currentTarget.setPointerCapture(event.pointerId)
  } catch {
    // The pointer is up again.
  }
}

function onPointerMove(event: PointerEvent) {
  if (isDragging()) {
    dragTo(pointOf(event), event.ctrlKey)
    return
  }
  const { tool, sel, hover } = getShot()
  if (tool !== 'select') return
  const zone = sel && handleAt(sel, pointOf(event))
  if (zone !== hover) setShot({ hover: zone })
}

function onDoubleClick() {
  const { tool, sel, mirrored } = getShot()
  if (tool === 'select' && sel && !mirrored) void doCopy()
}

/** What the user has marked and written is not thrown away because he was called to the telephone. */
const KEEP_MS = 10_000

function Armed() {
  const cursor = useShot(({ tool, dragging, hover }) => cursorFor(tool === 'select' && !dragging ? hover : undefined))
  const marked = useShot(({ layers }) => !layers.every(isAuto))
  useEffect(() => {
    if (!marked) return
    const timer = setInterval(touch, KEEP_MS)
    return () => clearInterval(timer)
  }, [marked])
  useEffect(() => {
    const signs = ['pointerdown', 'pointermove', 'keydown'] as const
    for (const sign of signs) addEventListener(sign, touch, true)
    addEventListener('keydown', onKeyDown)
    addEventListener('keyup', onKeyUp)
    return () => {
      for (const sign of signs) removeEventListener(sign, touch, true)
      removeEventListener('keydown', onKeyDown)
      removeEventListener('keyup', onKeyUp)
    }
  }, [])
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the frozen screen is drawn on, and its keys are the window's
    <div
      className="shot own-theme"
      style={{ cursor, ...themeVars(lastTheme()) }}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={endDrag}
      onPointerCancel={endDrag}
      onDoubleClick={onDoubleClick}
      onContextMenu={(event) => event.preventDefault()}
    >
      <Backdrop />
      <Shade />
      <Selection />
      <Hint />
      <SecretsPanel />
      <Toolbar />
      <TargetPicker />
    </div>
  )
}
