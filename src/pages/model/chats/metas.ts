import { create } from 'zustand'
import { endWriting } from '#pages/kit/keyboard'
import { knows } from '#pages/kit/system'
import type { ChatMeta, ChatPatch } from '#shared/programs/chats'

interface ChatMetas {
  /** Chats of every kind: the pinned ones, then the newest. */
  metas: readonly ChatMeta[]
  loaded: boolean
  /** The list only seems to be empty: nobody could read it. */
  failed?: boolean
  /** The main process has no chats. */
  unavailable: boolean
  setAll(metas: readonly ChatMeta[]): void
  /** Some are new or have changed. */
  take(changed: readonly ChatMeta[]): void
  patch(id: string, fields: Partial<ChatMeta>): void
  /** The user has made it here, and it opens now. */
  add(meta: ChatMeta): void
  remove(...ids: string[]): void
}

const inOrder = (a: ChatMeta, b: ChatMeta) => Number(!a.pinned) - Number(!b.pinned) || b.updatedAt - a.updatedAt

export const useChatMetas = create<ChatMetas>()((set, get) => ({
  metas: [],
  loaded: false,
  unavailable: false,
  setAll: (metas) => set({ metas: [...metas].sort(inOrder), loaded: true, failed: false }),
  take(changed) {
    const ids = new Set(changed.map(({ id }) => id))
    get().setAll([...changed, ...get().metas.filter(({ id }) => !ids.has(id))])
  },
  patch: (id, fields) => set({ metas: get().metas.map((meta) => (meta.id === id ? { ...meta, ...fields } : meta)) }),
  add(meta) {
    // What he has typed since he asked for it was meant for it, and so is the rest.
    endWriting()
    // The list that holds a new chat may come before the answer that made it.
    if (!get().metas.some(({ id }) => id === meta.id)) set({ metas: [meta, ...get().metas] })
  },
  remove: (...ids) => set({ metas: get().metas.filter(({ id }) => !ids.includes(id)) }),
}))

let hasList = false

async function loadMetas(): Promise<void> {
  const metas = await yelto.chatsList().catch(() => undefined)
  hasList ||= metas !== undefined
  if (metas) useChatMetas.getState().setAll(metas)
  else useChatMetas.setState({ loaded: true, failed: true })
}

/** The list of the main process takes back what it has refused. */
export const takeBack = (): void => void loadMetas()

/** Shows a change at once, and asks for it. */
export function changeChat(id: string, shown: Partial<ChatMeta>, patch: ChatPatch): void {
  useChatMetas.getState().patch(id, shown)
  yelto.chatUpdate(id, patch).catch(takeBack)
}

let end: (() => void) | undefined

/** Keeps the page's list in step with the main process. */
export function initChatMetas(): () => void {
  if (end) return end
  if (!knows('chatsList') || !knows('onChatsChanged')) {
    useChatMetas.setState({ unavailable: true, loaded: true })
    return () => {}
  }
  const { take, remove } = useChatMetas.getState()
  void loadMetas()
  const ends = [
    yelto.onChatsChanged((changed) => {
      if (hasList) take(changed)
      // What comes before the first list is in it. When that has failed, it is asked for again.
      else if (useChatMetas.getState().loaded) void loadMetas()
    }),
    yelto.onChatsGone((ids) => remove(...ids)),
  ]
  end = () => {
    for (const stop of ends) stop()
    end = undefined
  }
  return end
}
