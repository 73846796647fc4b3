export {
  comboFromEvent,
  comboFromMouse,
  endsCombo,
  hasCommandModifier,
  isMouseCombo,
  isTypingKey,
  normalizeCombo,
  platformDefault,
} from '#shared/keys'
export { fromAccelerator, toAccelerator } from './accelerator.ts'
export { HOTKEY_ACTIONS, HOTKEY_GROUPS, type HotkeyAction, type HotkeyActionId, hotkeyAction } from './actions.ts'
export { hotkeyCaptureActive, setHotkeyCapture } from './capture.ts'
export { comboHint, formatCombo } from './display.ts'
export { isAltGrText, watchKeyboardLayout } from './keyboard-layout.ts'
export { hotkeyConflicts, hotkeyFor, isHotkeyCustom, resolveHotkeyMap } from './resolve.ts'
