import type { ListedWorkspace } from '#bridge'
import { resolveBrain } from '#main/assistant/own-agent'
import { type Settings, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import { systemClock } from '#main/base/timing'
import type { Harness } from '#main/programs/harness'
import type { Network } from '#main/programs/network'
import { findEngine } from '#main/programs/one-shot'
import type { Terminals } from '#main/programs/terminals'
import type { Voice } from '#main/voice'
import type { Shell } from '#main/window/shell'
import type { WorkspaceReport } from '#shared/assistant'
import { AgentRecords } from './records.ts'
import { WorkspaceAgents, type WorkspaceAgentsDeps } from './service.ts'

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

export function createWorkspaceAgents(deps: WorkspaceAgentsSubsystemDeps) {
  const { settings, shell, terminals, network, harness, speaker } = deps
  const { prompts } = harness
  const dir = yeltoPath('yelt-agent')
  let service: WorkspaceAgents | undefined

  async function workspace(wanted: string): Promise<ListedWorkspace | undefined> {
    const { workspaces } = await shell.inPage('list', {})
    return workspaces.find(({ id, archived }) => id === wanted && !archived)
  }

  const createPane: WorkspaceAgentsDeps['createPane'] = async (workspaceId, { agent, title, model, effort }) => {
    const command = settings.current().opencodeCmd || 'opencode'
    const program = agent === 'opencode' ? { agent: 'custom' as const, engineId: agent, command } : { agent }
    const { paneId } = await shell.inPage('createPaneBackground', { workspaceId, ...program, title, model, effort })
    return paneId || undefined
  }

  /** Made at its first use, or at the start when panes still owe answers. */
  function agents(): WorkspaceAgents {
    service ??= new WorkspaceAgents({
      dir,
      clock: systemClock,
      settings: () => ({ ...resolveBrain(settings.current()), enabled: settings.current().yeltEnabled }),
      envForProvider: network.envForProvider,
      findEngine,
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
      submitPrompt: (paneId, prompt, signal) =>
        prompts.submitPrompt(paneId, prompt, (...typed) => !signal.aborted && terminals.sendText(...typed)),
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
