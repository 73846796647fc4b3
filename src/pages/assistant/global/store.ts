import { create } from 'zustand'
import { knows, ofWindow } from '#pages/kit/system'
import type { GlobalAgentState, GlobalChat } from '#shared/assistant'
import { messageOf } from '#shared/base'

interface GlobalAgentStore extends GlobalAgentState {
  loaded: boolean
  activeId?: string
  /** The last failure of this page. */
  error?: string
  select(id: string): void
  createChat(): Promise<void>
  clearError(): void
}

export const useGlobalAgentStore = create<GlobalAgentStore>()((set, get) => ({
  chats: [],
  busy: [],
  contextChars: {},
  loaded: false,
  activeId: ofWindow.read('yelto.globalAgent.chat') ?? undefined,
  select(id) {
    ofWindow.write('yelto.globalAgent.chat', id)
    set({ activeId: id })
  },
  createChat: () =>
    globalAction(async () => {
      const chat = await yelto.yeltGlobalCreate()
      if (chat) get().select(chat.id)
    }),
  clearError: () => set({ error: undefined }),
}))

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

export const isAtWork = ({ id, tasks }: GlobalChat, busy: readonly string[]): boolean =>
  busy.includes(id) || tasks.some(isPending)

function take({ chats, busy, contextChars, saveError }: GlobalAgentState): void {
  const { activeId } = useGlobalAgentStore.getState()
  const active = chats.find(({ id }) => id === activeId) ?? chats[0]
  useGlobalAgentStore.setState({ chats, busy, contextChars, saveError, loaded: true, activeId: active?.id })
}

/** Mirrors the main process's state; what it pushes is newer than the first answer. */
export function connectGlobalAgent(): () => void {
  if (!knows('yeltGlobalGet')) return () => {}
  let connected = true
  let pushed = false
  const stop = yelto.onYeltGlobal((state) => {
    pushed = true
    take(state)
  })
  yelto.yeltGlobalGet().then(
    (state) => connected && !pushed && take(state),
    (error) => connected && useGlobalAgentStore.setState({ loaded: true, error: messageOf(error) }),
  )
  return () => {
    connected = false
    stop?.()
  }
}
