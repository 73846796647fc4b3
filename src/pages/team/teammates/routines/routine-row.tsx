import { Fragment } from 'react'
import { fmtAge } from '#pages/kit/format'
import { Button, FIRST_CLICK_ONLY, IconButton, Spinner, tip, useClock } from '#pages/kit/ui'
import { useChatMetas } from '#pages/model/chats'
import { useAgents } from '#pages/model/teammates'
import type { Routine, RoutineRun, RunStatus, TeammateAgent } from '#shared/team/teammates'
import { RemoveButton } from './remove-button.tsx'
import { describeSchedule, fmtNextRun } from './schedule.ts'
import { useRoutines } from './store.ts'

const RUN_LABEL: Record<RunStatus, string> = {
  running: 'идёт',
  done: 'готово',
  stopped: 'остановлен',
  error: 'ошибка',
  missed: 'пропущен',
  skipped: 'пропущен',
}

/** The next run and the age of the last one are shown in minutes. */
const REDRAW_MS = 30_000

function Run({ agentId, run: { status, startedAt, error, chatId } }: { agentId: string; run: RoutineRun }) {
  /** Missing once the user has deleted the chat. */
  const chatStatus = useChatMetas(({ metas }) => metas.find(({ id }) => id === chatId)?.status)
  const asks = chatStatus === 'needs_you' && status === 'running'
  return (
    <>
      <span data-status={status}>
        {asks ? 'ждёт вашего ответа' : (RUN_LABEL[status] ?? status)} {fmtAge(startedAt)}
        {error && ` — ${error}`}
      </span>
      {chatId && chatStatus && (
        <Button kind="link" onClick={() => useAgents.getState().openChat(agentId, chatId)}>
          открыть чат
        </Button>
      )}
    </>
  )
}

export type RoutineAgent = Pick<TeammateAgent, 'id' | 'canRunRoutines' | 'engine' | 'access'>

interface RoutineRowProps {
  routine: Routine
  agent: RoutineAgent
  onEdit(): void
}

export function RoutineRow({ routine, agent, onEdit }: RoutineRowProps) {
  const { id, name, instruction, schedule, enabled, nextRunAt, runs } = routine
  const { setEnabled, runNow, remove } = useRoutines.getState()
  useClock(REDRAW_MS)
  const last = runs[0]
  const atWork = runs.filter(({ status }) => status === 'running')
  const running = atWork.length > 0
  // What was left out because of a run says nothing without it.
  const told = last && !atWork.includes(last) ? [...atWork, last] : atWork
  const earlier = runs.filter((run) => !told.includes(run))

  async function run() {
    // A run that fails is told of by the list that holds it.
    const chatId = await runNow(id).catch(() => undefined)
    if (chatId) useAgents.getState().openChat(agent.id, chatId)
  }

  return (
    <li className="routine" data-paused={!enabled || undefined} data-failed={last?.status === 'error' || undefined}>
      <input
        type="checkbox"
        role="switch"
        className="routine-switch"
        checked={enabled}
        aria-checked={enabled}
        aria-label={`Рутина «${name}» включена`}
        onChange={() => setEnabled(id, !enabled)}
        {...tip(enabled ? 'Поставить на паузу' : 'Возобновить')}
      />
      <div className="routine-text">
        <div className="routine-name">
          <h3>{name}</h3>
          <span>{describeSchedule(schedule)}</span>
        </div>
        <p className="routine-facts">
          {enabled ? `следующий: ${fmtNextRun(nextRunAt)}` : 'на паузе'}
          {told.map((one) => (
            <Fragment key={one.id}>
              {' · '}
              <Run agentId={agent.id} run={one} />
            </Fragment>
          ))}
        </p>
        <p className="routine-instruction" {...tip(instruction)}>
          {instruction}
        </p>
        {earlier.length > 0 && (
          <details className="routine-earlier">
            <summary>Прошлые запуски: {earlier.length}</summary>
            <ul>
              {earlier.map((one) => (
                <li key={one.id}>
                  <Run agentId={agent.id} run={one} />
                </li>
              ))}
            </ul>
          </details>
        )}
      </div>
      <div className="routine-actions">
        <Button
          size="small"
          icon={running ? undefined : 'sparkle'}
          disabled={running || (!agent.canRunRoutines && 'У этого агента рутины выключены')}
          onClick={run}
          {...FIRST_CLICK_ONLY}
          {...tip('Запустить сейчас — новый чат агента')}
        >
          {running && <Spinner />}
          Сейчас
        </Button>
        <IconButton icon="edit" size={14} label="Изменить" aria-label="Изменить рутину" onClick={onEdit} />
        <RemoveButton onConfirm={() => remove(id)} />
      </div>
    </li>
  )
}
