import { useMemo } from 'react'
import { create } from 'zustand'
import { knows, ofWindow, record } from '#pages/kit/system'
import { tellWhy } from '#pages/kit/ui'
import { changeChat, forgetTyped, takeBack, useChatMetas, useChatSessions, useThreads } from '#pages/model/chats'
import { closeSettingsAndFlush, setUiMode, useChromeStore, useSettingsOpen } from '#pages/model/modes'
import type { ChatMeta, EngineOptions } from '#shared/programs/chats'
import type { AgentPatch, AgentSpec, TeammateAgent } from '#shared/team/teammates'

/** The sections of an agent's screen. */
export type AgentPage = 'chat' | 'settings' | 'memory' | 'skills' | 'routines'

interface Agents {
  /** Pinned ones first, then by name. */
  agents: readonly TeammateAgent[]
  loaded: boolean
  /** The list only seems to be empty: nobody could read it. */
  failed?: boolean
  /** The main process has no agents. */
  unavailable: boolean
  activeId: string | null
  /** The form for a new agent is shown in the agent's place. */
  creating: boolean
  page: AgentPage
  /** The chat shown for each agent that was looked at. */
  activeChat: Readonly<Partial<Record<string, string | null>>>

  setAll(agents: readonly TeammateAgent[]): void
  select(id: string | null): void
  setPage(page: AgentPage): void
  startCreate(): void
  cancelCreate(): void
  /** Nothing when the main process refuses. */
  create(spec: AgentSpec): Promise<TeammateAgent | undefined>
  /** Answers the agent as it is stored; nothing when the main process refuses. */
  update(id: string, patch: AgentPatch): Promise<TeammateAgent | undefined>
  remove(id: string): Promise<void>
  pin(id: string, pinned: boolean): void

  openChat(agentId: string, chatId: string | null): void
  /**
   * Opens the new chat, which takes the options one after the other, and answers its id. Rejects with the reason when the main
   * process refuses.
   */
  newChat(agentId: string, options?: readonly EngineOptions[]): Promise<string | undefined>
  renameChat(chatId: string, title: string): void
  deleteChat(chatId: string): void
  markRead(chatId: string): void
}

const chatsOf = (metas: readonly ChatMeta[], agentId: string | undefined): ChatMeta[] =>
  metas
    .filter((meta) => meta.kind === 'agent' && meta.agentId === agentId)
    .toSorted((a, b) => b.updatedAt - a.updatedAt)

const findChat = (id: string) => useChatMetas.getState().metas.find((meta) => meta.id === id)

const showTeam = () => useChromeStore.getState().setAgentSurface('team')

/** Names what is typed in the agent's card, notes and routines. Without an agent: in the card of a new one. */
export const agentPlace = (id: string | undefined, form: string): string => `teammate:${id ?? ''}:${form}`

/** Its chats tell for themselves that they are gone. */
function forgetAgent(id: string): void {
  forgetTyped((place) => place.startsWith(agentPlace(id, '')))
  ofWindow.write(`yelto.agentChat.${id}`, null)
  useChatSessions.getState().forget(`agent:${id}`)
}

const keptAgent = ofWindow.read('yelto.activeAgent') || null

