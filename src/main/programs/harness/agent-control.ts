import type { Settings } from '#main/base/platform'
import type { PaneLinks } from '#main/programs/conversations'
import type { Network } from '#main/programs/network'
import type { Terminals } from '#main/programs/terminals'
import { type HarnessId, harnessCaps } from '#shared/programs/harness'
import { systemClock as clock } from './clock.ts'
import { paneHarness } from './pane-harness.ts'
import { PromptDelivery, type SendText } from './prompts/delivery.ts'
import { createReadinessProbe } from './prompts/probe.ts'
import { AutoContinue } from './resume/auto-continue.ts'
import { STOP_KEYS } from './status/claude-screen.ts'
import type { AgentStatuses } from './status/statuses.ts'

export interface AgentControlDeps {
  settings: Settings
  terminals: Terminals
  statuses: AgentStatuses
  links: Pick<PaneLinks, 'paneSession'>
  /** The program's model service can be reached now. */
  online(harness: HarnessId): Promise<boolean>
  router: Pick<Network, 'onRouter' | 'routerReachable'>
}

/** How the application acts on the agents in panes: it delivers prompts, and continues turns that lost the network. */
export function createAgentControl({ settings, terminals, statuses, links, online, router }: AgentControlDeps) {
  const { mirror } = terminals
  const prompts = new PromptDelivery(
    createReadinessProbe({
      rows: (paneId) => mirror.rows(paneId),
      undimmed: (paneId) => mirror.undimmed(paneId),
      statusOf: (paneId) => statuses.agentStatusEventOf(paneId),
      readBuffer: terminals.getBuffer,
      afterParsed: (paneId, action) => mirror.afterParsed(paneId, action),
    }),
    clock,
  )

  /** The program of the pane, when its failed turns can be tried again. */
  const retried = (paneId: string): HarnessId | undefined => {
    const harness = paneHarness(paneId) ?? (links.paneSession(paneId)?.provider === 'codex' ? 'codex' : 'claude')
    return harnessCaps(harness).netRetry ? harness : undefined
  }
  const autoContinue = new AutoContinue({
    clock,
    enabled: () => settings.current().autoContinueOnNetError && settings.current().agentStatusHooks,
    alive: (paneId) => terminals.has(paneId) && retried(paneId) !== undefined,
    async online(paneId) {
      if (router.onRouter(paneId)) return router.routerReachable()
      const harness = retried(paneId)
      return harness !== undefined && online(harness)
    },
    onRouter: router.onRouter,
    async send(paneId, text) {
      let typed = false
      const stopListening = terminals.on('input', (id, data, typesText) => {
        typed ||= id === paneId && (typesText || STOP_KEYS.includes(data))
      })
      // An Enter after the human's first letters would send them as well, and one after his Ctrl+C an empty line.
      const unlessTyped: SendText = (...sent) => !typed && terminals.sendText(...sent)
      return prompts.submitPrompt(paneId, text, unlessTyped, { skipWait: true }).finally(stopListening)
    },
    note: terminals.notePane,
  })

  terminals.on('input', (paneId, data) => {
    prompts.noteTyped(paneId, data)
    if (autoContinue.waiting(paneId)) autoContinue.userInput(paneId)
  })
  terminals.on('suspended', (paneId) => prompts.forgetPane(paneId))
  terminals.on('exited', ({ paneId }) => {
    autoContinue.forget(paneId)
    prompts.forgetPane(paneId)
  })

  return { prompts, autoContinue }
}
