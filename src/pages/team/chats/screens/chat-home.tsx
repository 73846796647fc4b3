import { useMemo, useState } from 'react'
import { fmtAge } from '#pages/kit/format'
import { Button, FIRST_CLICK_ONLY, List, ListHeading, ListItem, useClock } from '#pages/kit/ui'
import { threadTitle, useThreads } from '#pages/model/chats'
import { useMissingPrograms } from '#pages/model/programs'
import { useStore } from '#pages/model/workspaces'
import type { ChatEngineId } from '#shared/programs/chats'
import { EngineSelect } from '../engines/engine-select.tsx'
import { newThread, useOpenWorkspace, usualEngine } from '../new-thread.ts'
import { newestFirst } from '../sidebar/groups.ts'
import { StatusDot } from '../status-dot.tsx'
import { workspaceOf } from '../task-chats.ts'
import { Welcome } from './welcome.tsx'

const RECENT_SHOWN = 6

function Recent() {
  const threads = useThreads((store) => store.threads)
  const workspaces = useStore((store) => store.workspaces)
  useClock()
  const recent = useMemo(() => newestFirst(threads).slice(0, RECENT_SHOWN), [threads])
  if (recent.length === 0) return null
  return (
    <List label="Недавние" className="chat-recent">
      <ListHeading>Недавние</ListHeading>
      {recent.map((thread) => (
        <ListItem
          key={thread.id}
          data-unread={thread.unread}
          sign={<StatusDot thread={thread} />}
          label={threadTitle(thread)}
          aside={
            <>
              <span className="chat-recent-place">{workspaceOf(thread, workspaces)?.name}</span>
              <time>{fmtAge(thread.updatedAt)}</time>
            </>
          }
          onClick={() => useThreads.getState().setActive(thread.id)}
        />
      ))}
    </List>
  )
}

export function ChatHome({ loaded }: { loaded: boolean }) {
  const [picked, setEngine] = useState<ChatEngineId>()
  useMissingPrograms()
  const engine = picked ?? usualEngine()
  const workspace = useOpenWorkspace()
  return (
    <main className="chat-screen">
      <Welcome text="Тред — беседа о коде поверх папки проекта, без терминала: агент читает и правит файлы, а вы видите каждый шаг и каждый дифф.">
        <div className="chat-home-actions" {...FIRST_CLICK_ONLY}>
          <EngineSelect value={engine} onChange={setEngine} />
          {workspace && (
            <Button kind="primary" icon="plus" onClick={() => newThread(workspace, engine)}>
              <span>Новый тред в «{workspace.name}»</span>
            </Button>
          )}
          <Button onClick={() => newThread(undefined, engine)}>Тред без папки</Button>
        </div>
        {loaded && <Recent />}
      </Welcome>
    </main>
  )
}
