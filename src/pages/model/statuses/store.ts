import { create } from 'zustand'
import { holdWindow } from '#pages/kit/system'
import { useStore } from '#pages/model/workspaces'
import { without } from '#shared/base'
import { type AgentStatus, type AgentStatusEvent, START_QUESTION } from '#shared/programs/harness'
import { isTerminalKind } from '#shared/window/state'

interface AgentStatusStore {
  statuses: Readonly<Record<string, AgentStatusEvent>>
  /** When the panes last turned idle; lost with the page. */
  finishedAt: Readonly<Record<string, number>>
  /** What panes will do by themselves that stand still now, as at their limit. */
  plans: Readonly<Record<string, string>>
  apply(event: AgentStatusEvent): void
  applyAll(events: readonly AgentStatusEvent[]): void
  clear(paneId: string): void
}

export const useAgentStatusStore = create<AgentStatusStore>()((set, get) => ({
  statuses: {},
  finishedAt: {},
  plans: {},
  apply: (event) => {
    const { paneId, status, ts = Date.now() } = event
    // The pane's program only begins now: it has not finished anything.
    if (event.event === START_QUESTION && status === 'idle') return get().clear(paneId)
    set((store) => {
      const last = store.statuses[paneId]
      const repeats = last?.status === status && last.error === event.error
      if (repeats && !event.completion && event.event !== 'UserPromptSubmit') return store
      const statuses = { ...store.statuses, [paneId]: event }
      const finishes = status === 'idle' && last?.status !== 'idle'
      return finishes ? { statuses, finishedAt: { ...store.finishedAt, [paneId]: ts } } : { statuses }
    })
  },
  applyAll: (events) =>
    set({ statuses: Object.fromEntries(events.map((event) => [event.paneId, event])), finishedAt: {} }),
  clear: (paneId) =>
    set((store) => {
      if (!(paneId in store.statuses) && !(paneId in store.finishedAt)) return store
      return { statuses: without(store.statuses, paneId), finishedAt: without(store.finishedAt, paneId) }
    }),
}))

/** The pane's agent asks something. One whose turn has failed waits too, and takes any text. */
export function asksUser(paneId: string): boolean {
  const { status, error } = useAgentStatusStore.getState().statuses[paneId] ?? {}
  return status === 'waiting' && !error
}

/** Whether another program in the pane would cut its agent off. */
export const isInTurn = (paneId: string): boolean =>
  asksUser(paneId) || useAgentStatusStore.getState().statuses[paneId]?.status === 'working'

/** Its agent may be at work, or the user's own program, and end with the application: what runs, the main process knows. */
const hasTerminal = () =>
  useStore
    .getState()
    .workspaces.some(({ archived, panes }) => !archived && panes.some(({ agent }) => isTerminalKind(agent)))

/** Follows the agents of all panes; the returned function ends it. */
export function initAgentStatuses(): () => void {
  const { apply, applyAll, clear } = useAgentStatusStore.getState()
  const ends = [yelto.onAgentStatus(apply), yelto.onPtyExit(({ paneId }) => clear(paneId)), holdWindow(hasTerminal)]
  yelto.agentStatuses().then(applyAll, (error) => console.error('[agents] статусы не получены:', error))
  return () => {
    for (const end of ends) end?.()
  }
}

export const usePaneStatus = (paneId: string): AgentStatus | undefined =>
  useAgentStatusStore(({ statuses }) => statuses[paneId]?.status)

/** The user is asked something before the pane's program starts. */
export const useAsksToStart = (paneId: string): boolean =>
  useAgentStatusStore(({ statuses }) => statuses[paneId]?.event === START_QUESTION)

export const usePaneFinishedAt = (paneId: string): number | undefined =>
  useAgentStatusStore(({ finishedAt }) => finishedAt[paneId])
