import { resolveBrain } from '#main/assistant/own-agent'
import { type Settings, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import { findProgram, ownEnvironment } from '#main/programs/chats'
import { type Harness, systemClock } from '#main/programs/harness'
import type { Network } from '#main/programs/network'
import type { Terminals } from '#main/programs/terminals'
import type { Voice } from '#main/voice'
import type { Shell } from '#main/window/shell'
import type { WorkspaceReport } from '#shared/assistant'
import { idOrNothing, objectOrEmpty, onlyObjects, text, textOrEmpty } from '#shared/base'
import { AgentRecords } from './records.ts'
import type { RosterPane } from './roster.ts'
import { type RosterWorkspace, WorkspaceAgents, type WorkspaceAgentsDeps } from './service.ts'

export interface WorkspaceAgentsSubsystemDeps {
  settings: Settings
  shell: Pick<Shell, 'broadcast' | 'inPage'>
  terminals: Pick<Terminals, 'has' | 'sendText' | 'on'>
  network: Pick<Network, 'envForProvider'>
  harness: Pick<Harness, 'prompts' | 'statusOf' | 'lastExchange' | 'on'>
  speaker: Voice['speaker']
  /** Hears what became of a task that the global agent gave. */
  report(report: WorkspaceReport): Promise<void>
}

const asPane = ({ id, title, ...pane }: Record<string, unknown>): RosterPane => ({
  id: text(id),
  title: text(title),
  agent: textOrEmpty(pane.agent),
  model: idOrNothing(pane.model),
  effort: idOrNothing(pane.effort),
  customCommand: idOrNothing(pane.customCommand),
  engineId: idOrNothing(pane.engineId),
})

export function createWorkspaceAgents(deps: WorkspaceAgentsSubsystemDeps) {
  const { settings, shell, terminals, network, harness, speaker } = deps
  const { prompts } = harness
  const dir = yeltoPath('yelt-agent')
  let service: WorkspaceAgents | undefined

  async function workspace(wanted: string): Promise<RosterWorkspace | undefined> {
    const { workspaces } = objectOrEmpty(await shell.inPage('list', {}))
    const found = onlyObjects(workspaces).find(({ id, archived }) => id === wanted && archived !== true)
    return found && { id: wanted, name: text(found.name), panes: onlyObjects(found.panes).map(asPane) }
  }

  const createPane: WorkspaceAgentsDeps['createPane'] = async (workspaceId, { agent, title, model, effort }) => {
    const command = settings.current().opencodeCmd || 'opencode'
    const program = agent === 'opencode' ? { agent: 'custom', engineId: agent, command } : { agent }
    const made = await shell.inPage('createPaneBackground', { workspaceId, ...program, title, model, effort })
    return idOrNothing(objectOrEmpty(made).paneId)
  }

  /** Made at its first use, or at the start when panes still owe answers. */
  function agents(): WorkspaceAgents {
    service ??= new WorkspaceAgents({
      dir,
      clock: systemClock,
      settings: () => ({ ...resolveBrain(settings.current()), enabled: settings.current().yeltEnabled }),
      networkEnv: async (engine) => (await network.envForProvider(engine)) ?? undefined,
      baseEnv: () => ({ ...ownEnvironment(), CLAUDE_CODE_FORCE_SESSION_PERSISTENCE: '1' }),
      locate: (name) => findProgram(name, { env: ownEnvironment() }),
      workspace,
      createPane,
      ensurePane: (paneId) => shell.inPage('ensurePane', { paneId }),
      statusOf: harness.statusOf,
      alive: terminals.has,
      async essence(paneId) {
        const { ask, answer } = await harness.lastExchange(paneId)
        return { task: ask, answer }
      },
      promptReady: (paneId) => prompts.promptReady(paneId),
      submitPrompt: (paneId, prompt, stopped) =>
        prompts.submitPrompt(paneId, prompt, (...typed) => !stopped() && terminals.sendText(...typed)),
      takeRefusal: (paneId) => prompts.takeSubmitRefusal(paneId),
      emit: (event) => shell.broadcast('yelt:ws', event),
      speak: (reply) => settings.current().yeltVoiceReply && speaker.say(reply, 'high'),
      report: (report) =>
        void deps.report(report).catch((error) => console.error('[YeltoAgent/global] отчёт не сохранён', error)),
    })
    return service
  }

  harness.on('answered', (paneId, answer, endedAt, startedAt) =>
    service?.deliveries.onCompletion(paneId, answer, endedAt, startedAt),
  )
  harness.on('claudeHook', ({ paneId, event, lastAssistantMessage }) => {
    if (event === 'Stop' && !lastAssistantMessage.trim()) service?.deliveries.onTurnEnded(paneId)
  })
  harness.on('status', ({ paneId, status, event, completion }, program) => {
    // Told only of turns that nobody continues.
    if (event === 'StopFailure') return service?.deliveries.onTurnEnded(paneId, 'ход терминала оборвался ошибкой')
    if (status !== 'idle' || completion) return
    if (program === 'codex') service?.deliveries.onPaneIdle(paneId)
    else if (event === 'Interrupted') service?.deliveries.onTurnEnded(paneId, 'ход терминала прерван')
  })
  terminals.on('exited', ({ paneId }) => service?.deliveries.forgetPane(paneId))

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
        run: () => void (AgentRecords.awaitsAnswers(dir) && agents()),
      },
    ],
    quit: { kills: [{ name: 'wsAgents', run: () => service?.dispose() }] },
    delegate: (input: Parameters<WorkspaceAgents['delegate']>[0]) => agents().delegate(input),
  } satisfies Subsystem & Record<string, unknown>
}

export type WorkspaceAgentsService = ReturnType<typeof createWorkspaceAgents>
