import type { ListedWorkspace } from '#bridge'
import { brainChoices, resolveBrain } from '#main/assistant/own-agent'
import { type Settings, type StateStore, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import { systemClock } from '#main/base/timing'
import type { Continuation } from '#main/programs/continuation'
import { givesWork, type Harness, sendsLine } from '#main/programs/harness'
import type { LimitFallback } from '#main/programs/limit-fallback'
import type { Network } from '#main/programs/network'
import { findEngine } from '#main/programs/one-shot'
import type { PaneHands } from '#main/programs/pane-hands'
import type { Sleep } from '#main/programs/sleep'
import type { Terminals } from '#main/programs/terminals'
import { sharesFolder } from '#main/project/copies'
import type { Voice } from '#main/voice'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import type { WorkspaceReport } from '#shared/assistant'
import { createEvents } from '#shared/base'
import { harnessCaps, programCan, programCommand } from '#shared/programs/harness'
import type { LoadedState, Workspace } from '#shared/window/state'
import type { PaneDeliveries } from './deliveries.ts'
import { AgentRecords } from './records.ts'
import { WorkspaceAgents, type WorkspaceAgentsDeps } from './service.ts'

export interface WorkspaceAgentsSubsystemDeps {
  settings: Settings
  stored: Pick<ProfileData, 'on'> & { state: Pick<StateStore, 'loadState'> }
  shell: Pick<Shell, 'broadcast' | 'inPage'>
  terminals: Pick<Terminals, 'has' | 'on'>
  network: Pick<Network, 'envForProvider' | 'choicesMade' | 'getPolicy'>
  harness: Pick<
    Harness,
    | 'statusOf'
    | 'statusEventOf'
    | 'awaitsAnswer'
    | 'willContinue'
    | 'lastExchange'
    | 'programInTerminal'
    | 'prompts'
    | 'on'
  >
  continuation: Pick<Continuation, 'goesOn' | 'isOffered'>
  sleep: Pick<Sleep, 'leavesWork'>
  limitFallback: Pick<LimitFallback, 'goesOn'>
  paneHands: Pick<PaneHands, 'submit' | 'on'>
  speaker: Voice['speaker']
}

interface WorkspaceAgentsEvents {
  /** What became of a task that the global agent gave. */
  report: [report: WorkspaceReport]
  /** Such a task waits for the user's answer no longer. `goesOn`: it will be reported anew. */
  unasked: [requestId: string, goesOn: boolean]
}

export function createWorkspaceAgents(deps: WorkspaceAgentsSubsystemDeps) {
  const { settings, stored, shell, terminals, network, harness, paneHands, speaker } = deps
  const { continuation, sleep, limitFallback } = deps
  const events = createEvents<WorkspaceAgentsEvents>('workspace-agents')
  const dir = yeltoPath('yelt-agent')
  let service: WorkspaceAgents | undefined

  /** Panes whose programs have outlived the last run. */
  const adopted = new Set<string>()
  terminals.on('adopted', (paneId) => void adopted.add(paneId))

  async function workspace(wanted: string): Promise<ListedWorkspace | undefined> {
    const { workspaces } = await shell.inPage('list', {})
    return workspaces.find(({ id, archived }) => id === wanted && !archived)
  }

  const createPane: WorkspaceAgentsDeps['createPane'] = async (workspaceId, { agent, title, model, effort }) => {
    const program = programCan(agent, 'ownKind')
      ? { agent }
      : { agent: 'custom' as const, engineId: agent, command: programCommand(agent, settings.current()) }
    const { paneId } = await shell.inPage('createPaneBackground', { workspaceId, ...program, title, model, effort })
    return paneId || undefined
  }

  /** What panes have told of their turns before it was known whether they owe answers. */
  let early: ((deliveries: PaneDeliveries) => void)[] | undefined = []
  function tell(news: (deliveries: PaneDeliveries) => void) {
    if (service) news(service.deliveries)
    else early?.push(news)
  }

  /** Made at its first use, or at the start when panes still owe answers. */
  function agents(): WorkspaceAgents {
    if (service) return service
    service = new WorkspaceAgents({
      dir,
      clock: systemClock,
      settings: () => ({ ...resolveBrain(settings.current()), enabled: settings.current().yeltEnabled }),
      choices: () => brainChoices(settings.current(), network),
      envForProvider: network.envForProvider,
      findEngine,
      workspace,
      createPane,
      statusOf: harness.statusOf,
      awaitsAnswer: harness.awaitsAnswer,
      outlived: (paneId) => adopted.has(paneId) || continuation.goesOn(paneId),
      isOffered: continuation.isOffered,
      failureOf: (paneId) => harness.statusEventOf(paneId)?.error,
      willContinue: harness.willContinue,
      leavesWork: sleep.leavesWork,
      awaitsReset: limitFallback.goesOn,
      goesOn: continuation.goesOn,
      alive: terminals.has,
      programIn: harness.programInTerminal,
      async essence(pane) {
        const { ask, answer } = await harness.lastExchange(pane.id, pane)
        return { task: ask, answer }
      },
      sharesFolder: ({ id, root }) => sharesFolder({ root, parallel: known.get(id)?.parallel }),
      submit: paneHands.submit,
      emit: (event) => shell.broadcast('yelt:ws', event),
      speak: (reply) => settings.current().yeltVoiceReply && speaker.say(reply, 'high'),
      report: (report) => events.emit('report', report),
      unasked: (...news) => events.emit('unasked', ...news),
    })
    early?.forEach(tell)
    early = undefined
    return service
  }

  let known: ReadonlyMap<string, Pick<Workspace, 'parallel'>> = new Map()
  const byId = ({ workspaces }: LoadedState) => new Map(workspaces.map((workspace) => [workspace.id, workspace]))
  stored.on('workspacesLoaded', (state) => {
    known = byId(state)
  })
  stored.on('workspacesSaved', (state) => {
    const before = known
    known = byId(state)
    for (const id of before.keys()) if (!known.has(id) && AgentRecords.isUsed(dir)) agents().forget(id)
  })

  settings.on('saved', (now, before) => {
    if (before.yeltEnabled && !now.yeltEnabled) service?.switchOff(known.keys())
  })

  harness.on('answered', (paneId, answer, endedAt, startedAt) =>
    tell((deliveries) => deliveries.onCompletion(paneId, answer, endedAt, startedAt)),
  )
  harness.on('unanswered', (paneId, end) => tell((deliveries) => deliveries.onTurnEnded(paneId, end)))
  harness.on('status', ({ paneId, status, completion }, program) => {
    // Claude Code tells the end of every turn, and its answer may come minutes later.
    if (status !== 'idle' || completion || !program || harnessCaps(program).status === 'hooks') return
    service?.deliveries.onPaneIdle(paneId)
  })
  paneHands.on('given', (paneId, text) => {
    // An Enter alone sends what was typed before.
    if (!text || givesWork(text)) service?.deliveries.onPrompt(paneId, text)
  })
  terminals.on('input', (paneId, data) => {
    if (!sendsLine(data) || !service?.deliveries.heedsPrompts(paneId)) return
    // An answer to the program gives it nothing to do: it may be about the limit at which it has stopped.
    if (!harness.prompts.asksHuman(paneId) && harness.prompts.hasSentWork(paneId))
      service.deliveries.onPrompt(paneId, harness.prompts.sentLine(paneId) ?? '')
  })
  terminals.on('exited', ({ paneId }) => {
    adopted.delete(paneId)
    service?.deliveries.forgetPane(paneId)
  })
  // The program before may have ended with the application, which nobody is told. The user's next prompt has its own answer.
  terminals.on('spawned', ({ options: { paneId } }) => {
    if (!continuation.goesOn(paneId)) tell((deliveries) => deliveries.forgetPane(paneId))
  })
  terminals.on('removed', (paneId) => service?.deliveries.closePane(paneId))

  return {
    requests: {
      'yeltWs:get': (id) => agents().view(id),
      'yeltWs:submit'(request) {
        if (request.source === 'voice') speaker.stop()
        return agents().submit(request)
      },
      'yeltWs:setMode': (id, mode) => agents().setMode(id, mode),
      'yeltWs:reset': (id) => agents().reset(id),
      'yeltWs:cancel'(id) {
        agents().cancel(id)
        return { ok: true }
      },
      'yeltWs:warm'(id) {
        agents().warm(id)
        return { ok: true }
      },
    },
    start: [
      {
        name: 'wsAgents',
        needs: ['window'],
        run() {
          if (AgentRecords.isOwed(dir)) agents()
          early = undefined
        },
      },
    ],
    upkeep: [
      {
        name: 'wsAgents',
        run: async () => AgentRecords.isUsed(dir) && agents().forgetLost(byId(await stored.state.loadState())),
      },
    ],
    quit: { kills: [{ name: 'wsAgents', run: () => service?.dispose() }] },
    on: events.on,
    delegate: (input: Parameters<WorkspaceAgents['delegate']>[0]) => agents().delegate(input),
    hasResumed: (requestId: string) => agents().hasResumed(requestId),
    mayGoOn: (requestId: string) => agents().deliveries.mayGoOn(requestId),
  } satisfies Subsystem & Record<string, unknown>
}

export type WorkspaceAgentsService = ReturnType<typeof createWorkspaceAgents>
