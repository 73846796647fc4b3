import type { CodexStatus, MirrorDeps, PaneNeighbours } from '#main/terminals'
import { codexTerminalSessionRef, codexTerminalTitle, harnessLabel } from '#shared/harness'
import { AttentionQueue } from './attention/queue.ts'
import { type Clock, systemClock } from './clock.ts'
import { paneHarness } from './pane-harness.ts'
import { shellTakesInput } from './prompts/waiting-shell.ts'
import { blockingDialog } from './screens/blocking-dialog.ts'
import { claudeInputEmpty } from './screens/claude.ts'
import { codexNetFailure, codexScreenStatus } from './screens/codex.ts'
import { createClaudeIntake } from './status/claude-intake.ts'
import { ClaudeQuestions } from './status/claude-questions.ts'
import { createCodexIntake } from './status/codex-intake.ts'
import { createLostPrograms } from './status/lost-programs.ts'
import { type AgentListeners, noListeners } from './status/neighbours.ts'
import { HarnessRuntime, type HarnessRuntimeDeps } from './status/runtime.ts'
import { AgentStatuses } from './status/statuses.ts'
import type { AgentStatusEvent } from './status/types.ts'
import { lastAssistantFromTranscript } from './transcripts/claude-transcript.ts'
import { CompletionGate } from './transcripts/completion-gate.ts'
import { fullText, plainTail } from './transcripts/plain-text.ts'

const ATTENTION_TEXT = 300
const LIMIT_TEXT = 300
/** Of a program that reported no answer: what its screen held. */
const LAST_LINES = 40
/** By then the screen of a pane that was found running is drawn, and its agent program known. */
const CATCH_UP_MS = 3000

export interface AgentServiceDeps {
  clock?: Clock
  broadcast(channel: 'agent:status' | 'agent:question' | 'attention:changed', payload: unknown): void
  /** The pane has a process. */
  alive(paneId: string): boolean
  /** What the pane printed last, with its escape sequences. */
  readBuffer(paneId: string): string
  /** the visible rows of the pane's screen; none while it has no screen */
  rows(paneId: string): readonly string[] | undefined
  notePane(paneId: string, text: string): void
  trackMirror: HarnessRuntimeDeps['trackMirror']
  /** The session that a Codex pane shows or is linked to, perhaps cut; empty while it is unknown. */
  codexSessionRef(paneId: string): string
  /** What agents call their conversations and in which sessions they work, on its way to the main window. */
  deliveries: {
    title(paneId: string, title: string): void
    codexSession(paneId: string, ref: string): void
    opencodeSession(paneId: string, sessionId: string): void
  }
  /** Claude Code goes on in another session. */
  noteClaudeSession(paneId: string, sessionId: string): void
  listeners?: Partial<AgentListeners>
}

