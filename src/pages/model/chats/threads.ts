import { create } from 'zustand'
import { holdWindow, ofWindow, record } from '#pages/kit/system'
import { closeSettingsAndFlush, setUiMode, useSettingsOpen } from '#pages/model/modes'
import type { ChatMeta, ChatPatch, ThreadSpec } from '#shared/programs/chats'
import { isExecutorChat } from '#shared/team/executor'
import { changeChat, initChatMetas, takeBack, useChatMetas } from './metas.ts'
import { useChatSessions } from './sessions.ts'

interface Threads {
  threads: readonly ChatMeta[]
  activeId: string | null
  loaded: boolean
  /** The list only seems to be empty: nobody could read it. */
  failed?: boolean
  unavailable: boolean
  /** Takes the chats of every kind. */
  setAll(metas: readonly ChatMeta[]): void
  setActive(id: string | null): void
  /** Opens the new thread and answers its id. Rejects with the reason when the main process refuses. */
  create(spec: ThreadSpec): Promise<string | undefined>
  rename(id: string, title: string): void
  pin(id: string, pinned: boolean): void
  remove(id: string): void
  markRead(id: string): void
  /** A failure becomes the chat's last error. */
  setOptions(id: string, patch: Pick<ChatPatch, 'engine' | 'model' | 'effort' | 'permissionMode'>): Promise<void>
}

/** Named even when the record lacks them: a merge must clear what was cleared. */
const optionsOf = ({ model, effort, permissionMode }: ChatMeta) => ({ model, effort, permissionMode })

export const useThreads = create<Threads>()((set, get) => ({
  threads: [],
  activeId: ofWindow.read('yelto.activeThread') || null,
  loaded: false,
  unavailable: false,

  setAll(metas) {
    const before = get().threads
    const threads = metas.filter(({ kind }) => kind === 'thread')
    set({ threads, loaded: true, failed: false })
    const { activeId, setActive } = get()
    const isIn = (list: readonly ChatMeta[]) => list.some(({ id }) => id === activeId)
    // After a start the chats of tasks in the background come some seconds later than the others.
    const mayCome = !!activeId && isExecutorChat(activeId) && !isIn(before)
    if (activeId && !isIn(threads) && !mayCome) setActive(null)
  },

  setActive(id) {
    ofWindow.write('yelto.activeThread', id)
    set({ activeId: id })
    if (!id) return
    void useChatSessions.getState().open(id)
    get().markRead(id)
  },

  async create(spec) {
    const meta = await yelto.threadCreate({ ...spec })
    if (!meta) return undefined
    useChatMetas.getState().add(meta)
    get().setActive(meta.id)
    record('thread_created', { mode: spec.workspaceId ? 'workspace' : 'free' })
    return meta.id
  },

  rename: (id, title) => changeChat(id, { title: title.trim() }, { title: title.trim() }),

  pin: (id, pinned) => changeChat(id, { pinned: pinned || undefined }, { pinned }),

  remove(id) {
    useChatMetas.getState().remove(id)
    yelto.chatDelete(id).catch(takeBack)
  },

  markRead(id) {
    if (get().threads.find((thread) => thread.id === id)?.unread)
      changeChat(id, { unread: undefined }, { unread: false })
  },

  async setOptions(id, patch) {
    const { setError, dropNotes } = useChatSessions.getState()
    setError(id)
    if (patch.engine) dropNotes(id)
    // At once: a message that is sent before the answer takes the options along, and must not take these back.
    if (!patch.engine) useChatMetas.getState().patch(id, patch)
    const meta = await yelto.chatUpdate(id, patch).catch((failure) => setError(id, failure))
    // The user may have chosen something else meanwhile, which holds.
    if (!meta) return takeBack()
    useChatMetas.getState().patch(id, { ...meta, ...optionsOf(meta) })
    useChatSessions.setState(({ views, metas }) => {
      const view = views[id]
      return {
        // The model that the former program named means nothing to the new one.
        views: view && patch.engine ? { ...views, [id]: { ...view, model: meta.model } } : views,
        metas: metas[id] ? { ...metas, [id]: meta } : metas,
      }
    })
    const { model, effort, permissionMode, engine } = patch
    record('thread_options_changed', { model, effort, mode: permissionMode ?? engine })
  },
}))

export const useActiveThread = (): ChatMeta | undefined =>
  useThreads(({ threads, activeId }) => threads.find(({ id }) => id === activeId))

export const threadTitle = ({ title }: Pick<ChatMeta, 'title'>): string => title.trim() || 'Новый тред'

/** Brings a thread into view, whatever the window shows. */
export function gotoThread(id: string): void {
  setUiMode('chat')
  if (useSettingsOpen.getState().open) void closeSettingsAndFlush()
  useThreads.getState().setActive(id)
}

let end: (() => void) | undefined

/** The agent of one may have left something running, which ends with the application: that only the main process knows. */
const hasChats = () => useChatMetas.getState().metas.length > 0

/** Follows the list of chats. The remembered thread is loaded by its screen, so the start does not pay for it. */
export function initThreads(): () => void {
  if (end) return end
  function synchronise() {
    const { metas, loaded, unavailable, failed } = useChatMetas.getState()
    // An empty list would also take the remembered thread away.
    const isUnread = failed && metas.length === 0
    if (unavailable || isUnread) useThreads.setState({ unavailable, failed: isUnread, loaded: true })
    else if (loaded) useThreads.getState().setAll(metas)
  }
  const ends = [initChatMetas(), useChatMetas.subscribe(synchronise), holdWindow(hasChats)]
  synchronise()
  end = () => {
    for (const stop of ends) stop()
    end = undefined
  }
  return end
}
