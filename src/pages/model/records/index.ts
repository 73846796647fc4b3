export { recoverCodexPaneSessions } from './codex-recovery.ts'
export { isFreshPane, markPaneLaunched, noteFreshPane } from './fresh-panes.ts'
export {
  activePaneId,
  findPane,
  type PanePlace,
  patchPane,
  patchWorkspace,
  reuse,
  reuseUnchangedWorkspaces,
} from './records.ts'
export { newPaneGeom, normalizeWorkspaces, pruneMainCanvas, sameRect, syncTiledCanvas, withGeoms } from './repair.ts'
export { cleanCodexPaneTitle, codexPlaceholder, cutTitle, firstGrapheme, UUID_RE } from './titles.ts'
