import { type FormEvent, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { IconButton, tip } from '#pages/kit/ui'
import { useChromeStore } from '#pages/model/modes'
import { useStore } from '#pages/model/workspaces'
import type { GlobalChat } from '#shared/assistant'
import { mayDeleteChat } from '../may-delete-chat.ts'
import { globalAction, isAtWork, useGlobalAgentStore } from './store.ts'
import './global.css'

const TITLE_MAX = 100
const TASKS_LOST = 'Ждущие задачи не уйдут, а об отданных YeltoAgent уже не расскажет.'

/** Leads to the agent that all workspaces share. */
export function GlobalAgentEntry() {
  const isOpen = useStore(({ screen }) => screen === 'global-agent')
  // In the other modes the window shows something else.
  const active = useChromeStore(({ mode }) => mode === 'code') && isOpen
  return (
    <button
      type="button"
      className="sidebar-entry"
      aria-current={active ? 'page' : undefined}
      onClick={() => useStore.getState().openGlobalAgent()}
      {...tip('Задачи для всех воркспейсов')}
    >
      <Icon name="prompt" />
      <span>Общий YeltoAgent</span>
    </button>
  )
}

/** Stands in the place of the workspaces while the agent's screen is open. */
export function SidebarGlobalAgent() {
  const open = useStore(({ screen }) => screen === 'global-agent')
  const { chats, createChat } = useGlobalAgentStore()
  const [renaming, setRenaming] = useState<string>()
  if (!open) return null
  return (
    <div className="global-chats">
      <button type="button" className="sidebar-entry" onClick={createChat}>
        <Icon name="plus" />
        <span>Новый чат</span>
      </button>
      {chats.length > 0 && <h2>Ваши чаты</h2>}
      <ul>
        {chats.map((chat) => (
          <li key={chat.id}>
            {renaming === chat.id ? (
              <RenameForm chat={chat} onEnd={() => setRenaming(undefined)} />
            ) : (
              <ChatRow chat={chat} onRename={() => setRenaming(chat.id)} />
            )}
          </li>
        ))}
      </ul>
      <button type="button" className="sidebar-entry" onClick={useStore.getState().openDashboard}>
        <Icon name="folder" />
        <span>Все воркспейсы</span>
      </button>
    </div>
  )
}

function ChatRow({ chat, onRename }: { chat: GlobalChat; onRename(): void }) {
  const { activeId, busy, select } = useGlobalAgentStore()
  const { id, title } = chat
  return (
    <>
      <button
        type="button"
        className="sidebar-entry"
        aria-current={id === activeId ? 'page' : undefined}
        onClick={() => select(id)}
        {...tip(title)}
      >
        <Icon name="prompt" />
        <span>{title}</span>
        {isAtWork(chat, busy) && <i className="global-dot" />}
      </button>
      <span className="global-chat-tools">
        <IconButton
          icon="edit"
          label="Переименовать чат"
          aria-label={`Переименовать чат «${title}»`}
          onClick={onRename}
        />
        <IconButton
          icon="trash"
          label="Удалить чат"
          aria-label={`Удалить чат «${title}»`}
          onClick={() =>
            globalAction(async () => {
              const losses = isAtWork(chat, busy) ? TASKS_LOST : ''
              if (await mayDeleteChat(title, chat.messages, losses)) await yelto.yeltGlobalRemove(id)
            })
          }
        />
      </span>
    </>
  )
}

function RenameForm({ chat, onEnd }: { chat: GlobalChat; onEnd(): void }) {
  const [title, setTitle] = useState(chat.title)
  function submit(event: FormEvent) {
    event.preventDefault()
    void globalAction(() => yelto.yeltGlobalRename(chat.id, title))
    onEnd()
  }
  return (
    <form onSubmit={submit}>
      <input
        className="ui-input"
        aria-label="Название чата"
        maxLength={TITLE_MAX}
        // biome-ignore lint/a11y/noAutofocus: the user asked to type here
        autoFocus
        value={title}
        onChange={({ target }) => setTitle(target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Escape') return
          event.stopPropagation()
          onEnd()
        }}
      />
      <IconButton icon="check" label="Сохранить название" type="submit" />
    </form>
  )
}
