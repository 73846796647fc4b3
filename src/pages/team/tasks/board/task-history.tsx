import type { CommandResult, TaskRecord } from '#shared/team/tasks'
import { Fold } from '../fold.tsx'
import { useDetails } from './use-details.ts'

function resultsOf(task: TaskRecord): CommandResult[] {
  const { setupChecks, candidateSetup, checks, archiveChecks, preview } = task
  const last = preview?.result
  return [setupChecks, candidateSetup, checks, archiveChecks, last && [last]].flatMap((results) => results ?? [])
}

export const Result = ({ task }: { task: TaskRecord }) => {
  const { value, error } = useDetails(task)
  return (
    <>
      {error && <p role="alert">{error}</p>}
      <p className="task-text">{value?.result ?? task.result}</p>
    </>
  )
}

export function TaskHistory({ task }: { task: TaskRecord }) {
  const { value, error } = useDetails(task)
  return (
    <>
      <p>{task.workspace?.branch ?? task.root}</p>
      {/* A task whose preparation has failed has no chat that would show it. */}
      <Fold summary="Текст задачи">
        <p className="task-text">{(value ?? task).instruction}</p>
      </Fold>
      <EventLog events={(value ?? task).events} />
      {error && <p role="alert">{error}</p>}
      {resultsOf(value ?? task).map(({ command, ok, output }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: results are only ever added, and a command may run twice
        <Fold key={index} summary={`${ok ? '✓' : '×'} ${command}`}>
          <pre>{output || (value ? 'Без вывода' : 'Загружаю вывод…')}</pre>
        </Fold>
      ))}
    </>
  )
}

export const EventLog = ({ events }: { events: readonly { seq: number; message: string }[] }) => (
  <ol className="task-events">
    {events.map(({ seq, message }) => (
      <li key={seq}>
        #{seq} {message}
      </li>
    ))}
  </ol>
)
