import type { Settings } from '#main/base/platform'
import { steadyClock as clock } from '#main/base/timing'
import type { PaneLinks } from '#main/programs/conversations'
import type { Network } from '#main/programs/network'
import type { Terminals } from '#main/programs/terminals'
import { type HarnessId, harnessCaps } from '#shared/programs/harness'
import { STOP_KEYS } from '#shared/programs/terminals'
import { paneHarness } from './pane-harness.ts'
import { PromptDelivery } from './prompts/delivery.ts'
import { createReadinessProbe } from './prompts/probe.ts'
import { withEnter } from './prompts/send-key.ts'
import { StartStages } from './prompts/start-stages.ts'
import { AutoContinue, type AutoContinueDeps } from './resume/auto-continue.ts'
import type { AgentStatuses } from './status/statuses.ts'

export interface AgentControlDeps {
  settings: Settings
  terminals: Terminals
  statuses: AgentStatuses
  links: Pick<PaneLinks, 'paneSession'>
  /** The model service of the pane's program can be reached now; `undefined` when only the program can tell. */
  online(paneId: string, harness: HarnessId): Promise<boolean | undefined>
  goOnAnew: AutoContinueDeps['goOnAnew']
  callHuman: AutoContinueDeps['callHuman']
  /** The pane's program shows another session than its own, which would get what is typed. */
  showsOtherSession(paneId: string): boolean
  router: Pick<Network, 'onRouter' | 'routerReachable' | 'lacksVpn'>
}

/** He writes, sends or stops something. Other keys only scroll, or move through a list. */
const goesOnHimself = (data: string, typesText: boolean): boolean => typesText || STOP_KEYS.includes(data)

/** How the application acts on the agents in panes: it delivers prompts, and continues turns that lost the network. */
export function createAgentControl(deps: AgentControlDeps) {
  const { settings, terminals, statuses, links, online, goOnAnew, callHuman, router } = deps
  const { mirror } = terminals
  const probe = createReadinessProbe({
    rows: (paneId) => mirror.rows(paneId),
    undimmed: (paneId) => mirror.undimmed(paneId),
    rowsToCursor: (paneId) => mirror.rowsToCursor(paneId),
    typedLines: (paneId, harness) => mirror.typedLines(paneId, harness),
    showsOtherSession: deps.showsOtherSession,
    statusOf: (paneId) => statuses.agentStatusEventOf(paneId),
    readBuffer: terminals.getBuffer,
    fullScreen: (paneId) => terminals.has(paneId) && terminals.output.termModeTracker(paneId).state.alt,
    sessionOf: links.paneSession,
    afterParsed: (paneId, action) => mirror.afterParsed(paneId, action),
  })
  const prompts = new PromptDelivery(probe, clock, terminals)
  terminals.hearKeys((paneId, keys) => withEnter(keys, () => probe.ownSendKeys(paneId)))
  const starts = new StartStages({
    rows: (paneId) => mirror.rows(paneId) ?? [],
    isEnding: terminals.isEnding,
    probe,
    prompts,
    clock,
  })
  terminals.on('launching', (paneId) => starts.begin(paneId))
  terminals.on('spawned', ({ options }) => starts.spawned(options.paneId))
  terminals.on('launched', (paneId) => starts.launched(paneId))
  terminals.on('output', (paneId) => starts.noteOutput(paneId))
  terminals.on('released', (paneId) => starts.forget(paneId))
  terminals.on('suspended', (paneId) => starts.forget(paneId))
  terminals.on('gone', (paneId) => starts.end(paneId))

  /** The program of the pane, when its failed turns can be tried again. */
  const retried = (paneId: string): HarnessId | undefined => {
    const harness = paneHarness(paneId) ?? (links.paneSession(paneId)?.provider === 'codex' ? 'codex' : 'claude')
    return harnessCaps(harness).netRetry ? harness : undefined
  }
  const mayContinue = () => settings.current().autoContinueOnNetError && settings.current().agentStatusHooks
  const autoContinue = new AutoContinue({
    clock,
    enabled: mayContinue,
    alive: (paneId) => terminals.has(paneId) && retried(paneId) !== undefined,
    async online(paneId) {
      if (router.onRouter(paneId)) return router.routerReachable()
      const harness = retried(paneId)
      return harness ? online(paneId, harness) : false
    },
    lacksVpn: router.lacksVpn,
    onRouter: router.onRouter,
    goOnAnew,
    async send(paneId) {
      const typed = new AbortController()
      // The human goes on by himself. Once the text is typed, his letters come behind its Enter.
      const stopListening = terminals.on('input', (id, data, typesText) => {
        if (id === paneId && goesOnHimself(data, typesText)) typed.abort()
      })
      const { signal } = typed
      const { ok } = await prompts
        .submit(paneId, prompts.continuation(paneId, 'network'), { skipWait: true, forAgent: true, signal })
        .finally(stopListening)
      return ok
    },
    note: terminals.notePane,
    callHuman,
  })

  settings.on('saved', () => mayContinue() || autoContinue.switchOff())
  terminals.on('input', (paneId, data, typesText) => {
    // Keys that no program gets are lost.
    if (terminals.has(paneId) || terminals.isLaunching(paneId)) {
      if (data === '\t' && paneHarness(paneId) === 'codex') prompts.noteTab(paneId)
      if (data === '\x13' && paneHarness(paneId) === 'claude') prompts.notePutAside(paneId)
      prompts.noteTyped(paneId, data)
    }
    if (goesOnHimself(data, typesText) && autoContinue.waiting(paneId)) autoContinue.userInput(paneId)
  })
  terminals.on('launching', (paneId) => prompts.noteLaunching(paneId))
  // A launch that was refused is awaited no longer either.
  for (const end of ['launched', 'released'] as const) terminals.on(end, (paneId) => prompts.noteLaunched(paneId))
  terminals.on('spawned', ({ options }) => prompts.noteStart(options.paneId))
  terminals.on('suspended', (paneId) => prompts.forgetPane(paneId))
  terminals.on('exited', ({ paneId }) => {
    autoContinue.forget(paneId)
    prompts.forgetPane(paneId)
  })

  return { prompts, starts, autoContinue }
}
