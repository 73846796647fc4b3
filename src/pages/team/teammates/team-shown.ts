import { useChromeStore } from '#pages/model/modes'

/** Whether agent mode shows the team. Its other side is the own agent. */
export const useTeamShown = (): boolean => useChromeStore(({ agentSurface }) => agentSurface === 'team')
