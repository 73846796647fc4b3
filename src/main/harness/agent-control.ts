import type { PaneNeighbours, PtyBackend } from '#main/terminals'
import { type HarnessId, harnessCaps } from '#shared/harness'
import type { AppSettings } from '#shared/settings'
import { type Clock, systemClock } from './clock.ts'
import { ControlService } from './control/control-service.ts'
import { paneHarness } from './pane-harness.ts'
import { PromptDelivery } from './prompts/delivery.ts'
import { createReadinessProbe } from './prompts/probe.ts'
import { AutoContinue, ROUTER_MAX_MID_STREAM } from './resume/auto-continue.ts'
import { turnFile } from './resume/turn-file.ts'
import { isTurnAgent, type TurnOffer, TurnResume, type TurnStore } from './resume/turn-resume.ts'
import type { AgentListeners } from './status/neighbours.ts'

export interface AgentControlDeps {
  clock?: Clock
  backend(): Pick<PtyBackend, 'has' | 'sendText' | 'getBuffer'>
  /** the visible rows of the pane's screen; none while it has no screen */
  rows(paneId: string): readonly string[] | undefined
  settings(): Pick<AppSettings, 'autoContinueOnNetError' | 'agentStatusHooks'>
  notePane(paneId: string, text: string): void
  /** the program of a pane that was running before this start of the application */
  linkedProvider(paneId: string): string | undefined
  /** The pane's model service can be reached now. */
  online(paneId: string, harness: HarnessId): Promise<boolean>
  /** The pane works on the model router's account. */
  onRouter(paneId: string): boolean
  broadcast(channel: 'turns:offer', offers: TurnOffer[]): void
  turnStore?: TurnStore
}

/** Everything through which the application acts on the agents in the panes, wired together. */
export function createAgentControl(deps: AgentControlDeps) {
  const { clock = systemClock, backend, turnStore = turnFile() } = deps
  const control = new ControlService(clock)
  const prompts = new PromptDelivery(
    createReadinessProbe({ rows: deps.rows, readBuffer: (paneId) => backend().getBuffer(paneId) }),
    clock,
  )
  const turns: TurnResume = new TurnResume({
    store: turnStore,
    clock,
    onOffer: () => deps.broadcast('turns:offer', turns.offers()),
  })

  /** The program of the pane, when its failed turns can be tried again. */
  const retried = (paneId: string): HarnessId | undefined => {
    const harness = paneHarness(paneId) ?? (deps.linkedProvider(paneId) === 'codex' ? 'codex' : 'claude')
    return harnessCaps(harness).netRetry ? harness : undefined
  }
  const autoContinue = new AutoContinue({
    clock,
    enabled: () => deps.settings().autoContinueOnNetError && deps.settings().agentStatusHooks,
    alive: (paneId) => backend().has(paneId) && retried(paneId) !== undefined,
    async online(paneId) {
      const harness = retried(paneId)
      return harness !== undefined && deps.online(paneId, harness)
    },
    midStreamLimit: (paneId) => (deps.onRouter(paneId) ? ROUTER_MAX_MID_STREAM : undefined),
    send: (paneId, text) =>
      prompts.submitPrompt(paneId, text, (id, typed, enter) => backend().sendText(id, typed, enter), {
        skipWait: true,
        guardInput: true,
      }),
    note: deps.notePane,
  })

  return {
    control,
    prompts,
    turns,
    autoContinue,

    /** What those who follow the agents' turns tell us. */
    listeners: {
      autoContinue: {
        prompted: (paneId) => autoContinue.prompted(paneId),
        completed: (paneId) => autoContinue.completed(paneId),
        failure: (...failure) => autoContinue.failure(...failure),
        forget: (paneId) => autoContinue.forget(paneId),
      },
      turnResume: {
        status(paneId, status, agent) {
          if (isTurnAgent(agent)) turns.status(paneId, status, agent)
        },
        exited: (paneId) => turns.exited(paneId),
        interrupted: (paneId) => turns.interrupted(paneId),
      },
      delivery: {
        noteAgentEvent: (paneId) => prompts.noteAgentEvent(paneId),
        forget: (paneId) => prompts.forgetPane(paneId),
      },
    } satisfies Partial<AgentListeners>,

    /** What the terminals ask of us. */
    panes: {
      waitForReady: (paneId) => prompts.waitForReady(paneId),
      submitPrompt: (paneId, text, line) =>
        prompts.submitPrompt(paneId, text, (_paneId, typed, enter) => line.sendText(typed, enter)),
      release(paneId) {
        control.unregisterPane(paneId)
        prompts.forgetPane(paneId)
      },
    } satisfies Partial<PaneNeighbours['harness']>,

    /** What pages ask, beside the turns that they accept. */
    requests: {
      turnOffers: () => turns.offers(),
      turnDismiss: () => turns.dismiss(),
    },
  }
}

export type AgentControl = ReturnType<typeof createAgentControl>
