import { usePage } from '#pages/model/parts'
import { useTeamShown } from '../team-shown.ts'
import { AgentView } from './agent-view.tsx'

/** The screen of agent mode. */
export function AgentMode() {
  const OwnAgent = usePage().screens.yelt
  const teamShown = useTeamShown()
  return teamShown ? <AgentView /> : <OwnAgent />
}
