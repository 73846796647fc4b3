import { isForMainWindow } from '#pages/kit/hotkeys'
import { isMacPlatform } from '#pages/kit/system'
import { harnessOf } from '#shared/programs/harness'
import type { PaneCore } from './core.ts'
import { isKeyPress, type KeyAction, keyAction } from './keys.ts'
import { nativeSequence } from './native-keys.ts'
import type { TextField } from './text-field.ts'

/** Puts the pane's own keys in front of the widget's. */
export function takeKeys(core: PaneCore, field: TextField): void {
  const { paneId, page, widget, input, inputBox, clipboard } = core
  const { term } = widget

  /** The program draws its whole screen anew after a change of size; the widget keeps its own. */
  const repaint = (): void => {
    const { cols, rows } = term
    if (rows < 3) return
    yelto.ptyResize(paneId, cols, rows - 1)
    requestAnimationFrame(() => yelto.ptyResize(paneId, term.cols, term.rows))
  }

  /** Whether the pane has taken the key; else the widget gets it. */
  const run = (action: KeyAction): boolean => {
    switch (action.do) {
      case 'feed':
        term.input(action.data, true)
        return true
      case 'type':
        if (action.text === ' ') field.countSpace(action.counts ? 'dirSp' : 'modSp')
        input.typeKey(action.text, action)
        return true
      case 'replace':
        term.clearSelection()
        input.typeKey(core.sleep.takesInput ? action.text : action.erase + action.text)
        input.noteEdit()
        return true
      case 'paste':
        clipboard.doPaste(action.source)
        return true
      case 'copy': {
        const copied = clipboard.doCopy()
        if (copied && !action.keep) term.clearSelection()
        return copied || action.keep
      }
      case 'cut':
        clipboard.cut(action.erase)
        return true
      case 'select': {
        const before = term.getSelection()
        inputBox.selectInputLine()
        if (isMacPlatform() || inputBox.runsAgent() || term.getSelection() !== before) return true
        // Nothing to select, or selected already: QEMU, picocom and screen are commanded by this key.
        term.clearSelection()
        return false
      }
      case 'search':
        core.search.open()
        return true
      case 'nothing':
        return true
      default:
        return false
    }
  }

  term.attachCustomKeyEventHandler((event) => {
    const pane = page.pane()
    const mac = isMacPlatform()
    const action = keyAction(event, {
      mac,
      agent: pane.agent,
      harness: harnessOf(pane),
      composing: field.composing,
      hasSelection: () => term.hasSelection(),
      hasInputLine: () => inputBox.region() !== undefined,
      inProgram: () => term.buffer.active.type === 'alternate' && !inputBox.runsAgent(),
      isForMainWindow: (event) => isForMainWindow(page.settings(), event),
      eraseSelection: inputBox.selectionEraseSeq,
    })
    input.noteCtrlEnter(action.do === 'ctrlEnter')
    if (action.do === 'repaint') repaint()
    if (action.do === 'repaint' || action.do === 'window') return false
    if (!run(action)) {
      const data = isKeyPress(event, field.composing) && nativeSequence(event, mac)
      if (!data) return true
      term.input(data, true)
    }
    event.preventDefault()
    return false
  })
}
