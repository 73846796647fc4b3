import { createContext, useContext } from 'react'

/** Whether the workspace around a view is on screen: visited workspaces stay mounted while hidden. */
export const WorkspaceVisibility = createContext(true)

export const useWorkspaceVisible = (): boolean => useContext(WorkspaceVisibility)
