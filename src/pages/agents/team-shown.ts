import { useChromeStore } from '#pages/model/modes'
import { usePage } from '#pages/model/parts'

/** Whether agent mode shows the team. Its other side is the own agent. */
export function useTeamShown(): boolean {
  const { yelt } = usePage().screens
  return useChromeStore(({ agentSurface }) => agentSurface === 'team') || !yelt
}