// The chat that is shown is loaded by its screen, so the start does not pay for it.
export const useAgents = create<Agents>()((set, get) => ({
  agents: [],
  loaded: false,
  unavailable: false,
  activeId: keptAgent,
  creating: false,
  page: 'chat',
  activeChat: keptAgent ? { [keptAgent]: ofWindow.read(`yelto.agentChat.${keptAgent}`) } : {},

  setAll(agents) {
    const isGone = (id: string) => !agents.some((agent) => agent.id === id)
    for (const { id } of get().agents) if (isGone(id)) forgetAgent(id)
    const { activeId } = get()
    const gone = !!activeId && isGone(activeId)
    if (gone) ofWindow.write('yelto.activeAgent', null)
    set({ agents, loaded: true, failed: false, activeId: gone ? null : activeId })
  },

  select(id) {
    showTeam()
    ofWindow.write('yelto.activeAgent', id)
    const { activeChat } = get()
    const known = id === null || activeChat[id]
    set({
      activeId: id,
      creating: false,
      page: 'chat',
      activeChat: known ? activeChat : { ...activeChat, [id]: ofWindow.read(`yelto.agentChat.${id}`) },
    })
  },

  setPage: (page) => set({ page }),

  startCreate() {
    showTeam()
    set({ creating: true })
  },

  cancelCreate: () => set({ creating: false }),

  async create(spec) {
    const agent = await yelto.agentCreate(spec).catch(tellWhy('Агент не создан'))
    if (!agent) return undefined
    // The list that holds it may have come before this answer.
    if (!get().agents.some(({ id }) => id === agent.id)) set({ agents: [...get().agents, agent] })
    get().select(agent.id)
    record('agent_created', { agent: agent.engine })
    return agent
  },

  async update(id, patch) {
    const before = get().agents.find((agent) => agent.id === id)
    const replace = (change: (agent: TeammateAgent) => TeammateAgent) =>
      set({ agents: get().agents.map((agent) => (agent.id === id ? change(agent) : agent)) })
    replace((agent) => ({ ...agent, ...patch }) as TeammateAgent)
    const stored = await yelto.agentUpdate(id, patch).catch(tellWhy('Агент не изменён'))
    if (!stored && before) replace(() => before)
    return stored ?? undefined
  },

  async remove(id) {
    const { agents, activeId, select } = get()
    set({ agents: agents.filter((agent) => agent.id !== id) })
    if (activeId === id) select(null)
    try {
      await yelto.agentDelete(id)
      forgetAgent(id)
    } catch (failure) {
      // The agent is still there with all that belongs to it.
      await loadAgents()
      tellWhy('Агент не удалён')(failure)
    }
  },

  pin: (id, pinned) => void get().update(id, { pinned }),

  openChat(agentId, chatId) {
    showTeam()
    ofWindow.write(`yelto.agentChat.${agentId}`, chatId)
    ofWindow.write('yelto.activeAgent', agentId)
    const activeChat = { ...get().activeChat, [agentId]: chatId }
    set({ activeId: agentId, creating: false, page: 'chat', activeChat })
    if (chatId) get().markRead(chatId)
  },

  async newChat(agentId, options = []) {
    const meta = await yelto.agentChatCreate(agentId)
    if (!meta) return undefined
    useChatMetas.getState().add(meta)
    // Before it opens: until then, what the user types goes on where he has begun it.
    for (const change of options) {
      if (Object.keys(change).length > 0) await useThreads.getState().setOptions(meta.id, change)
    }
    get().openChat(agentId, meta.id)
    record('agent_chat_created')
    return meta.id
  },

  renameChat(chatId, title) {
    const name = title.trim()
    if (name) changeChat(chatId, { title: name }, { title: name })
  },

  deleteChat(chatId) {
    const agentId = findChat(chatId)?.agentId
    useChatMetas.getState().remove(chatId)
    if (agentId && get().activeChat[agentId] === chatId) {
      get().openChat(agentId, chatsOf(useChatMetas.getState().metas, agentId)[0]?.id ?? null)
    }
    yelto.chatDelete(chatId).catch(takeBack)
  },

  markRead(chatId) {
    if (findChat(chatId)?.unread) changeChat(chatId, { unread: undefined }, { unread: false })
  },
}))

/** The newest first. */
export function useAgentChats(agentId: string): readonly ChatMeta[] {
  const metas = useChatMetas((store) => store.metas)
  return useMemo(() => chatsOf(metas, agentId), [metas, agentId])
}

function showAgents(): void {
  setUiMode('agent')
  if (useSettingsOpen.getState().open) void closeSettingsAndFlush()
}

/** Brings a chat of an agent into view, whatever the window shows. */
export function gotoAgentChat(agentId: string, chatId: string): void {
  showAgents()
  useAgents.getState().openChat(agentId, chatId)
}

/** Brings the routines of an agent into view, whatever the window shows. */
export function gotoRoutines(agentId: string): void {
  showAgents()
  useAgents.getState().select(agentId)
  useAgents.getState().setPage('routines')
}

/** After a failure the next change brings the whole list. */
const loadAgents = () =>
  yelto.agentsList().then(useAgents.getState().setAll, () => useAgents.setState({ loaded: true, failed: true }))

let end: (() => void) | undefined

/** Keeps the page's list in step with the main process. */
export function initAgents(): () => void {
  if (end) return end
  if (!knows('agentsList') || !knows('onAgentsChanged')) {
    useAgents.setState({ unavailable: true, loaded: true })
    return () => {}
  }
  void loadAgents()
  const unsubscribe = yelto.onAgentsChanged(useAgents.getState().setAll)
  end = () => {
    unsubscribe()
    end = undefined
  }
  return end
}
