import { useEffect, useMemo, useState } from 'react'
import { isPopoutWindow } from '#pages/kit/system'
import { Button, EmptyState, RichPicker } from '#pages/kit/ui'
import { chatTitle, LOBBY_CHAT, openChat, SwitchOnButton, useCommunity, useIsSwitchedOff } from '#pages/model/community'
import { showCodeScreen } from '#pages/model/modes'
import { useWorkspaceVisible } from '#pages/model/panes'
import { useStore } from '#pages/model/workspaces'
import { SignInHint } from '#pages/online/account'
import type { CommunityChat } from '#shared/online/community'
import { CONNECTING, useIsOnline, useObstacle } from '../connection.tsx'
import { Conversation } from '../conversation/conversation.tsx'
import { NickSetup } from '../dialogs/nick-setup.tsx'
import { countText, inOrder, unreadIn } from '../texts.ts'

const HINTS: Readonly<Record<CommunityChat['kind'], string>> = {
  public: 'общий чат',
  dm: 'личные',
  group: 'группа',
  channel: 'канал',
  room: 'комната',
}

const iconOf = ({ emoji, kind }: CommunityChat) => emoji || (kind === 'dm' ? '💬' : '#')

function ChatPicker({ chat, onChange }: { chat: string; onChange(chat: string): void }) {
  const chats = useCommunity((community) => community.chats)
  const profiles = useCommunity((community) => community.profiles)
  const options = useMemo(
    () =>
      inOrder(chats).map((each) => ({
        value: each.id,
        label: chatTitle(each, profiles),
        hint: HINTS[each.kind],
        icon: iconOf(each),
        badge: unreadIn(each) && countText(unreadIn(each)),
      })),
    [chats, profiles],
  )
  return <RichPicker ariaLabel="Чат" value={chat} options={options} onChange={onChange} empty="Йелткодеры" />
}

function Disconnected() {
  const { state, reason } = useCommunity((community) => community.status)
  const isSwitchedOff = useIsSwitchedOff()
  if (state === 'signin') {
    return (
      <EmptyState>
        <SignInHint>Войдите в аккаунт YeltoCode, чтобы общаться.</SignInHint>
      </EmptyState>
    )
  }
  if (!isSwitchedOff) return <EmptyState>{reason || CONNECTING}</EmptyState>
  return <EmptyState actions={<SwitchOnButton />}>Сообщество выключено в настройках.</EmptyState>
}

function UsersTab() {
  const [chatId, setChatId] = useState(() => useCommunity.getState().activeChat || LOBBY_CHAT)
  const chat = useCommunity(({ chats }) => chats[chatId])
  const obstacle = useObstacle()
  const isOnline = useIsOnline()
  const isVisible = useWorkspaceVisible()

  useEffect(() => {
    if (isOnline && isVisible) void openChat(chatId)
  }, [isOnline, isVisible, chatId])

  function chooseNick() {
    void openChat(chatId)
    showCodeScreen()
    useStore.getState().openMessenger()
  }

  switch (obstacle) {
    case 'no-service':
      return <EmptyState>Чат появится после обновления приложения.</EmptyState>
    case 'no-connection':
      return <Disconnected />
    case 'no-nick':
      // Only the main window has the screen that asks for it.
      if (isPopoutWindow()) return <NickSetup />
      return (
        <EmptyState
          actions={
            <Button kind="primary" onClick={chooseNick}>
              Выбрать ник
            </Button>
          }
        >
          Выберите ник — один раз.
        </EmptyState>
      )
    default:
      return (
        <div className="community-chat">
          <ChatPicker chat={chatId} onChange={setChatId} />
          {chat ? <Conversation chat={chat} /> : <EmptyState>Чат не найден</EmptyState>}
        </div>
      )
  }
}

/** One chat at a time, in a pane or the dock. The last user's chat is closed to the next one. */
export const ChatTab = () => <UsersTab key={useCommunity(({ me }) => me?.id)} />
