import { memo } from 'react'
import { AIMED_CLICKS_ONLY, Button, tip } from '#pages/kit/ui'
import { useChatMetas } from '#pages/model/chats'
import { AgentFailure } from '#pages/programs/network'
import { type AllocatedPort, TASK_MODES, type TaskRecord } from '#shared/team/tasks'
import { Fold } from '../fold.tsx'
import { ModeChange } from '../form/mode-change.tsx'
import { STATUS_LABELS, usageText } from '../texts.ts'
import { AgentQuestion } from './agent-question.tsx'
import { useBoard } from './board-store.ts'
import { act, actionsOf, adviceFor, asksIn, mayAsk, previewRuns } from './card-actions.ts'
import { ArchiveConfirmation, Message, SetupConfirmation } from './card-panels.tsx'
import { Removal } from './removal.tsx'
import { Result, TaskHistory } from './task-history.tsx'

function PortButton({ port: { name, port, env, check, reachable } }: { port: AllocatedPort }) {
  const state = reachable ? 'OK; полная проверка приложения отдельно' : 'ожидание'
  return (
    <Button
      size="small"
      disabled={!reachable && `${env}=${port}: по этому порту ещё никто не отвечает`}
      {...tip(`${env}=${port}. ${check === 'http' ? 'HTTP readiness' : 'TCP'}: ${state}`)}
      onClick={() => yelto.openExternal(`http://localhost:${port}`)}
    >
      {name} :{port}
      {reachable ? ' ✓' : ' · ожидание'}
    </Button>
  )
}

interface TaskCardProps {
  task: TaskRecord
  resumable: boolean
}

export const TaskCard = memo(function TaskCard({ task, resumable }: TaskCardProps) {
  const { id, title, status, mode, events, result, usage, allocatedPorts, chatId, candidate } = task
  const busy = useBoard((board) => board.busy !== '')
  const archiving = useBoard(({ panels }) => panels.archive === id)
  const removing = useBoard(({ panels }) => panels.remove === id)
  const changingMode = useBoard(({ panels }) => panels.mode === id)
  const writing = useBoard(({ panels }) => panels.message === id)
  const resumingSetup = useBoard(({ panels }) => panels.setup === id)
  const isAsked = useBoard((board) => board.busy === id && board.question !== '')
  const chatAsks = useChatMetas(({ metas }) => asksIn(task, metas))
  const isChatGone = useChatMetas(
    ({ metas, loaded, failed }) =>
      loaded && !failed && chatId !== undefined && !metas.some((chat) => chat.id === chatId),
  )
  const asks = isAsked || chatAsks
  const { message: last = '', at = 0 } = events.at(-1) ?? {}
  const doubt = status === 'ready' && candidate?.doubt
  const { next, others } = actionsOf(task, resumable, chatAsks)
  const advice = adviceFor(task)
  const openOf = { archive: archiving, remove: removing, mode: changingMode, setup: resumingSetup, message: writing }
  return (
    <article className="task-card" data-status={status} aria-label={title}>
      <h4>{title}</h4>
      <small className="task-status" data-asks={asks || undefined}>
        {asks ? 'Ждёт вас' : STATUS_LABELS[status]} · {TASK_MODES[mode].label}
      </small>
      {chatAsks && chatId ? (
        <AgentQuestion chatId={chatId} />
      ) : (
        <p>
          <AgentFailure text={last} at={at} />
        </p>
      )}
      {/* A preview, for instance, has put its own event in that place. */}
      {doubt && !last.startsWith(doubt) && <p>{doubt}</p>}
      {advice && <p>{advice}</p>}
      {result && (
        <Fold summary="Результат" unfolded={mayAsk(task)}>
          <Result task={task} />
        </Fold>
      )}
      {usage && <small>{usageText(usage)}</small>}
      <div className="task-actions" {...AIMED_CLICKS_ONLY}>
        {(next ? [next, ...others] : others).map((action) => (
          <Button
            key={action.label(task)}
            size="small"
            kind={action === next ? 'plain' : 'quiet'}
            disabled={action.open ? isChatGone && 'Чат этой задачи удалён' : busy && !action.stops}
            aria-expanded={action.panel && openOf[action.panel]}
            onClick={() => act(action, task)}
          >
            {action.label(task)}
          </Button>
        ))}
      </div>
      {writing && <Message task={task} />}
      {archiving && <ArchiveConfirmation task={task} />}
      {removing && (
        <Removal
          place={id}
          ids={[id]}
          question="Задача исчезнет вместе с беседой и рабочей копией. Её ветка со всеми коммитами останется в Git."
          confirm="Удалить задачу"
          request={(discard) => yelto.taskRemove(id, discard)}
        />
      )}
      {/* Once the change is accepted, the task is prepared anew and the form is done. */}
      {changingMode && status !== 'preparing' && <ModeChange task={task} />}
      {resumingSetup && <SetupConfirmation task={task} />}
      {previewRuns(task) && allocatedPorts && (
        <div className="task-actions">
          {allocatedPorts.map((port) => (
            <PortButton key={port.name} port={port} />
          ))}
        </div>
      )}
      <Fold summary="История и проверки">
        <TaskHistory task={task} />
      </Fold>
    </article>
  )
})
