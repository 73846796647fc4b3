export { findPane, type PanePlace } from '#shared/window/state'
export { recoverCodexPaneSessions } from './codex-recovery.ts'
export {
  activePaneId,
  patchPane,
  patchWorkspace,
  reuse,
  reuseUnchangedWorkspaces,
} from './records.ts'
export { newPaneGeom, normalizeWorkspaces, pruneMainCanvas, sameRect, syncTiledCanvas, withGeoms } from './repair.ts'
export { cleanCodexPaneTitle, codexPlaceholder, cutTitle, firstGrapheme, UUID_RE } from './titles.ts'
