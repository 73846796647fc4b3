import type { ExtensionWorkspaceEvent } from '#shared/library/items'
import type { LoadedState } from '#shared/window/state'

export interface KnownWorkspace {
  id: string
  name: string
  root: string
}

/** The open workspaces, as far as extensions may hear of them. */
export interface KnownWorkspaces {
  active: KnownWorkspace | undefined
  all: readonly KnownWorkspace[]
}

export const NO_WORKSPACES: KnownWorkspaces = { active: undefined, all: [] }

export function workspacesIn({ workspaces, activeWorkspaceId }: LoadedState): KnownWorkspaces {
  const all = workspaces.map(({ id, name, root }) => ({ id, name, root }))
  return { active: all.find(({ id }) => id === activeWorkspaceId), all }
}

/** What an extension hears that may know of the workspaces which `isGranted` admits. */
export function workspaceEvents(
  before: KnownWorkspaces,
  now: KnownWorkspaces,
  isGranted: (root: string) => boolean,
): ExtensionWorkspaceEvent[] {
  const missingIn = (others: KnownWorkspaces) => (workspace: KnownWorkspace) =>
    isGranted(workspace.root) && !others.all.some(({ id }) => id === workspace.id)
  const opened = now.all.filter(missingIn(before)).map((workspace) => ({ type: 'opened', workspace }) as const)
  const closed = before.all.filter(missingIn(now)).map((workspace) => ({ type: 'closed', workspace }) as const)
  if (before.active?.id === now.active?.id) return [...opened, ...closed]
  const workspace = now.active && isGranted(now.active.root) ? now.active : null
  return [...opened, ...closed, { type: 'selected', workspace }]
}
