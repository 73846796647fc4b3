import type { Page } from 'playwright-core'
import { earlyInputCases } from '../agents/early-input.ts'
import { createAgentUser } from './support/agents.ts'

const user = createAgentUser({ shared: true })
let page: Page | undefined

earlyInputCases({
  user,
  /** Each program begins in the application that has been started for the one before. */
  async start() {
    if (!page || page.isClosed()) page = await user.start({ AGENT_START_MS: '1500' })
    return page
  },
  isSent: async (answer, page, paneId) =>
    (await page.evaluate((id) => yelto.lastResponse(id), paneId))?.trim() === answer,
})
