import { join } from 'node:path'
import { noWorkspaces } from '#main/base/platform/testing'
import { ChatManager, type ChatManagerDeps, profileChatStorage } from '#main/programs/chats'
import { createConversations } from '#main/programs/conversations'
import { sessionRegistry } from '#main/programs/sessions'
import type { ChatEvent } from '#shared/programs/chats'
import type { AppSettings } from '#shared/programs/settings'

interface ChatsPlace {
  home: string
  settings: AppSettings
  modelUrl: string
  /** The way of the chats' programs, where it is another than straight to the model. */
  netPlan?: ChatManagerDeps['netPlan']
}

/** The application's chats with the real programs, as they are after a start. They allow all that an agent asks for. */
export function startChats({ home, settings, modelUrl, netPlan }: ChatsPlace) {
  const conversations = createConversations({
    sessionsDir: join(home, '.yeltocode', 'sessions'),
    settings: { current: () => settings },
    state: noWorkspaces,
    adapters: sessionRegistry,
    isPaneAlive: () => false,
    isLimitLine: () => false,
    inChats: async () => [],
  })
  const connection = {
    env: {
      YELTO_OPENCODE_PROVIDER: 'compatible',
      YELTO_OPENCODE_MODEL: 'own',
      YELTO_OPENCODE_BASE_URL: modelUrl,
    },
    model: 'compatible/own',
  }
  const events: ChatEvent[] = []
  const manager = new ChatManager({
    storage: profileChatStorage,
    settings: () => settings,
    netPlan: netPlan ?? (async ({ engine }) => (engine === 'opencode' ? connection : { env: {} })),
    handoff: conversations.handoff,
    broadcast(...[channel, event]) {
      if (channel !== 'chat:event') return
      events.push(event)
      if (event.type !== 'permission.request') return
      setImmediate(() => manager.permission(event.chatId, event.requestId, { behavior: 'allow' }))
    },
    attention() {},
    attentionDrop() {},
  })
  return {
    manager,
    events,
    ends: () => events.flatMap((event) => (event.type === 'turn.end' ? [event] : [])),
    async close(graceMs = 5000) {
      await manager.dispose(graceMs)
      await conversations.flushLinks()
    },
  }
}
