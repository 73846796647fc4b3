import { knows } from '#pages/kit/system'
import { statusMarksUse, useStore, type WorkspaceStore } from '#pages/model/workspaces'
import type { AgentStatusEvent } from '#shared/programs/harness'

/** What the choice of panes on the automatic main canvas depends on. */
const CANVAS_DEPENDS_ON = [
  'mainCanvasAuto',
  'mainCanvasAutoCount',
  'paneUsedAt',
  'mainCanvasAutoHidden',
  'workspaces',
  'poppedOut',
] as const satisfies (keyof WorkspaceStore)[]

/** Notes which panes the user works in, and keeps the automatic main canvas in step with that. */
export function initPaneUsage(): () => void {
  const { markPaneUsed, syncMainCanvasAuto } = useStore.getState()
  const lastStatus = new Map<string, AgentStatusEvent['status']>()
  let seeded = false
  let known: ReadonlySet<string> | undefined
  let before: WorkspaceStore | undefined

  const seed = async () => {
    if (seeded || !knows('agentStatuses')) return
    seeded = true
    for (const record of await yelto.agentStatuses()) {
      const { paneId, status, event, ts, completion } = record
      if (!lastStatus.has(paneId)) lastStatus.set(paneId, status)
      if (ts && event !== 'Heuristic' && !completion?.heuristic) markPaneUsed(paneId, { ts })
    }
  }

  const follow = (now: WorkspaceStore) => {
    if (!now.loaded) return
    // The marks of the saved state order the panes as well, only less freshly.
    seed().catch(() => {})
    const last = before
    before = now
    if (last?.workspaces !== now.workspaces) {
      const panes = new Set(now.workspaces.flatMap(({ panes }) => panes.map(({ id }) => id)))
      const fresh = known ? [...panes].filter((id) => !known?.has(id)) : []
      known = panes
      for (const id of fresh) markPaneUsed(id, { force: true })
    }
    if (!last || CANVAS_DEPENDS_ON.some((key) => last[key] !== now[key])) syncMainCanvasAuto()
  }

  const ends = [
    yelto.onAgentStatus((event) => {
      const { paneId, status, ts } = event
      const previous = lastStatus.get(paneId)
      lastStatus.set(paneId, status)
      if (statusMarksUse(event, previous)) markPaneUsed(paneId, { ts })
    }),
    yelto.onPtyExit(({ paneId }) => lastStatus.delete(paneId)),
    useStore.subscribe(follow),
  ]
  follow(useStore.getState())
  return () => {
    for (const end of ends) end?.()
  }
}
