import { useMemo } from 'react'
import { shownWorkspaceId, useStore } from '#pages/model/workspaces'
import type { AttachmentRoot } from '#shared/library/items'
import type { Workspace } from '#shared/window/state'

const hasFolder = ({ root }: Workspace): boolean => root.trim() !== ''

/** The folders of all workspaces, archived ones too. The same list until one of them changes. */
export function useProjectRoots(): readonly AttachmentRoot[] {
  const key = useStore(({ workspaces }) =>
    JSON.stringify(workspaces.filter(hasFolder).map(({ id, name, root }) => ({ id, name, root }))),
  )
  return useMemo(() => JSON.parse(key), [key])
}

/** Where something can be installed. */
export function useProjects(): readonly Workspace[] {
  const workspaces = useStore((store) => store.workspaces)
  return useMemo(() => workspaces.filter((workspace) => !workspace.archived && hasFolder(workspace)), [workspaces])
}

/** The project to offer first. */
export const firstProject = (projects: readonly Workspace[]): string | undefined =>
  (projects.find(({ id }) => id === shownWorkspaceId()) ?? projects[0])?.id
