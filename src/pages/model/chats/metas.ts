import { create } from 'zustand'
import { knows } from '#pages/kit/system'
import type { ChatMeta, ChatPatch } from '#shared/programs/chats'

interface ChatMetas {
  /** Chats of every kind: the pinned ones, then the newest. */
  metas: readonly ChatMeta[]
  loaded: boolean
  /** The main process has no chats. */
  unavailable: boolean
  setAll(metas: readonly ChatMeta[]): void
  patch(id: string, fields: Partial<ChatMeta>): void
  add(meta: ChatMeta): void
  remove(id: string): void
}

export const useChatMetas = create<ChatMetas>()((set, get) => ({
  metas: [],
  loaded: false,
  unavailable: false,
  setAll: (metas) => set({ metas, loaded: true }),
  patch: (id, fields) => set({ metas: get().metas.map((meta) => (meta.id === id ? { ...meta, ...fields } : meta)) }),
  add(meta) {
    // The list that holds a new chat may come before the answer that made it.
    if (!get().metas.some(({ id }) => id === meta.id)) set({ metas: [meta, ...get().metas] })
  },
  remove: (id) => set({ metas: get().metas.filter((meta) => meta.id !== id) }),
}))

/** The next list from the main process takes back what it has refused. */
export const leaveToNextList = (): void => {}

/** Shows a change at once, and asks for it. */
export function changeChat(id: string, shown: Partial<ChatMeta>, patch: ChatPatch): void {
  useChatMetas.getState().patch(id, shown)
  yelto.chatUpdate(id, patch).catch(leaveToNextList)
}

let end: (() => void) | undefined

/** Keeps the page's list in step with the main process. */
export function initChatMetas(): () => void {
  if (end) return end
  if (!knows('chatsList') || !knows('onChatsChanged')) {
    useChatMetas.setState({ unavailable: true, loaded: true })
    return () => {}
  }
  const { setAll } = useChatMetas.getState()
  // After a failure the next change brings the whole list.
  yelto.chatsList().then(setAll, () => useChatMetas.setState({ loaded: true }))
  const unsubscribe = yelto.onChatsChanged(setAll)
  end = () => {
    unsubscribe()
    end = undefined
  }
  return end
}