/** Everything that tells what the agents in the panes do, from what they report and show to what pages ask. */
export function createAgentService(deps: AgentServiceDeps) {
  const { clock = systemClock, broadcast, alive, deliveries } = deps
  const listeners = { ...noListeners, ...deps.listeners }
  const { autoContinue, turnResume, delivery, sleeper, limits, workspaceAgents } = listeners
  const statuses = new AgentStatuses(clock.now)
  const attention = new AttentionQueue(clock)
  attention.initAttention({ broadcast: (items) => broadcast('attention:changed', items) })

  function publish(record: AgentStatusEvent, title: string, message = '') {
    const { paneId, status, error } = record
    broadcast('agent:status', record)
    if (status !== 'waiting') return attention.attentionDropWaiting('pane', paneId)
    const text = (error || message).slice(0, ATTENTION_TEXT)
    attention.attentionPush({ kind: 'pane', refId: paneId, title, text, reason: 'waiting' })
  }

  const runtime = new HarnessRuntime({
    clock,
    statuses,
    alive,
    trackMirror: deps.trackMirror,
    publish(record, { harness, message }) {
      const { paneId, status } = record
      publish(record, harnessLabel(harness), message ?? 'ждёт ответа')
      delivery.noteAgentEvent(paneId)
      if (harness === 'claude' || harness === 'opencode') turnResume.status(paneId, status, harness)
      if (harness === 'claude' && status === 'idle') {
        workspaceAgents.onTurnEnded(paneId, clock.now(), 'ход терминала прерван')
      }
    },
    completed: workspaceAgents.onCompletion,
    title: deliveries.title,
    ready: delivery.noteAgentEvent,
    sessionSwitched: deliveries.opencodeSession,
    netFailure: (paneId, _harness, text, kind) => autoContinue.failure(paneId, text, kind),
    limitHit(paneId, text) {
      limits.report(paneId, { kind: 'unknown', source: 'hook', ...(text && { text: text.slice(0, LIMIT_TEXT) }) })
    },
    prompted: autoContinue.prompted,
    turnDone: autoContinue.completed,
  })

  const gate = new CompletionGate((paneId, { id, text, committedAt = clock.now() }) => {
    const record = statuses.handleAgentCompletion(paneId, 'claude', id, text)
    if (!record) return
    publish(record, harnessLabel('claude'))
    workspaceAgents.onCompletion(paneId, text, committedAt)
  }, clock)

  const claudeHook = createClaudeIntake({
    clock,
    statuses,
    gate,
    questions: new ClaudeQuestions((paneId, question) => broadcast('agent:question', { paneId, ...question }), clock),
    listeners,
    publish: (record, message) => publish(record, harnessLabel(undefined), message),
    reported: (paneId) => runtime.claudeReported(paneId),
    noteClaudeSession: deps.noteClaudeSession,
    notePane: deps.notePane,
  })

  function onCodexStatus(paneId: string, status: CodexStatus) {
    const record = statuses.handleCodexStatus(paneId, status)
    if (!record) return
    turnResume.status(paneId, status, 'codex')
    if (status === 'working') {
      limits.dropContinuation(paneId)
      limits.cancelWait(paneId)
    }
    if (status === 'idle') {
      limits.readCodexReport(paneId)
      workspaceAgents.onPaneIdle(paneId, () => statuses.agentStatusOf(paneId) === 'idle')
    }
    publish(record, 'Codex', 'Codex ждёт разрешения')
    delivery.noteAgentEvent(paneId)
  }

  const codex = createCodexIntake({
    clock,
    statuses,
    alive,
    sessionRef: deps.codexSessionRef,
    bindSession: deliveries.codexSession,
    onStatus: onCodexStatus,
    onCompletion(record, text) {
      // the screen tells of failures only: without this they would all count as one series
      autoContinue.completed(record.paneId)
      // the pane is idle by this already, so the screen that follows tells nobody
      turnResume.status(record.paneId, 'idle', 'codex')
      publish(record, 'Codex')
      workspaceAgents.onCompletion(record.paneId, text, clock.now())
    },
  })

  const lostPrograms = createLostPrograms({
    clock,
    statusOf: (paneId) => statuses.agentStatusOf(paneId),
    isGone: async (paneId) => paneHarness(paneId) !== undefined && (await shellTakesInput(paneId)),
    onLost(paneId) {
      if (paneHarness(paneId) === 'codex') onCodexStatus(paneId, 'idle')
      else runtime.programLost(paneId)
    },
  })

  return {
    statuses,
    attention,
    /** Also the observer that the mirror of the screens tells. */
    runtime,

    /** The pane's program was found running at the start of the application. */
    survived(paneId: string): void {
      clock.after(CATCH_UP_MS, () => runtime.catchUp(paneId, deps.rows(paneId) ?? []))
    },

    /** What the control service receives from hooks, notify programs and plugins. */
    hooks: {
      claude: claudeHook,
      codex: codex.posted,
      opencode: (body: unknown) => runtime.opencodeHook((body ?? {}) as Record<string, unknown>),
    },

    /** How the mirror reads the screens of Codex. */
    screens: {
      codex: {
        status: codexScreenStatus,
        netFailure: codexNetFailure,
        sessionRef: codexTerminalSessionRef,
        title: codexTerminalTitle,
      },
      onCodexStatus(paneId, status) {
        if (!lostPrograms.isLeftOver(paneId, status)) codex.shown(paneId, status)
      },
      onLiveScreen: lostPrograms.printed,
      onCodexTitle: deliveries.title,
      onCodexSession: deliveries.codexSession,
    } satisfies Partial<MirrorDeps>,

    /** What the terminals ask of the agents and tell them. */
    panes: {
      attach: (options) => void runtime.attach(options.paneId, options),
      input: (paneId, data) => runtime.input(paneId, data),
      blockingDialog,
      claudeInputEmpty,
      paneEnded(paneId, reason) {
        autoContinue.forget(paneId)
        turnResume[reason](paneId)
        statuses.clearAgentStatus(paneId)
        gate.cancel(paneId)
        runtime.forget(paneId)
        lostPrograms.forget(paneId)
        attention.attentionDropWaiting('pane', paneId)
        delivery.forget(paneId)
        sleeper.forgetClaudeHooks(paneId)
      },
      paneSlept(paneId) {
        delivery.forget(paneId)
        sleeper.forgetClaudeHooks(paneId)
      },
    } satisfies Partial<PaneNeighbours['harness']>,

    /** What pages ask. */
    requests: {
      agentStatuses: () => statuses.getAgentStatuses(),
      attentionList: () => attention.attentionList(),
      /** One item, or all of them. */
      attentionAck: (id?: string) => attention.attentionAck(id ? [id] : undefined),
      attentionClear: () => attention.attentionClear(),
      /** The pane's last answer, or what is left of one. */
      async lastResponse(paneId: string): Promise<string> {
        const transcript = statuses.getTranscriptPath(paneId)
        return (
          fullText(statuses.completedResponse(paneId)) ||
          (transcript && (await lastAssistantFromTranscript(transcript))) ||
          fullText(plainTail(deps.readBuffer(paneId), LAST_LINES))
        )
      },
    },
  }
}

export type AgentService = ReturnType<typeof createAgentService>
