import { earlyInputCases } from '../agents/early-input.ts'
import { createAgentUser } from './support/agents.ts'

const user = createAgentUser()

earlyInputCases({
  user,
  start: () => user.start({ AGENT_START_MS: '1500' }),
  isSent: async (answer, page, paneId) =>
    (await page.evaluate((id) => yelto.lastResponse(id), paneId))?.trim() === answer,
})
