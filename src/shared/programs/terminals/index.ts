export type { Delivered } from './delivered.ts'
export type {
  PaneLaunch,
  PaneNotes,
  ProgramEnd,
  PtyActivityEvent,
  PtyDataEvent,
  PtyExitEvent,
  PtySnapshot,
} from './events.ts'
export { changeHistoryDepth } from './history-depth.ts'
export { isMultiplexer } from './multiplexer.ts'
export { limitOutputCost } from './output-limits.ts'
export { outputText } from './output-text.ts'
export { nextParseStep } from './parse-step.ts'
export { speedUpPlainText } from './plain-print.ts'
export { CONPTY_DLL_BUILD, resizeForFullRepaint, resizeTerminal } from './resize.ts'
export { READS_LINE, shellAsks } from './shell-question.ts'
export { RESTORED_SEPARATOR, tagSnapshotSize, untagSnapshot } from './size-tag.ts'
export type { SpawnOptions } from './spawn-options.ts'
export { isTimingWarning } from './timing-warning.ts'
export { clicks, isTypedByHuman, STOP_KEYS, turnsWheel, typesText } from './typed-input.ts'
export {
  asWritten,
  BEGUN,
  behindQueued,
  emptyTyped,
  feedTyped,
  followedBy,
  isBareKey,
  isPicturePath,
  type LeftInput,
  notForShell,
  PASTE_END,
  PASTE_START,
  type PaneDraft,
  picturePaths,
  type Refused,
  showsMoreBefore,
  showsPicture,
  showsShortened,
  showsWords,
  type TypedState,
  typedPreview,
  wakesPane,
  wholeDraft,
  withPastes,
} from './typed-state.ts'
