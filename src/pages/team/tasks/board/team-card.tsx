import { memo } from 'react'
import { Button } from '#pages/kit/ui'
import type { TaskRecord, TeamRecord, TeamState, TeamStep } from '#shared/team/tasks'
import { Fold } from '../fold.tsx'
import { STATUS_LABELS } from '../texts.ts'
import { useBoard } from './board-store.ts'
import { EventLog } from './task-history.tsx'

interface TeamAction {
  label: string
  request(id: string): Promise<unknown> | undefined
}

const start = (id: string) => yelto.teamStart(id)

const ACTIONS: Readonly<Record<TeamState, TeamAction | undefined>> = {
  queued: { label: 'Запустить команду', request: start },
  running: { label: 'Остановить команду', request: (id) => yelto.teamStop(id) },
  paused: { label: 'Возобновить граф', request: start },
  done: undefined,
}

function stepLine({ title, engine, taskId, dependsOn }: TeamStep, steps: TeamStep[], tasks: readonly TaskRecord[]) {
  const task = tasks.find(({ id }) => id === taskId)
  const before = dependsOn.map((id) => steps.find((step) => step.id === id)?.title ?? id)
  const state = task ? STATUS_LABELS[task.status] : 'ожидает'
  return `${title} (${engine}) · ${state}${before.length > 0 ? ` · после ${before.join(', ')}` : ''}`
}

const Graph = ({ team: { steps, events } }: { team: TeamRecord }) => {
  const tasks = useBoard((board) => board.tasks)
  return (
    <>
      <ul className="task-events">
        {steps.map((step) => (
          <li key={step.id}>{stepLine(step, steps, tasks)}</li>
        ))}
      </ul>
      <EventLog events={events} />
    </>
  )
}

export const TeamCard = memo(function TeamCard({ team }: { team: TeamRecord }) {
  const { id, title, mode, state, events } = team
  const busy = useBoard((board) => board.busy !== '')
  const selected = useBoard(({ teamId }) => teamId === id)
  const { run, selectTeam } = useBoard.getState()
  const action = ACTIONS[state]
  return (
    <article className="task-card" data-status={state} aria-label={title}>
      <h4>
        {title} · {mode}
      </h4>
      <p>{events.at(-1)?.message}</p>
      <div className="task-actions">
        {action && (
          <Button size="small" disabled={busy} onClick={() => run(id, async () => action.request(id))}>
            {action.label}
          </Button>
        )}
        <Button size="small" kind="quiet" onClick={() => selectTeam(id)}>
          {selected ? 'Скрыть роли' : 'Задачи ролей'}
        </Button>
      </div>
      <Fold summary="Граф и журнал">
        <Graph team={team} />
      </Fold>
    </article>
  )
})
