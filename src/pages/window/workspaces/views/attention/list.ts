import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { isPopoutWindow } from '#pages/kit/system'
import { gotoThread } from '#pages/model/chats'
import { setUiMode, showCodeScreen } from '#pages/model/modes'
import { findPane } from '#pages/model/records'
import { useAgentStatusStore } from '#pages/model/statuses'
import { gotoAgentChat, gotoRoutines } from '#pages/model/teammates'
import { gotoPane, useStore } from '#pages/model/workspaces'
import type { AttentionItem } from '#shared/programs/harness'

/** What the main process sends along when the user presses a system notice has no id. */
export type AttentionTarget = Pick<AttentionItem, 'kind' | 'refId' | 'agentId' | 'workspaceId'> & { id?: string }

interface AttentionList {
  items: readonly AttentionItem[]
  /** False until the first list arrived. */
  loaded: boolean
  setAll(items: readonly AttentionItem[]): void
  ack(id: string): void
  clear(): void
}

export const useAttention = create<AttentionList>()((set) => ({
  items: [],
  loaded: false,
  setAll: (items) => set({ items, loaded: true }),
  ack(id) {
    set(({ items }) => ({ items: items.map((item) => (item.id === id ? { ...item, seen: true } : item)) }))
    // The main process sends the new list to every window; without its answer the item comes back unseen.
    yelto.attentionAck(id).catch(() => {})
  },
  clear: () => set({ items: [] }),
}))

/** Tells of something that is over; the other items wait for the user. */
export const isNotice = ({ reason }: AttentionItem): boolean => reason === 'done' || reason === 'error'

type Statuses = ReturnType<typeof useAgentStatusStore.getState>['statuses']

/** Of a chat or a phone, say, or an offer to an agent at rest: what agents in panes ask, their statuses tell. */
export const isOtherAttention = ({ kind, refId }: AttentionItem, statuses: Statuses): boolean =>
  kind !== 'pane' || statuses[refId]?.status !== 'waiting'

export function useOtherAttention(): AttentionItem[] {
  const statuses = useAgentStatusStore((store) => store.statuses)
  return useAttention(useShallow(({ items }) => items.filter((item) => isOtherAttention(item, statuses))))
}

let end: (() => void) | undefined

/** Keeps the page's list in step with the main process. */
export function initAttention(): () => void {
  if (end) return end
  const { attentionList, onAttentionChanged } = yelto
  if (!attentionList || !onAttentionChanged) return () => {}
  const take = (items: unknown): void => {
    if (Array.isArray(items)) useAttention.getState().setAll(items as AttentionItem[])
  }
  // A change that comes before the first answer is newer than it.
  let changed = false
  const unsubscribe = onAttentionChanged((items) => {
    changed = true
    take(items)
  })
  attentionList().then(
    (items) => {
      if (!changed) take(items)
    },
    // The next change brings the whole list.
    () => {},
  )
  end = () => {
    unsubscribe()
    end = undefined
  }
  return end
}

/** Marks an item seen, or all that are about the same place, and leads there. */
export function gotoAttention({ id, kind, refId, agentId, workspaceId }: AttentionTarget): void {
  const { items, ack } = useAttention.getState()
  const about = items.filter((item) => item.kind === kind && item.refId === refId)
  for (const each of id ? [id] : about.map((item) => item.id)) ack(each)
  if (kind === 'pane') {
    // The mode is that of the main window, also at its next start.
    if (!isPopoutWindow()) setUiMode('code')
    const home = workspaceId ?? findPane(useStore.getState().workspaces, refId)?.workspace.id
    if (home) gotoPane(home, refId)
  } else if (isPopoutWindow()) yelto.notifyActivate('', { kind, id: refId, agentId, workspaceId })
  else if (agentId && kind === 'routine') gotoRoutines(agentId)
  else if (agentId) gotoAgentChat(agentId, refId)
  else if (refId) gotoThread(refId)
  else {
    // A task that could not be prepared has no chat. It stands on the board.
    showCodeScreen()
    useStore.getState().openDashboard()
  }
}
