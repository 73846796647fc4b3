import { isMacPlatform } from '#pages/kit/system'
import { moveSel, resizeSel } from '../selection.ts'
import { callOff, doCopy, openPicker } from './actions.ts'
import { dropSel } from './drag.ts'
import { runOcr } from './recognition.ts'
import { boundsOf, getShot, scaleOf, setShot } from './store.ts'
import { cancel, pushSel } from './to-main.ts'

const ARROWS = new Map([
  ['ArrowLeft', [-1, 0]],
  ['ArrowRight', [1, 0]],
  ['ArrowUp', [0, -1]],
  ['ArrowDown', [0, 1]],
] as const)
const arrowOf = (key: string) => ARROWS.get(key as 'ArrowUp')

const inTextField = ({ target }: Event): boolean => target instanceof HTMLInputElement
/** Whether the event comes from the picker, whose entries are chosen with the keys. */
const inPicker = ({ target }: Event): boolean => target instanceof Element && target.closest('.shot-picker') !== null

/** Leaves whatever the user is doing, one thing at a time; the session last. */
function stepBack(): void {
  const { pickerOpen, tool, sel } = getShot()
  if (pickerOpen) setShot({ pickerOpen: false })
  else leaveTool(tool, sel !== undefined)
}

/** Leaves what is under way, the tool, the selection or the session. The secondary button does only this, and keeps the picker open. */
export function leaveTool(tool = getShot().tool, hasSel = getShot().sel !== undefined): void {
  if (callOff()) return
  if (tool !== 'select') setShot({ tool: 'select' })
  else if (hasSel) dropSel()
  else cancel()
}

/** One pixel of the screen; with Shift the lower right corner goes alone. */
function nudge([x, y]: readonly [number, number], resize: boolean) {
  const state = getShot()
  // Taking the selection over would cost the other display its pins and their notes.
  if (!state.sel || state.mirrored || state.busy) return
  const { sx, sy } = scaleOf(state)
  const bounds = boundsOf(state)
  const by = [x / sx, y / sy] as const
  pushSel(resize ? resizeSel('se', state.sel, ...by, bounds) : moveSel(state.sel, ...by, bounds))
}

export function onKeyDown(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, shiftKey } = event
  if (!getShot().arm) return
  if (key === 'Escape') {
    event.preventDefault()
    if (event.repeat) return
    if (inTextField(event)) setShot({ editingPin: undefined })
    else stepBack()
    return
  }
  if (inTextField(event) || inPicker(event)) return
  const { sel, mirrored } = getShot()
  const arrow = arrowOf(key)
  if (key === 'Enter') {
    event.preventDefault()
    // Held for a moment too long, the key would confirm what the first press has only said.
    if (!sel || mirrored || event.repeat) return
    if (ctrlKey || (isMacPlatform() && metaKey)) void openPicker()
    else void doCopy()
  } else if (arrow && sel) {
    event.preventDefault()
    nudge(arrow, shiftKey)
  }
}

/** Once for the whole way that the key has moved the selection. */
export function onKeyUp(event: KeyboardEvent): void {
  const { arm, sel } = getShot()
  if (arm && sel && arrowOf(event.key) && !inTextField(event) && !inPicker(event)) runOcr()
}
