import { useMemo } from 'react'
import { fmtAge } from '#pages/kit/format'
import { arrowKeys, ListEmpty, ListHeading, useClock } from '#pages/kit/ui'
import { useChatMetas } from '#pages/model/chats'
import { summarizeAgent, useAgents } from '#pages/model/teammates'
import { SidebarSection } from '#pages/window/workspaces'
import type { ChatMeta } from '#shared/programs/chats'
import type { TeammateAgent } from '#shared/team/teammates'
import { useTeamShown } from '../team-shown.ts'
import { AgentRow } from './agent-row.tsx'
import './sidebar-agents.css'

function byAgent(metas: readonly ChatMeta[]): Map<string | undefined, ChatMeta[]> {
  const chats = new Map<string | undefined, ChatMeta[]>()
  for (const meta of metas) {
    const known = chats.get(meta.agentId)
    if (known) known.push(meta)
    else chats.set(meta.agentId, [meta])
  }
  return chats
}

const walkRows = arrowKeys({ items: '.ui-action-row > button' })

function Team() {
  const { agents, activeId, creating } = useAgents()
  const metas = useChatMetas((store) => store.metas)
  const teamShown = useTeamShown()
  useClock()

  const chats = useMemo(() => byAgent(metas), [metas])
  const pinned = agents.filter((agent) => agent.pinned)
  const others = agents.filter((agent) => !agent.pinned)

  function row(agent: TeammateAgent) {
    const summary = summarizeAgent(chats.get(agent.id) ?? [])
    return (
      <AgentRow
        key={agent.id}
        agent={agent}
        active={teamShown && !creating && agent.id === activeId}
        summary={summary}
        age={summary.lastAt > 0 ? fmtAge(summary.lastAt) : ''}
      />
    )
  }

  return (
    <nav className="agent-list" aria-label="Команда" onKeyDown={walkRows}>
      {pinned.length > 0 && <ul>{pinned.map(row)}</ul>}
      {pinned.length > 0 && others.length > 0 && <ListHeading>Остальные</ListHeading>}
      {others.length > 0 && <ul>{others.map(row)}</ul>}
    </nav>
  )
}

export function SidebarAgents() {
  const { agents, loaded, unavailable, failed, startCreate } = useAgents()

  function emptyText() {
    if (unavailable) return 'Агенты заработают после обновления приложения до свежей сборки.'
    if (!loaded) return 'Загружаю…'
    if (failed) return 'Не удалось прочитать список агентов.'
    return 'Агентов пока нет. Нажмите «+» — у напарника будут своё имя, движок, память и скиллы.'
  }

  return (
    <>
      <SidebarSection
        title="Команда"
        count={agents.length}
        addTitle="Новый агент: имя, движок, бриф, домашняя папка"
        addDisabled={unavailable}
        onAdd={startCreate}
      />
      {agents.length > 0 ? (
        <Team />
      ) : (
        <div className="agent-list">
          <ListEmpty>{emptyText()}</ListEmpty>
        </div>
      )}
    </>
  )
}
