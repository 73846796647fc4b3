import { lazyView } from '#pages/kit/ui'
import { initChatEvents, initThreads, shareChatInputs } from '#pages/model/chats'
import { setUiMode } from '#pages/model/modes'
import type { PagePart } from '#pages/model/parts'

export const chatsPart: PagePart = {
  screens: { chat: lazyView(async () => (await import('./screens/chat-view.tsx')).ChatView) },
  sidebarSections: {
    threads: {
      order: 10,
      shownIn: ['chat'],
      View: lazyView(async () => (await import('./sidebar/sidebar-threads.tsx')).SidebarThreads),
    },
  },
  actions: { 'mode-code': () => setUiMode('code'), 'mode-chat': () => setUiMode('chat') },
  watchers: { chatEvents: initChatEvents, threads: initThreads, chatInputs: shareChatInputs },
}
