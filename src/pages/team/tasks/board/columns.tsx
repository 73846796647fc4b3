import { memo } from 'react'
import { Badge } from '#pages/kit/ui'
import type { TaskRecord, TaskStatus, TeamRecord } from '#shared/team/tasks'
import type { EndedTeam } from './shown.ts'
import { TaskCard } from './task-card.tsx'
import { TeamCard } from './team-card.tsx'
import { useDrawn } from './use-drawn.ts'

const COLUMNS: readonly { label: string; statuses: readonly TaskStatus[] }[] = [
  { label: 'Очередь', statuses: ['preparing', 'queued'] },
  { label: 'Работа', statuses: ['running', 'checking', 'merging'] },
  { label: 'Приёмка', statuses: ['ready', 'paused', 'failed'] },
  { label: 'Готово', statuses: ['done'] },
  { label: 'Архив', statuses: ['archiving', 'archived'] },
]

interface ColumnProps {
  label: string
  tasks: readonly TaskRecord[]
  /** Those that have come to an end. */
  teams: readonly TeamRecord[]
  launched: ReadonlySet<string>
}

function Column({ label, tasks, teams, launched }: ColumnProps) {
  const cards = teams.length > 0 ? [...teams, ...tasks].sort((a, b) => b.createdAt - a.createdAt) : tasks
  const { drawn, onScroll } = useDrawn(cards.length)
  return (
    <section className="task-column" aria-label={label} data-empty={cards.length === 0 || undefined}>
      <h3>
        {label} <Badge>{cards.length}</Badge>
      </h3>
      {cards.length > 0 && (
        <div className="task-cards" onScroll={onScroll}>
          {cards
            .slice(0, drawn)
            .map((card) =>
              'steps' in card ? (
                <TeamCard key={`team ${card.id}`} team={card} />
              ) : (
                <TaskCard key={card.id} task={card} resumable={!card.ownerTeamId || launched.has(card.id)} />
              ),
            )}
        </div>
      )}
    </section>
  )
}

interface ColumnsProps {
  /** Those to show, the newest first. */
  tasks: readonly TaskRecord[]
  endedTeams: readonly EndedTeam[]
  /** All of them. */
  teams: readonly TeamRecord[]
}

/** Drawn anew when tasks change, but not with every letter in the form above. */
export const Columns = memo(function Columns({ tasks, endedTeams, teams }: ColumnsProps) {
  if (tasks.length + endedTeams.length === 0) return null
  const steps = teams.flatMap((team) => team.steps)
  const launched = new Set(steps.filter((step) => step.launched).map(({ taskId }) => taskId))
  return (
    <div className="task-columns">
      {COLUMNS.map(({ label, statuses }) => (
        <Column
          key={label}
          label={label}
          tasks={tasks.filter(({ status }) => statuses.includes(status))}
          teams={endedTeams.flatMap(({ team, status }) => (statuses.includes(status) ? [team] : []))}
          launched={launched}
        />
      ))}
    </div>
  )
})
