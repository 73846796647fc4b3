import { useCallback } from 'react'
import { Badge, Segmented, useLoad } from '#pages/kit/ui'
import { type AgentPage, useAgents } from '#pages/model/teammates'
import type { TeammateAgent } from '#shared/team/teammates'
import { AgentEditor } from '../editor/agent-editor.tsx'
import { AgentMemory } from '../home/agent-memory.tsx'
import { AgentSkills } from '../home/agent-skills.tsx'
import { AgentRoutines } from '../routines/agent-routines.tsx'
import { useAgentRoutines } from '../routines/store.ts'

type Section = Exclude<AgentPage, 'chat'>

export function AgentSections({ agent, page }: { agent: TeammateAgent; page: Section }) {
  const { id } = agent
  const ask = useCallback(async () => {
    const [memory, skills] = await Promise.all([yelto.agentMemoryList(id), yelto.agentSkillsList(id)])
    return { memory: memory?.length, skills: skills?.length }
  }, [id])
  const { value: files, reload } = useLoad(ask)
  const counts = { ...files, routines: useAgentRoutines(id).length }

  const tab = (value: Section, label: string, count = 0) => ({
    value,
    label,
    aside: count > 0 && <Badge>{count}</Badge>,
  })

  return (
    <>
      <div className="agent-sections">
        <Segmented
          label="Разделы агента"
          value={page}
          options={[
            tab('settings', 'Настройки'),
            tab('memory', 'Память', counts.memory),
            tab('skills', 'Скиллы', counts.skills),
            tab('routines', 'Рутины', counts.routines),
          ]}
          onChange={useAgents.getState().setPage}
        />
      </div>
      {page === 'settings' && <AgentEditor agent={agent} />}
      {page === 'memory' && <AgentMemory agent={agent} onChange={reload} />}
      {page === 'skills' && <AgentSkills agent={agent} onChange={reload} />}
      {page === 'routines' && <AgentRoutines agent={agent} />}
    </>
  )
}
