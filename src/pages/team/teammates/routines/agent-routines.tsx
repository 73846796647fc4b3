import { useState } from 'react'
import { Button, Notice, Progress } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import type { Routine } from '#shared/team/teammates'
import { Explained } from '../explained.tsx'
import { RoutineEditor } from './routine-editor.tsx'
import { type RoutineAgent, RoutineRow } from './routine-row.tsx'
import { useAgentRoutines, useRoutines } from './store.ts'
import './agent-routines.css'

export function AgentRoutines({ agent }: { agent: RoutineAgent }) {
  const routines = useAgentRoutines(agent.id)
  const loaded = useRoutines((store) => store.loaded)
  const failed = useRoutines((store) => store.failed)
  const enabled = useSettingsStore(({ settings }) => settings.routinesEnabled !== false)
  const [edited, setEdited] = useState<Routine | 'new'>()
  /** The editor takes the keyboard's place in the list away. */
  const [hasEdited, setHasEdited] = useState(false)

  function closeEditor() {
    setEdited(undefined)
    setHasEdited(true)
  }

  if (edited) {
    const routine = edited === 'new' ? undefined : edited
    return <RoutineEditor agent={agent} routine={routine} onDone={closeEditor} />
  }
  return (
    <section className="routines" aria-label="Рутины">
      <header>
        <h2>Рутины {routines.length || ''}</h2>
        <Button
          icon="plus"
          autoFocus={hasEdited}
          disabled={!agent.canRunRoutines && 'У этого агента рутины выключены'}
          onClick={() => setEdited('new')}
        >
          Новая рутина
        </Button>
      </header>
      {!agent.canRunRoutines && (
        <Notice kind="warn">Этому агенту запрещено запускать рутины — включите «Запускать рутины» в настройках.</Notice>
      )}
      {!enabled && (
        <Notice kind="warn">
          Рутины выключены в настройках приложения — запуск по расписанию не сработает, кнопка «Сейчас» работает.
        </Notice>
      )}
      {!loaded && <Progress>Читаю рутины…</Progress>}
      {failed && routines.length === 0 && <Notice kind="fail">Не удалось прочитать рутины.</Notice>}
      {loaded && !failed && routines.length === 0 && (
        <Explained title="Рутин пока нет.">
          Рутина — инструкция по расписанию: каждый запуск открывает новый чат агента и отдаёт ему задание. Работает,
          пока приложение открыто.
        </Explained>
      )}
      <ul>
        {routines.map((routine) => (
          <RoutineRow key={routine.id} routine={routine} agent={agent} onEdit={() => setEdited(routine)} />
        ))}
      </ul>
      {routines.length > 0 && (
        <small>
          Прочитанные отчёты со временем удаляются. Чтобы сохранить отчёт, закрепите его чат: правый клик по вкладке.
        </small>
      )}
    </section>
  )
}
