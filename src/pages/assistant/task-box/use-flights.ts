import { useEffect, useRef } from 'react'
import type { WorkspaceAgentEntry } from '#shared/assistant'
import { agentLabel } from '../flow/feeds.ts'
import { useYeltFlow, wsOrigin } from '../flow/packets.ts'

/** Older ones were sent before the box was there. */
const FRESH_MS = 15_000

/** Lets the tasks of the log fly from the box into their panes. */
export function useFlights(workspaceId: string, log: readonly WorkspaceAgentEntry[], visible: boolean): void {
  const seen = useRef(new Map<string, string>())
  useEffect(() => {
    const { setOrigin, spawn, apply, delivered } = useYeltFlow.getState()
    for (const entry of log) {
      if (entry.kind !== 'route') continue
      const { id, at, state, paneId, agent, created, text } = entry
      const before = seen.current.get(id)
      seen.current.set(id, state)
      if (state === before || !visible) continue
      const flight = wsOrigin(id)
      if (state === 'delivered') delivered(paneId)
      else if (state === 'failed') apply(flight, [{ type: 'settle', ok: false }])
      else if (!before && Date.now() - at < FRESH_MS) {
        setOrigin(wsOrigin(workspaceId))
        if (created) spawn(flight, paneId, workspaceId, `+ ${agentLabel(agent)}`)
        apply(flight, [{ type: 'prompt', paneId, workspaceId, text }])
      }
    }
  }, [workspaceId, log, visible])
}
