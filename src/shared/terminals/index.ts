export type { PaneLaunch, PtyActivityEvent, PtyDataEvent, PtyExitEvent, PtySnapshot } from './events.ts'
export { CONPTY_DLL_BUILD, type ResizableTerminal, resizeForFullRepaint } from './full-repaint-resize.ts'
export { RESTORED_SEPARATOR, type SizedText, tagSnapshotSize, untagSnapshot } from './size-tag.ts'
export type { SpawnOptions } from './spawn-options.ts'
