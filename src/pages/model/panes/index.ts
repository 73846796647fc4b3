export { hasOwnBar, isNative, kindOf, OFFERED_KINDS, PANE_KINDS, QUICK_KINDS } from './kinds.ts'
export { usePaneShown, useWorkspaceVisible, WorkspaceVisibility } from './visibility.ts'
