import { Button, EmptyState } from '#pages/kit/ui'
import { useChatSessions } from '#pages/model/chats'

/** In the place of a chat's messages, which could not be read. Its input says why. */
export const NotRead = ({ chatId }: { chatId: string }) => (
  <EmptyState
    title="Беседа не прочитана"
    actions={<Button onClick={() => void useChatSessions.getState().open(chatId)}>Повторить</Button>}
  >
    Это не значит, что она пуста. Причина указана у поля ввода.
  </EmptyState>
)
