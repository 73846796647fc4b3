import { earlyInputCases } from '../agents/early-input.ts'
import { createAgentUser } from './support/agents.ts'

const user = createAgentUser()

earlyInputCases(user, () => user.start({ AGENT_START_MS: '1500' }))
