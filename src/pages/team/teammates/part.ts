import { lazyView } from '#pages/kit/ui'
import { setUiMode } from '#pages/model/modes'
import type { PagePart } from '#pages/model/parts'
import { initAgents } from '#pages/model/teammates'
import { initRoutines } from './routines/store.ts'

export const agentsPart: PagePart = {
  screens: { agent: lazyView(async () => (await import('./screen/agent-mode.tsx')).AgentMode) },
  sidebarSections: {
    agents: {
      order: 10,
      shownIn: ['agent'],
      View: lazyView(async () => (await import('./sidebar/sidebar-agents.tsx')).SidebarAgents),
    },
  },
  actions: { 'mode-agent': () => setUiMode('agent') },
  watchers: { agents: initAgents, routines: initRoutines },
}
