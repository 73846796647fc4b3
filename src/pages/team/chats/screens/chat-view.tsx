import { EmptyState } from '#pages/kit/ui'
import { useActiveThread, useThreads } from '#pages/model/chats'
import { ChatHome } from './chat-home.tsx'
import { ThreadScreen } from './thread-screen.tsx'
import './screens.css'

export function ChatView() {
  const unavailable = useThreads((store) => store.unavailable)
  const loaded = useThreads((store) => store.loaded)
  const thread = useActiveThread()
  if (unavailable) {
    return (
      <EmptyState icon="claude" title="Чат появится после обновления приложения">
        Этот экран уже новый, а мост к агенту — ещё старый. Перезапустите YeltoCode из свежей сборки: треды поверх
        воркспейса заработают.
      </EmptyState>
    )
  }
  return thread ? <ThreadScreen key={thread.id} thread={thread} /> : <ChatHome loaded={loaded} />
}
