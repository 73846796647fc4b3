import { watchHeldKeys } from './held.ts'
import { watchPresses } from './home.ts'
import { watchTyping } from './typing.ts'
import { watchDisabled } from './waiting.ts'

export { watchHeldKeys } from './held.ts'
export {
  bringsText,
  enterHome,
  expectHome,
  focusActivePane,
  giveBack,
  homePane,
  isForPane,
  leadHome,
  noteOpener,
  runCommand,
  takeEarlyText,
  takeHome,
} from './home.ts'
export {
  isInField,
  KEEPS_KEYBOARD,
  KEEPS_PRESS,
  TAKES_LETTERS,
  TEXT_FIELDS,
  WAITS_FOR_AGENT,
  YIELDS_KEYBOARD,
  yieldingBar,
} from './marks.ts'
export {
  afterWriting,
  endTyping,
  endWriting,
  isModifier,
  isPressingKeys,
  isSettled,
  isTyping,
  isWriting,
  settle,
} from './typing.ts'
export { endWaiting, giveKeyboardTo } from './waiting.ts'

/** The one owner of the keyboard in a window; the returned function ends it. */
export function watchKeyboard(): () => void {
  const watching = new AbortController()
  watchHeldKeys(watching.signal)
  watchTyping(watching.signal)
  watchDisabled(watching.signal)
  watchPresses(watching.signal)
  return () => watching.abort()
}
