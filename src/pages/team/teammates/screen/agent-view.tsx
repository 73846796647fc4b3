import { useEffect } from 'react'
import { Button, EmptyState } from '#pages/kit/ui'
import { useAgents } from '#pages/model/teammates'
import { AgentEditor } from '../editor/agent-editor.tsx'
import { AgentScreen } from './agent-screen.tsx'
import './agent-view.css'

export function AgentView() {
  const { agents, loaded, unavailable, creating, activeId, select, startCreate, cancelCreate } = useAgents()
  const agent = agents.find(({ id }) => id === activeId)
  const first = agents[0]?.id

  useEffect(() => {
    if (loaded && !creating && !activeId && first) select(first)
  }, [loaded, creating, activeId, first, select])

  if (unavailable) {
    return (
      <EmptyState icon="user" title="Агенты появятся после обновления приложения">
        Этот экран уже новый, а мост к агентам — ещё старый. Перезапустите YeltoCode из свежей сборки.
      </EmptyState>
    )
  }
  if (creating) {
    return (
      <main className="chat-screen">
        <AgentEditor onCancel={cancelCreate} />
      </main>
    )
  }
  if (agent) return <AgentScreen key={agent.id} agent={agent} />
  return (
    <main className="chat-screen">
      <EmptyState
        icon="user"
        title="Соберите команду"
        actions={
          loaded && (
            <Button kind="primary" icon="plus" onClick={startCreate}>
              Новый агент
            </Button>
          )
        }
      >
        Агент-напарник — постоянный участник: своё имя и морда, бриф, домашняя папка, память между беседами и скиллы,
        которые он пишет сам. Рутины запускают его по расписанию.
      </EmptyState>
    </main>
  )
}
