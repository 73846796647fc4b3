import { tellWhy } from '#pages/kit/ui'
import { eraseSeq } from '#shared/programs/input-box'
import { startInputDrag } from '../support/input-drag.ts'
import { cellAt } from '../support/widget-inside.ts'
import { INPUT_DRAG_PRESS_MS, INPUT_DRAG_SLOP_PX } from './constants.ts'
import type { PaneCore } from './core.ts'
import { inputDrops } from './registries.ts'
import { ONLY_SHORT } from './sleep.ts'
import { wholeText } from './whole-text.ts'

/** Holding a press on the typed text picks it up, to be dropped on another terminal. Returns whether that goes on. */
export function dragInput(core: PaneCore): () => boolean {
  const { paneId, host, page, signal, widget, input, inputBox, debug } = core
  const { term } = widget
  let timer: ReturnType<typeof setTimeout> | undefined
  let press: PointerEvent | undefined
  let cancelDrag: (() => void) | undefined

  const clearPress = (): void => {
    clearTimeout(timer)
    press = undefined
  }
  core.onEnd(() => {
    clearPress()
    cancelDrag?.()
  })

  /** The cell under the pointer holds typed text. */
  const isOnText = (event: PointerEvent): boolean => {
    const { baseY, viewportY } = term.buffer.active
    const cell = baseY === viewportY ? cellAt(term, event) : undefined
    const row = cell && inputBox.region()?.rows.find(({ y }) => y === baseY + cell.row)
    return row !== undefined && cell !== undefined && cell.col >= row.start && cell.col < row.end
  }

  const eraseTyped = (text: string): void => {
    const region = inputBox.region()
    if (!region || inputBox.typedText() !== text) return
    input.sendInput(eraseSeq(region, 0, region.total))
    input.noteEdit()
  }

  const begin = (from: PointerEvent): void => {
    clearPress()
    const text = inputBox.typedText()
    if (!text.trim()) return
    const { clientX, clientY } = from
    // Ends the widget's own selection, and that of a program that reads the mouse. The pressed word may be drawn anew by now.
    host.dispatchEvent(new MouseEvent('mouseup', { bubbles: true, button: 0, clientX, clientY }))
    term.clearSelection()
    debug({ ev: 'input-drag-start', len: text.length, rows: inputBox.region()?.rows.length })
    cancelDrag = startInputDrag({
      sourcePaneId: paneId,
      text,
      x: clientX,
      y: clientY,
      canDrop: (target) => target !== paneId && inputDrops.has(target),
      async onDrop(target, copy) {
        const whole = await wholeText(paneId, text)
        const pane = inputDrops.get(target)
        // Closed since the pointer came over it: the text stays where it is.
        if (!pane) return
        // So does one that is only known in short.
        if (!whole) return tellWhy('Перенести не удалось')(ONLY_SHORT)
        if (!copy && whole.isInView) eraseTyped(text)
        pane.drop(whole.text)
        debug({ ev: 'input-drag-drop', to: target, copy, len: text.length })
        yelto.statsRecord('input_dragged', { copy, chars: text.length, agent: page.pane().agent })
      },
      onEnd() {
        cancelDrag = undefined
      },
    })
  }

  const early = { capture: true, signal }
  host.addEventListener(
    'pointerdown',
    (event) => {
      clearPress()
      const { button, shiftKey, ctrlKey, altKey, metaKey } = event
      if (button !== 0 || shiftKey || ctrlKey || altKey || metaKey || !isOnText(event)) return
      press = event
      timer = setTimeout(() => begin(event), INPUT_DRAG_PRESS_MS)
    },
    early,
  )
  addEventListener(
    'pointermove',
    ({ clientX, clientY }) => {
      if (!press) return
      const away = Math.max(Math.abs(clientX - press.clientX), Math.abs(clientY - press.clientY))
      if (away > INPUT_DRAG_SLOP_PX) clearPress()
    },
    early,
  )
  addEventListener('pointerup', clearPress, early)
  addEventListener('pointercancel', clearPress, early)

  return () => cancelDrag !== undefined
}
