import { create } from 'zustand'
import { knows, ofWindow } from '#pages/kit/system'
import { setTyped, typedIn } from '#pages/model/chats'
import { type GlobalAgentNews, type GlobalAgentState, type GlobalChat, owesAnswer } from '#shared/assistant'
import { messageOf } from '#shared/base'

/** Where the user types into a chat, or before there is one; it waits for him while he looks at another screen. */
export const placeOf = (chatId = 'new'): string => `global:${chatId}`

interface GlobalAgentStore extends GlobalAgentState {
  loaded: boolean
  activeId?: string
  /** The last failure of this page. */
  error?: string
  select(id: string): void
  createChat(): Promise<void>
  clearError(): void
}

export const useGlobalAgentStore = create<GlobalAgentStore>()((set) => ({
  chats: [],
  busy: [],
  contextChars: {},
  loaded: false,
  activeId: ofWindow.read('yelto.globalAgent.chat') ?? undefined,
  select(id) {
    ofWindow.write('yelto.globalAgent.chat', id)
    set({ activeId: id })
  },
  createChat: () => globalAction(startChat),
  clearError: () => set({ error: undefined }),
}))

/** The new chat is on screen from now on, and has what was typed before there was one. Answers its id. */
export async function startChat(): Promise<string> {
  const { id } = await yelto.yeltGlobalCreate()
  useGlobalAgentStore.getState().select(id)
  setTyped(placeOf(id), typedIn(placeOf()))
  setTyped(placeOf(), '')
  return id
}

/** Asks the main process; a failure goes to the banner. Answers whether it succeeded. */
export async function globalAction(action: () => Promise<unknown> | undefined): Promise<void> {
  useGlobalAgentStore.getState().clearError()
  try {
    await action()
  } catch (error) {
    useGlobalAgentStore.setState({ error: messageOf(error) })
  }
}

export const isPending = ({ state }: GlobalChat['tasks'][number]): boolean => state === 'queued' || state === 'running'

export const isAtWork = (chat: GlobalChat, busy: readonly string[]): boolean =>
  owesAnswer(chat, busy) || chat.tasks.some(isPending)

function take({ chats, busy, contextChars, saveError }: GlobalAgentState): void {
  const { activeId } = useGlobalAgentStore.getState()
  const active = chats.find(({ id }) => id === activeId) ?? chats[0]
  useGlobalAgentStore.setState({ chats, busy, contextChars, saveError, loaded: true, activeId: active?.id })
}

/** The chats after the news; nothing when the page lacks what came before. */
function withNews(chats: readonly GlobalChat[], { changed, chatIds }: GlobalAgentNews): GlobalChat[] | undefined {
  const next = chatIds.map((id): GlobalChat | undefined => {
    const known = chats.find((chat) => chat.id === id)
    const change = changed.find((chat) => chat.id === id)
    if (!change) return known
    const { from, messages, ...chat } = change
    const before = known?.messages.slice(0, from) ?? []
    return before.length === from ? { ...chat, messages: [...before, ...messages] } : undefined
  })
  return next.every((chat) => chat !== undefined) ? next : undefined
}

/** Mirrors the main process's state. */
export function connectGlobalAgent(): () => void {
  if (!knows('yeltGlobalGet')) return () => {}
  let connected = true
  let loading = false
  let isStale = false

  async function load() {
    loading = true
    isStale = false
    try {
      const state = await yelto.yeltGlobalGet()
      if (connected) take(state)
    } catch (error) {
      if (connected) useGlobalAgentStore.setState({ loaded: true, error: messageOf(error) })
    }
    loading = false
    if (connected && isStale) await load()
  }
  const stop = yelto.onYeltGlobal((news) => {
    const chats = loading ? undefined : withNews(useGlobalAgentStore.getState().chats, news)
    if (chats) take({ ...news, chats })
    // News that come while the whole is on its way may be older or newer than that.
    else if (loading) isStale = true
    else void load()
  })
  void load()
  return () => {
    connected = false
    stop?.()
  }
}
