import { type ReactNode, useEffect, useState } from 'react'
import { Badge, Button, EmptyState, Progress, tip, useClock } from '#pages/kit/ui'
import { openChat, SwitchOnButton, useCommunity, useIsSwitchedOff } from '#pages/model/community'
import { ScreenActions } from '#pages/model/headers'
import { SignInHint } from '#pages/online/account'
import type { RtStatus } from '#shared/online/community'
import { CONNECTING, useIsOnline, useObstacle } from '../connection.tsx'
import { Conversation } from '../conversation/conversation.tsx'
import { CreateDialog } from '../dialogs/create-dialog.tsx'
import { Directory } from '../dialogs/directory.tsx'
import { NickSetup } from '../dialogs/nick-setup.tsx'
import { ProfileDialog } from '../dialogs/profile-dialog.tsx'
import { RoomView } from '../rooms/room-view.tsx'
import { faceOf } from '../texts.ts'
import { ChatList } from './chat-list.tsx'
import { PeopleOnline } from './people.tsx'
import './messenger.css'

interface ShellProps {
  /** Shown in the head when given. */
  state?: RtStatus['state']
  onProfile?(): void
  children: ReactNode
}

function Shell({ state, onProfile, children }: ShellProps) {
  const me = useCommunity((community) => community.me)
  return (
    <main className="messenger backdrop" data-key-region>
      <ScreenActions>
        {state && (
          <Badge tone={state === 'online' ? 'run' : undefined}>{state === 'online' ? 'в сети' : 'нет связи'}</Badge>
        )}
        {me?.nick && onProfile && (
          <Button kind="quiet" className="messenger-me" onClick={onProfile} {...tip('Профиль')}>
            <span aria-hidden>{faceOf(me)}</span>
            <span className="talk-name">@{me.nick}</span>
          </Button>
        )}
      </ScreenActions>
      {children}
    </main>
  )
}

const INVITATION = 'Войдите в аккаунт YeltoCode — и общайтесь с теми, кто сейчас тоже ждёт своих агентов.'

function RetryButton() {
  const { retryInMs = 0 } = useCommunity((community) => community.status)
  const statusAt = useCommunity((community) => community.statusAt)
  useClock(1000)
  const left = Math.ceil((statusAt + retryInMs - Date.now()) / 1000)
  return (
    <Button onClick={() => void yelto.rtReconnect()}>{left > 0 ? `Повторить (через ${left} с)` : 'Повторить'}</Button>
  )
}

function Disconnected() {
  const { state, reason } = useCommunity((community) => community.status)
  const isSwitchedOff = useIsSwitchedOff()
  return (
    <EmptyState
      picture="🐝"
      title="Чат йелткодеров"
      actions={isSwitchedOff ? <SwitchOnButton /> : state === 'offline' && <RetryButton />}
    >
      <span role="status">
        {state === 'signin' ? (
          <SignInHint>{INVITATION}</SignInHint>
        ) : isSwitchedOff ? (
          'Сообщество выключено в настройках.'
        ) : (
          reason || CONNECTING
        )}
      </span>
    </EmptyState>
  )
}

const DIALOGS = { create: CreateDialog, directory: Directory, profile: ProfileDialog }

function Chats() {
  const state = useCommunity(({ status }) => status.state)
  const activeChat = useCommunity((community) => community.activeChat)
  const chat = useCommunity(({ chats }) => chats[activeChat])
  const isOnline = useIsOnline()
  const [dialog, setDialog] = useState<keyof typeof DIALOGS>()
  const Dialog = dialog && DIALOGS[dialog]

  useEffect(() => {
    if (isOnline && activeChat && !useCommunity.getState().msgs[activeChat]) void openChat(activeChat)
  }, [isOnline, activeChat])

  return (
    <Shell state={state} onProfile={() => setDialog('profile')}>
      <div className="messenger-columns">
        <ChatList onCreate={() => setDialog('create')} onDirectory={() => setDialog('directory')} />
        {!activeChat ? (
          <Progress>Открываем чат…</Progress>
        ) : !chat ? (
          <EmptyState title="Выберите чат слева">Или найдите новый в каталоге.</EmptyState>
        ) : chat.kind === 'room' ? (
          <RoomView chat={chat} />
        ) : (
          <Conversation chat={chat} />
        )}
        <PeopleOnline />
      </div>
      {Dialog && <Dialog onClose={() => setDialog(undefined)} />}
    </Shell>
  )
}

/** The screen of all chats. */
export function MessengerView() {
  const obstacle = useObstacle()
  switch (obstacle) {
    case 'no-service':
      return (
        <Shell>
          <EmptyState>Чат появится после обновления приложения.</EmptyState>
        </Shell>
      )
    case 'no-connection':
      return (
        <Shell>
          <Disconnected />
        </Shell>
      )
    case 'no-nick':
      return (
        <Shell>
          <NickSetup />
        </Shell>
      )
    default:
      return <Chats />
  }
}
