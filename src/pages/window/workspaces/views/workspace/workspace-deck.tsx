import { useState } from 'react'
import { useStore } from '#pages/model/workspaces'
import { WorkspaceView } from './workspace-view.tsx'

interface WorkspaceDeckProps {
  /** The workspace on screen, if one is. */
  activeId: string | undefined
  poppedOut: readonly string[]
}

const NOBODY: ReadonlySet<string> = new Set()

/**
 * Keeps every workspace that was opened mounted, and shows the active one. One that comes back from a window of its own was
 * opened there, and its panes may still have something to give to their programs.
 */
export function WorkspaceDeck({ activeId, poppedOut }: WorkspaceDeckProps) {
  const workspaces = useStore((state) => state.workspaces)
  const available = workspaces.filter(({ id, archived }) => !archived && !poppedOut.includes(id))
  const [visited, setVisited] = useState(NOBODY)
  const [away, setAway] = useState(poppedOut)
  if (away !== poppedOut) setAway(poppedOut)

  const next = available.filter(({ id }) => visited.has(id) || id === activeId || away.includes(id))
  if (next.length !== visited.size || next.some(({ id }) => !visited.has(id))) {
    setVisited(new Set(next.map(({ id }) => id)))
  }
  return next.map((workspace) => (
    <WorkspaceView key={workspace.id} workspace={workspace} visible={workspace.id === activeId} />
  ))
}
