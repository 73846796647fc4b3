import { useEffect, useMemo, useState } from 'react'
import type { SessionListRow } from '#shared/programs/conversations'
import type { Workspace } from '#shared/window/state'
import { type ListScope, loadSessions, paneRootsOf, type SessionPrefs, sessionListKey } from '../store/lists.ts'
import { useSessionStore } from '../store/store.ts'

/** So long after its start a page is busy with its terminals, and a first list waits for an idle moment. */
const STARTING_MS = 6000
const IDLE_WAIT_MS = 2000

function loadSoon(scope: ListScope): (() => void) | undefined {
  const load = () => void loadSessions(scope)
  const known = sessionListKey(scope) in useSessionStore.getState().lists
  if (known || performance.now() >= STARTING_MS || !globalThis.requestIdleCallback) return void load()
  const wait = requestIdleCallback(load, { timeout: IDLE_WAIT_MS })
  return () => cancelIdleCallback(wait)
}

/** The list that the panel shows with these preferences. */
export function useSessionList(workspace: Workspace, { onlyHere, background }: SessionPrefs) {
  const { root } = workspace
  const roots = JSON.stringify(paneRootsOf(workspace))
  const scope = useMemo(
    (): ListScope => ({ root, all: !onlyHere, background, extraRoots: JSON.parse(roots) }),
    [root, onlyHere, background, roots],
  )
  const key = sessionListKey(scope)
  const withoutBackground = sessionListKey({ ...scope, background: false })
  const entry = useSessionStore(({ lists }) => lists[key])
  const loading = useSessionStore(({ listLoading }) => key in listLoading)
  const error = useSessionStore(({ listError }) => listError[key])
  const hiddenBackground = useSessionStore(({ lists }) => lists[withoutBackground]?.hiddenBackground ?? 0)
  const links = useSessionStore((store) => store.links)
  const epoch = useSessionStore((store) => store.listsEpoch)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new epoch asks for the list again
  useEffect(() => loadSoon(scope), [scope, epoch])

  const [frozen, setFrozen] = useState<{ key: string; sessions?: SessionListRow[] }>()
  const sessions = frozen?.key === key ? frozen.sessions : entry?.sessions
  // A link is newer than the list: a row must not lead back to the program that its pane has just left.
  const rows = useMemo(
    () =>
      (sessions ?? []).map((row) => {
        const link = links[row.conversationId]
        return link ? { ...row, links: link.links, lastLaunch: link.lastLaunch } : row
      }),
    [sessions, links],
  )

  return {
    key,
    entry,
    rows,
    loading,
    error,
    hiddenBackground,
    /** Keeps the rows as they are, so that none moves away under the pointer. */
    freeze: () => setFrozen({ key, sessions }),
    thaw: () => setFrozen(undefined),
    /** What the user asked for is shown also under the pointer. */
    async refresh() {
      await loadSessions(scope, true)
      setFrozen(undefined)
    },
  }
}

export type ShownList = ReturnType<typeof useSessionList>
