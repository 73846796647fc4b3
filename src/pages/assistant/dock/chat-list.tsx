import { Button, IconButton, Spinner, tip } from '#pages/kit/ui'
import { plural } from '#shared/base'
import { mayDeleteChat } from '../may-delete-chat.ts'
import { chatTitle, type YeltChat } from './chats.ts'
import { useYeltChat } from './store.ts'
import { fmtWhen } from './texts.ts'

function about({ updatedAt, messages }: YeltChat): string {
  const count = messages.filter(({ kind }) => kind === 'user' || kind === 'agent').length
  const size = count ? `${count} ${plural(count, 'сообщение', 'сообщения', 'сообщений')}` : 'пусто'
  return `${fmtWhen(updatedAt, Date.now())} · ${size}`
}

export function ChatList() {
  const { chats, activeChatId, run, newChat, openChat, deleteChat } = useYeltChat()
  return (
    <div className="yelt-chats">
      <Button icon="plus" onClick={newChat}>
        Новый чат
      </Button>
      <ul>
        {chats
          .toSorted((a, b) => b.updatedAt - a.updatedAt)
          .map((chat) => {
            const busy = run?.chatId === chat.id && run.busy
            return (
              <li key={chat.id}>
                <button
                  type="button"
                  className="yelt-chat"
                  data-active={chat.id === activeChatId || undefined}
                  onClick={() => openChat(chat.id)}
                  {...tip(chatTitle(chat))}
                >
                  <span>
                    {busy && <Spinner />} {chatTitle(chat)}
                  </span>
                  <small>{about(chat)}</small>
                </button>
                <IconButton
                  icon="trash"
                  aria-label="Удалить чат"
                  label={busy ? 'Чат занят: YeltoAgent ещё работает' : 'Удалить чат'}
                  disabled={busy}
                  onClick={async () => (await mayDeleteChat(chatTitle(chat), chat.messages)) && deleteChat(chat.id)}
                />
              </li>
            )
          })}
      </ul>
    </div>
  )
}
