import { useEffect, useState } from 'react'
import { knows } from '#pages/kit/system'
import { Button, Hint, ListRest, Toggle, UNTICKED, useRunner } from '#pages/kit/ui'
import { plural } from '#shared/base'
import type { ExecutionSummary, OperationState } from '#shared/team/executor'
import { useBoard } from './board/board-store.ts'
import { Fold } from './fold.tsx'

const STATES: Readonly<Record<OperationState, string>> = {
  running: 'Выполняется команда',
  complete: 'Команда принята / завершена',
  rejected: 'Отклонена до исполнения',
  unknown: 'Исход неизвестен',
  reviewed: 'Проверено вручную',
}

const MOST_SHOWN = 50

/** The connection to the executor, and what became of the commands that it got. */
export function ExecutionStatus() {
  const { busy, message, run } = useRunner()
  /** As last read. */
  const [operations, setOperations] = useState<readonly ExecutionSummary[]>()
  const [dependent, setDependent] = useState(0)
  const [offline, setOffline] = useState('')
  /** The one operation that the user says to have looked into. */
  const [reviewed, setReviewed] = useState('')
  const tasks = useBoard((board) => board.tasks)

  useEffect(() => {
    const ends = [
      yelto.onExecutionOffline((event) => setOffline(event.message)),
      yelto.onTasksChanged(() => setOffline('')),
    ]
    return () => {
      for (const end of ends) end?.()
    }
  }, [])

  if (!knows('executionOperations')) return null

  const refresh = (before?: () => Promise<unknown> | undefined) =>
    run(async () => {
      await before?.()
      const snapshot = await yelto.executionReconnect()
      if (snapshot?.failed) {
        throw new Error('Ошибка durable-журнала: новые действия заблокированы. История сохранена.')
      }
      setDependent(snapshot?.grants.filter(({ background }) => !background).length ?? 0)
      setOperations((await yelto.executionOperations()) ?? [])
    })

  const close = async ({ id, digest }: ExecutionSummary) => {
    await refresh(() => yelto.executionReview(id, digest, true))
    setReviewed('')
  }

  const summaryOf = ({ id, scope, kind, state }: ExecutionSummary) => {
    const task = tasks.find((each) => scope.endsWith(`task:${each.id}`))
    return `${STATES[state]} · ${task ? `${task.title} · ` : ''}${kind} · ${id.slice(0, 8)}`
  }

  const settling = (operation: ExecutionSummary) => (
    <>
      <Button size="small" onClick={() => refresh(() => yelto.executionReconcile(operation.id))}>
        Сверить по сохранённым данным
      </Button>
      <p>
        Если автоматическая сверка не определила исход: проверьте чат, работающие процессы, Git и результаты команд.
        Повтор может продублировать внешние действия.
      </p>
      <Toggle
        label="Я проверил исход и отсутствие прежнего выполняющегося действия. Разрешаю новые отдельные команды, без повторного запуска этой."
        checked={reviewed === operation.id}
        onChange={(on) => setReviewed(on ? operation.id : '')}
      />
      <Button size="small" disabled={reviewed !== operation.id && UNTICKED} onClick={() => close(operation)}>
        Закрыть неопределённость вручную
      </Button>
    </>
  )

  return (
    <Fold summary="Фоновый исполнитель · связь и команды" onOpen={refresh}>
      <fieldset className="task-fields" disabled={busy}>
        <Hint>
          Фоновые задачи идут в отдельном процессе: сбой приложения их не прерывает, если открыть его снова в течение
          пяти минут, а выход из него останавливает. После выхода и после перезапуска компьютера они ждут вас и сами не
          продолжаются. Список показывает, что стало с каждой командой; результат задачи — на её карточке.
        </Hint>
        {offline && (
          <p role="status">
            {offline} Переподключаюсь автоматически; если не получится, нажмите «Переподключиться и перечитать».
          </p>
        )}
        {dependent > 0 && (
          <p role="status">
            {dependent} {plural(dependent, 'задача выходит', 'задачи выходят', 'задач выходят')} в сеть через прокси или
            расширения YeltoCode: без приложения у их агентов не будет связи.
          </p>
        )}
        <Button onClick={() => refresh()}>Переподключиться и перечитать</Button>
        {message && <p role="alert">{message}</p>}
        {operations?.length === 0 && <p>Команд пока нет.</p>}
        {operations?.slice(0, MOST_SHOWN).map((operation) => (
          <Fold key={operation.id} summary={summaryOf(operation)}>
            <p className="task-text">{`${operation.id}\n${operation.scope}`}</p>
            {operation.message && <p>{operation.message}</p>}
            {operation.state === 'unknown' && settling(operation)}
          </Fold>
        ))}
        <ListRest count={(operations?.length ?? 0) - MOST_SHOWN} />
      </fieldset>
    </Fold>
  )
}
