import { memo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { AIMED_CLICKS_ONLY, Button } from '#pages/kit/ui'
import { useChatMetas } from '#pages/model/chats'
import type { ChatMeta } from '#shared/programs/chats'
import type { TaskRecord, TeamRecord, TeamState, TeamStep } from '#shared/team/tasks'
import { Fold } from '../fold.tsx'
import { STATUS_LABELS } from '../texts.ts'
import { useBoard } from './board-store.ts'
import { asksIn } from './card-actions.ts'
import { Removal } from './removal.tsx'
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

/**
 * A role may wait for an answer or for the user to accept the result. One that has failed holds up its team until he has
 * seen to it, and one that was only cut off goes on with the team.
 */
const needsUser = ({ state }: TeamRecord, task: TaskRecord, chats: readonly ChatMeta[]) =>
  asksIn(task, chats) ||
  task.asks ||
  (task.status === 'ready' && !task.autoMerge) ||
  (state === 'paused' && ['failed', 'ready', 'paused'].includes(task.status) && !task.cutOff)

/** The title of the first role that does. */
function useWaitingRole(team: TeamRecord): string | undefined {
  const begun = team.steps.filter(({ launched }) => launched)
  const tasks = useBoard(useShallow((board) => begun.map(({ taskId }) => board.tasks.find(({ id }) => id === taskId))))
  const at = useChatMetas(({ metas }) => tasks.findIndex((task) => task && needsUser(team, task, metas)))
  return begun[at]?.title
}

export const TeamCard = memo(function TeamCard({ team }: { team: TeamRecord }) {
  const { id, title, mode, state, events, steps, parentTaskId } = team
  /** The task that integrates the results has the team's id. */
  const place = `team ${id}`
  const busy = useBoard((board) => board.busy !== '')
  const selected = useBoard(({ teamId }) => teamId === id)
  const removing = useBoard(({ panels }) => panels.remove === place)
  const { run, runAtOnce, selectTeam, togglePanel } = useBoard.getState()
  const waiting = useWaitingRole(team)
  const heldUp = waiting !== undefined
  const action = ACTIONS[state]
  const stops = state === 'running'
  const roles = (
    <Button size="small" kind={heldUp ? 'plain' : 'quiet'} onClick={() => selectTeam(id)}>
      {selected ? 'Скрыть роли' : 'Задачи ролей'}
    </Button>
  )
  return (
    <article className="task-card" data-status={state} aria-label={title}>
      <h4>
        {title} · {mode}
      </h4>
      {heldUp && (
        <small className="task-status" data-asks>
          Ждёт вас · {waiting}
        </small>
      )}
      <p>{events.at(-1)?.message}</p>
      <div className="task-actions" {...AIMED_CLICKS_ONLY}>
        {heldUp && roles}
        {action && (
          <Button
            size="small"
            kind={heldUp ? 'quiet' : 'plain'}
            disabled={busy && !stops}
            onClick={() => (stops ? runAtOnce(() => action.request(id)) : run(id, async () => action.request(id)))}
          >
            {action.label}
          </Button>
        )}
        {!heldUp && roles}
        {state !== 'running' && (
          <Button size="small" kind="quiet" aria-expanded={removing} onClick={() => togglePanel('remove', place)}>
            Удалить…
          </Button>
        )}
      </div>
      {removing && (
        <Removal
          place={id}
          ids={[parentTaskId, ...steps.map(({ taskId }) => taskId)]}
          question="Команда исчезнет вместе с задачами ролей, их беседами и рабочими копиями. Ветки со всеми коммитами останутся в Git."
          confirm="Удалить команду"
          request={(discard) => yelto.teamRemove(id, discard)}
        />
      )}
      <Fold summary="Граф и журнал">
        <Graph team={team} />
      </Fold>
    </article>
  )
})
