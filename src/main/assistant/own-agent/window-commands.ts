import type { AppPage } from '#desktop'
import type { AgentAnswer, AgentCommand, AgentCommandUnderWay } from '#shared/assistant'
import type { OwnAgent } from './own-agent.ts'

interface Given extends Omit<AgentCommandUnderWay, 'state'> {
  answered: Promise<AgentAnswer>
  /** The page that gave it, which may be closed since. */
  by: AppPage
}

export interface WindowCommandsDeps {
  agent: Pick<OwnAgent, 'submit' | 'stateOf' | 'cancel'>
  mainPage(): AppPage | undefined
  now(): number
}

/** The last command of each window outlives its page: who loads the window anew sees and stops what is under way. */
export function createWindowCommands({ agent, mainPage, now }: WindowCommandsDeps) {
  const given = new Map<AppPage, Given>()

  /** What a workspace's own window began goes on in the main one when that window closes. */
  function takeOver(page: AppPage): void {
    for (const [other, command] of given) {
      if (!other.isDestroyed()) continue
      given.delete(other)
      given.set(page, command)
    }
  }

  return {
    submit(command: AgentCommand, page: AppPage): Promise<AgentAnswer> {
      const answered = agent.submit(command, page)
      const { source, chatId } = command
      const entry: Given = { source, chatId, givenAt: now(), answered, by: page }
      given.set(page, entry)
      void answered.then((answer) => {
        entry.answer = answer
      })
      return answered
    },

    /** Without a plan, also what the page has taken over. */
    cancel(planId: string | undefined, page: AppPage) {
      const by = given.get(page)?.by ?? page
      if (!planId && by !== page) agent.cancel(undefined, by)
      return agent.cancel(planId, page)
    },

    async underWay(wait: boolean, page: AppPage): Promise<AgentCommandUnderWay | null> {
      if (page === mainPage()) takeOver(page)
      const command = given.get(page)
      if (!command) return null
      if (wait) await command.answered
      const { answered: _, by: __, answer, ...known } = command
      if (!answer || 'error' in answer) return { ...known, answer }
      const state = agent.stateOf(answer.plan.planId)
      return state ? { ...known, answer, state } : null
    },
  }
}
