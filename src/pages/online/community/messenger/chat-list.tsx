import { useDeferredValue, useMemo, useState } from 'react'
import { AIMED_CLICKS_ONLY, Badge, Button, IconButton, TextInput, VirtualList } from '#pages/kit/ui'
import { chatTitle, openChat, useCommunity } from '#pages/model/community'
import type { CommunityChat } from '#shared/online/community'
import { Face } from '../face.tsx'
import { chatFace, countText, findChats, KIND_LABEL, lastLine, time, unreadIn } from '../texts.ts'
import { OnlineStrip } from './people.tsx'

const ROW_HEIGHT = 52

interface Props {
  onCreate(): void
  onDirectory(): void
}

export function ChatList({ onCreate, onDirectory }: Props) {
  const chats = useCommunity((community) => community.chats)
  const profiles = useCommunity((community) => community.profiles)
  const activeChat = useCommunity((community) => community.activeChat)
  const [filter, setFilter] = useState('')
  const words = useDeferredValue(filter)
  const found = useMemo(() => findChats(chats, words, profiles), [chats, words, profiles])
  return (
    <section className="messenger-chats" aria-label="Чаты">
      <div className="messenger-search">
        <TextInput label="Поиск чатов" placeholder="Поиск чатов" value={filter} onChange={setFilter} />
        <IconButton icon="plus" label="Создать группу, канал или комнату" aria-label="Создать" onClick={onCreate} />
      </div>
      <Button icon="compass" kind="link" className="messenger-directory" onClick={onDirectory}>
        Каталог открытых групп и комнат
      </Button>
      <OnlineStrip />
      {/* A new message moves its chat up, and what is meant for one person must not reach another. */}
      <VirtualList items={found} keyOf={({ id }) => id} rowHeight={ROW_HEIGHT} {...AIMED_CLICKS_ONLY}>
        {(chat) => <ChatRow chat={chat} active={chat.id === activeChat} onClick={() => void openChat(chat.id)} />}
      </VirtualList>
    </section>
  )
}

function ChatRow({ chat, active, onClick }: { chat: CommunityChat; active: boolean; onClick(): void }) {
  const { kind, peer, last, muted } = chat
  const face = useCommunity(({ profiles }) => chatFace(chat, profiles))
  const title = useCommunity(({ profiles }) => chatTitle(chat, profiles))
  const line = useCommunity(({ me, profiles }) => lastLine(chat, me?.id, profiles))
  const status = useCommunity(({ presence }) => (peer ? presence[peer]?.status : undefined))
  const unread = unreadIn(chat)
  return (
    <button type="button" className="ui-item talk-chat" aria-current={active || undefined} onClick={onClick}>
      <Face emoji={face} status={status} />
      <span className="ui-item-text">
        <span>
          <b className="talk-name">{title}</b>
          {kind !== 'dm' && <small> {KIND_LABEL[kind]}</small>}
        </span>
        <small>{line || ' '}</small>
      </span>
      <span className="ui-item-aside">
        {last && time(last.at)}
        {unread > 0 && <Badge tone={kind === 'public' || muted ? undefined : 'accent'}>{countText(unread)}</Badge>}
      </span>
    </button>
  )
}
