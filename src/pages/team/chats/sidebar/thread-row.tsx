import { memo, useRef, useState } from 'react'
import { baseName } from '#pages/kit/format'
import { openFolder } from '#pages/kit/links'
import { type Anchor, Badge, IconButton, LabelEditor, Menu, type MenuEntry, Spinner, tip } from '#pages/kit/ui'
import { threadTitle, useThreads } from '#pages/model/chats'
import type { ChatMeta } from '#shared/programs/chats'
import { StatusDot } from '../status-dot.tsx'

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
  const [menuAt, setMenuAt] = useState<Anchor>()
  const [renaming, setRenaming] = useState(false)
  const opener = useRef<HTMLButtonElement>(null)
  const { id, cwd, pinned, lastText } = thread
  const { setActive, rename, pin, remove } = useThreads.getState()
  const title = threadTitle(thread)
  /** A thread that was made without a folder works in its own, which goes with it. */
  const ownFolder = baseName(cwd) === id
  const pinning = { label: pinned ? 'Открепить' : 'Закрепить', run: () => pin(id, !pinned) }

  const entries = (): MenuEntry[] => [
    { label: 'Переименовать', icon: 'edit', run: () => setRenaming(true) },
    { ...pinning, icon: 'pin' },
    ...(cwd ? [{ label: 'Открыть папку', icon: 'folder' as const, run: () => void openFolder(cwd) }] : []),
    'separator',
    {
      label: 'Удалить тред',
      icon: 'trash',
      danger: true,
      confirm: `Точно удалить? Журнал исчезнет, ${ownFolder ? 'файлы из рабочей папки уйдут в ~/.yeltocode/trash' : 'файлы проекта останутся'}`,
      run: () => remove(id),
    },
  ]

  return (
    <li className="thread-row" data-active={active || undefined} data-unread={thread.unread}>
      {renaming ? (
        <LabelEditor
          value={title}
          onSubmit={(next) => rename(id, next)}
          onEnd={() => setRenaming(false)}
          onEndKey={() => setTimeout(() => opener.current?.focus())}
        />
      ) : (
        <>
          <button
            ref={opener}
            type="button"
            className="thread-open"
            aria-current={active}
            onClick={() => setActive(id)}
            onContextMenu={({ clientX: x, clientY: y }) => setMenuAt({ x, y })}
            {...tip(lastText ? `${title}\n${lastText}` : title)}
          >
            <StatusDot thread={thread} />
            <span className="thread-title">{title}</span>
            <span className="thread-slot">
              <Slot status={thread.status} age={age} />
            </span>
            {lastText && <small>{lastText}</small>}
          </button>
          <div className="thread-row-actions">
            <IconButton icon="pin" size={13} label={pinning.label} pressed={!!pinned} onClick={pinning.run} />
            <IconButton
              icon="more"
              size={13}
              label="Действия"
              aria-label="Действия с тредом"
              aria-haspopup="menu"
              aria-expanded={menuAt !== undefined}
              onClick={({ currentTarget }) => setMenuAt(menuAt ? undefined : currentTarget)}
            />
          </div>
        </>
      )}
      {menuAt && (
        <Menu at={menuAt} label="Действия с тредом" entries={entries()} onClose={() => setMenuAt(undefined)} />
      )}
    </li>
  )
}

const SHOWN = ['id', 'cwd', 'title', 'status', 'pinned', 'unread', 'lastText'] as const

/** Every change of any chat brings the whole list anew, so the records themselves are never the same. */
export const ThreadRow = memo(
  Row,
  (a, b) => a.active === b.active && a.age === b.age && SHOWN.every((field) => a.thread[field] === b.thread[field]),
)
