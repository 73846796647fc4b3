import { memo, useRef, useState } from 'react'
import { openFolder } from '#pages/kit/links'
import { ActionRow, Badge, IconButton, LabelEditor, type MenuEntry, RowSlot, Spinner } from '#pages/kit/ui'
import { threadTitle, useThreads } from '#pages/model/chats'
import type { ChatMeta } from '#shared/programs/chats'
import { plainText } from '#shared/programs/markdown'
import { StatusDot } from '../status-dot.tsx'
import { removeQuestion } from './texts.ts'

function Slot({ status, age }: { status: ChatMeta['status']; age: string }) {
  if (status === 'needs_you') return <Badge tone="warn">Ждёт вас</Badge>
  if (status === 'error') return <Badge tone="fail">Ошибка</Badge>
  return status === 'working' ? <Spinner /> : age
}

interface ThreadRowProps {
  thread: ChatMeta
  active: boolean
  age: string
}

function Row({ thread, active, age }: ThreadRowProps) {
  const [renaming, setRenaming] = useState(false)
  const opener = useRef<HTMLButtonElement>(null)
  const { id, cwd, pinned } = thread
  const lastText = thread.lastText && plainText(thread.lastText)
  const { setActive, rename, pin, remove } = useThreads.getState()
  const title = threadTitle(thread)
  const pinning = { label: pinned ? 'Открепить' : 'Закрепить', run: () => pin(id, !pinned) }

  const menu = (): MenuEntry[] => [
    { label: 'Переименовать', icon: 'edit', run: () => setRenaming(true) },
    { ...pinning, icon: 'pin' },
    ...(cwd ? [{ label: 'Открыть папку', icon: 'folder' as const, run: () => void openFolder(cwd) }] : []),
    'separator',
    {
      label: 'Удалить тред',
      icon: 'trash',
      danger: true,
      confirm: removeQuestion(thread),
      run: () => remove(id),
    },
  ]

  const editor = (
    <LabelEditor
      value={title}
      onSubmit={(next) => rename(id, next)}
      onEnd={() => setRenaming(false)}
      onEndKey={() => setTimeout(() => opener.current?.focus())}
    />
  )

  return (
    <ActionRow
      className="thread-row"
      active={active}
      tooltip={lastText ? `${title}\n${lastText}` : title}
      onOpen={() => setActive(id)}
      opener={opener}
      actions={<IconButton icon="pin" size={13} label={pinning.label} pressed={!!pinned} onClick={pinning.run} />}
      menuLabel="Действия с тредом"
      menu={menu}
      hasMenuButton
      editor={renaming && editor}
    >
      <StatusDot thread={thread} />
      <span className="thread-title" data-unread={thread.unread}>
        {title}
      </span>
      <RowSlot>
        <Slot status={thread.status} age={age} />
      </RowSlot>
      {lastText && <small>{lastText}</small>}
    </ActionRow>
  )
}

const SHOWN = ['id', 'cwd', 'title', 'status', 'pinned', 'unread', 'lastText'] as const

/** Every change of any chat brings the whole list anew, so the records themselves are never the same. */
export const ThreadRow = memo(
  Row,
  (a, b) => a.active === b.active && a.age === b.age && SHOWN.every((field) => a.thread[field] === b.thread[field]),
)
