import type { GlobalAgentNews, GlobalAgentState, GlobalChat } from '#shared/assistant'

/** Answers what is new in each state since the one before: after a year the chats have thousands of messages. */
export function followChats(): (state: GlobalAgentState) => GlobalAgentNews {
  let told: readonly GlobalChat[] = []
  return ({ chats, ...state }) => {
    const changed = chats.flatMap((chat) => {
      const before = told.find(({ id }) => id === chat.id)
      if (before === chat) return []
      const { messages } = chat
      const same = messages.findIndex((message, at) => message !== before?.messages[at])
      const from = same < 0 ? messages.length : same
      return { ...chat, from, messages: messages.slice(from) }
    })
    told = chats
    return { ...state, changed, chatIds: chats.map(({ id }) => id) }
  }
}
