import { memo, type UIEvent, useState } from 'react'
import { Badge } from '#pages/kit/ui'
import type { TaskRecord, TaskStatus, TeamRecord } from '#shared/team/tasks'
import { TaskCard } from './task-card.tsx'

const COLUMNS: readonly { label: string; statuses: readonly TaskStatus[] }[] = [
  { label: 'Очередь', statuses: ['preparing', 'queued'] },
  { label: 'Работа', statuses: ['running', 'checking', 'merging'] },
  { label: 'Приёмка', statuses: ['ready', 'paused', 'failed'] },
  { label: 'Готово', statuses: ['done'] },
  { label: 'Архив', statuses: ['archiving', 'archived'] },
]

/** A column's height as a share of the window's, as in the style sheet, and the least that a card measures. */
const HEIGHT = 0.7
const CARD_PX = 120
const DRAWN_AT_ONCE = 10
/** So near to the end of a column, the next cards are drawn. */
const AHEAD_PX = 600

/** Draws the cards that the user has come to: a project's past may hold hundreds. */
function Column({ label, tasks, launched }: { label: string; tasks: TaskRecord[]; launched: ReadonlySet<string> }) {
  const [drawn, setDrawn] = useState(() => Math.ceil((innerHeight * HEIGHT) / CARD_PX) + 2)

  function follow({ currentTarget: { scrollHeight, scrollTop, clientHeight } }: UIEvent) {
    if (drawn < tasks.length && scrollHeight - scrollTop - clientHeight < AHEAD_PX) setDrawn(drawn + DRAWN_AT_ONCE)
  }

  return (
    <section className="task-column" aria-label={label} data-empty={tasks.length === 0 || undefined}>
      <h3>
        {label} <Badge>{tasks.length}</Badge>
      </h3>
      {tasks.length > 0 && (
        <div className="task-cards" onScroll={follow}>
          {tasks.slice(0, drawn).map((task) => (
            <TaskCard key={task.id} task={task} resumable={!task.ownerTeamId || launched.has(task.id)} />
          ))}
        </div>
      )}
    </section>
  )
}

interface ColumnsProps {
  tasks: readonly TaskRecord[]
  teams: readonly TeamRecord[]
  teamId: string
}

/** Drawn anew when tasks change, but not with every letter in the form above. */
export const Columns = memo(function Columns({ tasks, teams, teamId }: ColumnsProps) {
  const visible = tasks.filter(({ ownerTeamId }) => !ownerTeamId || ownerTeamId === teamId)
  if (visible.length === 0) return null
  const steps = teams.flatMap((team) => team.steps)
  const launched = new Set(steps.filter((step) => step.launched).map(({ taskId }) => taskId))
  return (
    <div className="task-columns">
      {COLUMNS.map(({ label, statuses }) => (
        <Column
          key={label}
          label={label}
          tasks={visible.filter(({ status }) => statuses.includes(status))}
          launched={launched}
        />
      ))}
    </div>
  )
})
