export {
  comboFromEvent,
  comboFromMouse,
  endsCombo,
  hasCommandModifier,
  isMouseCombo,
  isTypingKey,
  normalizeCombo,
  platformDefault,
} from '#shared/window/keys'
export { fromAccelerator, toAccelerator } from './accelerator.ts'
export { HOTKEY_ACTIONS, HOTKEY_GROUPS, type HotkeyAction, hotkeyAction, type PageActionId } from './actions.ts'
export { consume, hotkeyCaptureActive, setHotkeyCapture } from './capture.ts'
export { comboHint, formatCombo } from './display.ts'
export { isAltGrText, watchKeyboardLayout } from './keyboard-layout.ts'
export {
  type Bindings,
  hotkeyConflicts,
  hotkeyFor,
  isForMainWindow,
  isHotkeyCustom,
  resolveHotkeyMap,
} from './resolve.ts'
