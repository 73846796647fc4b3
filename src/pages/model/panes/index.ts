export { hasOwnBar, isNative, kindOf, PANE_KINDS } from './kinds.ts'
export { usePaneShown, useWorkspaceVisible, WorkspaceVisibility } from './visibility.ts'
