import { useLayoutEffect, useRef, useState } from 'react'
import {
  AIMED_CLICKS_ONLY,
  type Anchor,
  arrowKeys,
  FIRST_CLICK_ONLY,
  IconButton,
  LabelEditor,
  Menu,
  type MenuEntry,
  tip,
} from '#pages/kit/ui'
import { useThreads } from '#pages/model/chats'
import { useAgents } from '#pages/model/teammates'
import { StatusDot } from '#pages/team/chats'
import type { ChatMeta } from '#shared/programs/chats'
import { plainText } from '#shared/programs/markdown'
import { newChat } from '../new-chat.ts'

const walkTabs = arrowKeys({ grid: true })

interface ChatTabProps {
  chat: ChatMeta
  on: boolean
}

function ChatTab({ chat, on }: ChatTabProps) {
  const { id, agentId = '', unread, routineRunId, pinned } = chat
  const lastText = chat.lastText && plainText(chat.lastText)
  const title = chat.title || 'Новый чат'
  const tab = useRef<HTMLButtonElement>(null)
  const [menuAt, setMenuAt] = useState<Anchor>()
  const [renaming, setRenaming] = useState(false)
  const { openChat, renameChat, deleteChat } = useAgents.getState()

  useLayoutEffect(() => {
    if (on) tab.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [on])

  const pinning: MenuEntry = {
    label: pinned ? 'Открепить' : 'Закрепить',
    icon: 'pin',
    run: () => useThreads.getState().pin(id, !pinned),
  }
  const entries: MenuEntry[] = [
    { label: 'Переименовать', icon: 'edit', run: () => setRenaming(true) },
    // Only those of routines are removed some time after they were read.
    ...(routineRunId ? [pinning] : []),
    'separator',
    {
      label: 'Удалить чат',
      icon: 'trash',
      danger: true,
      confirm: 'Точно удалить? Журнал беседы исчезнет',
      run: () => deleteChat(id),
    },
  ]

  if (renaming) {
    return (
      <LabelEditor
        className="chat-tab-name"
        value={title}
        onSubmit={(name) => renameChat(id, name)}
        onEnd={() => setRenaming(false)}
        onEndKey={() => setTimeout(() => tab.current?.focus())}
      />
    )
  }
  return (
    <>
      <button
        ref={tab}
        type="button"
        className="chat-tab"
        aria-current={on}
        data-unread={unread}
        onClick={() => openChat(agentId, id)}
        onDoubleClick={() => setRenaming(true)}
        onContextMenu={({ clientX: x, clientY: y }) => setMenuAt({ x, y })}
        // The newest stands first: a turn that begins or ends moves them.
        {...AIMED_CLICKS_ONLY}
        {...tip(lastText ? `${title}\n${lastText}` : title)}
      >
        <StatusDot thread={chat} />
        <span>{title}</span>
      </button>
      {menuAt && <Menu at={menuAt} label="Действия с чатом" entries={entries} onClose={() => setMenuAt(undefined)} />}
    </>
  )
}

interface ChatTabsProps {
  agentId: string
  chats: readonly ChatMeta[]
  shownId: string | undefined
}

export const ChatTabs = ({ agentId, chats, shownId }: ChatTabsProps) => (
  <nav className="chat-tabs" aria-label="Чаты" onKeyDown={walkTabs}>
    <div
      className="chat-tabs-row"
      onWheel={({ currentTarget, deltaX, deltaY }) => {
        if (!deltaX) currentTarget.scrollLeft += deltaY
      }}
    >
      {chats.map((chat) => (
        <ChatTab key={chat.id} chat={chat} on={chat.id === shownId} />
      ))}
    </div>
    <IconButton
      icon="plus"
      size={14}
      label="Новый чат с агентом"
      aria-label="Новый чат"
      onClick={() => void newChat(agentId)}
      {...FIRST_CLICK_ONLY}
    />
  </nav>
)
