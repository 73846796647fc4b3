import { useState } from 'react'
import { fmtAge } from '#pages/kit/format'
import { arrowKeys, Button, ListEmpty, ListHeading, useClock } from '#pages/kit/ui'
import { useThreads } from '#pages/model/chats'
import { useStore } from '#pages/model/workspaces'
import { SidebarSection } from '#pages/window/workspaces'
import type { ChatMeta } from '#shared/programs/chats'
import { newThread, useOpenWorkspace } from '../new-thread.ts'
import { groupThreads } from './groups.ts'
import { ThreadRow } from './thread-row.tsx'
import './sidebar-threads.css'

const walkRows = arrowKeys({ items: '.ui-action-row > button' })

interface RowsProps {
  threads: readonly ChatMeta[]
  activeId: string | null
}

const Rows = ({ threads, activeId }: RowsProps) => (
  <ul>
    {threads.map((thread) => (
      <ThreadRow key={thread.id} thread={thread} active={thread.id === activeId} age={fmtAge(thread.updatedAt)} />
    ))}
  </ul>
)

/** After a year there may be a thousand. Each is also found by its task. */
const TASK_CHATS_AT_ONCE = 50

/** Folded, unless the open chat is among them. */
function TaskChats({ threads, activeId }: RowsProps) {
  const hasActive = threads.some(({ id }) => id === activeId)
  const [hadActive, setHadActive] = useState(false)
  const [open, setOpen] = useState(false)
  const [most, setMost] = useState(TASK_CHATS_AT_ONCE)
  if (hasActive !== hadActive) {
    setHadActive(hasActive)
    if (hasActive) setOpen(true)
  }
  return (
    <details className="thread-tasks" open={open} onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
      <summary>Чаты задач · {threads.length}</summary>
      {open && <Rows threads={threads.slice(0, most)} activeId={activeId} />}
      {open && threads.length > most && (
        <Button kind="quiet" size="small" onClick={() => setMost(most + TASK_CHATS_AT_ONCE)}>
          Показать ещё
        </Button>
      )}
    </details>
  )
}

function Groups() {
  const { threads, activeId } = useThreads()
  const workspaces = useStore((store) => store.workspaces)
  useClock()

  return (
    <nav className="thread-list" aria-label="Треды" onKeyDown={walkRows}>
      {groupThreads(threads, workspaces).map(({ key, title, workspace, threads: members, ofTasks }) => (
        <section key={key} aria-label={title}>
          <ListHeading>
            {workspace && <i style={{ background: workspace.selColor || workspace.color }} />}
            <span>{title}</span>
          </ListHeading>
          {members.length > 0 && <Rows threads={members} activeId={activeId} />}
          {ofTasks.length > 0 && <TaskChats threads={ofTasks} activeId={activeId} />}
        </section>
      ))}
    </nav>
  )
}

export function SidebarThreads() {
  const { threads, loaded, unavailable, failed } = useThreads()
  const workspace = useOpenWorkspace()
  const name = workspace && `«${workspace.name}»`

  function emptyText() {
    if (unavailable) return 'Треды заработают после обновления приложения до свежей сборки.'
    if (!loaded) return 'Загружаю…'
    if (failed) return 'Не удалось прочитать список тредов.'
    return `Тредов пока нет. Нажмите «+» — беседа пойдёт поверх ${name ?? 'папки проекта'}, без терминала.`
  }

  return (
    <>
      <SidebarSection
        title="Треды"
        count={threads.length}
        addTitle={name ? `Новый тред в ${name}` : 'Новый тред без папки'}
        addDisabled={unavailable}
        onAdd={() => newThread(workspace)}
      />
      {threads.length > 0 ? (
        <Groups />
      ) : (
        <div className="thread-list">
          <ListEmpty>{emptyText()}</ListEmpty>
        </div>
      )}
    </>
  )
}
