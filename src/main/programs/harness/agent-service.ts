import type { Send } from '#bridge'
import { systemClock as clock } from '#main/base/timing'
import type { PaneLinks } from '#main/programs/conversations'
import { codexHome, isCodexHelper, recentCodexRollout } from '#main/programs/sessions'
import type { SpawnOptions, Terminals } from '#main/programs/terminals'
import type { Events } from '#shared/base'
import { platform } from '#shared/platform'
import {
  type AgentStatus,
  type AgentStatusEvent,
  type HarnessId,
  harnessLabel,
  harnessOf,
  reportsTurns,
  START_QUESTION,
  startOfSessionId,
} from '#shared/programs/harness'
import { AttentionQueue } from './attention/queue.ts'
import type { HarnessEvents } from './events.ts'
import { isHandStarted, paneHarness } from './pane-harness.ts'
import type { PromptDelivery } from './prompts/delivery.ts'
import { asksHuman } from './prompts/readiness.ts'
import { folderInPane, holdsPane, panesLeftToShell } from './prompts/waiting-shell.ts'
import type { AutoContinue } from './resume/auto-continue.ts'
import { claudePromptReady } from './screens/claude.ts'
import { codexScreenStatus } from './screens/codex.ts'
import { shownQuestion } from './screens/question.ts'
import { isResized, type Rows } from './screens/rows.ts'
import { createClaudeIntake } from './status/claude-intake.ts'
import { ClaudeQuestions } from './status/claude-questions.ts'
import { createCodexByHand } from './status/codex-by-hand.ts'
import { createCodexIntake } from './status/codex-intake.ts'
import { createCodexScreen } from './status/codex-screen.ts'
import { createCodexTurns } from './status/codex-turns.ts'
import { COMPACTION } from './status/hook-post.ts'
import { createLostPrograms } from './status/lost-programs.ts'
import { createOutlived } from './status/outlived.ts'
import { HarnessRuntime } from './status/runtime.ts'
import { type AgentStatuses, isOpenQuestion } from './status/statuses.ts'
import { unheardAnswer, unheardSession } from './status/unheard-claude.ts'
import type { PaneTitles } from './titles/pane-titles.ts'
import { type CompletedTurn, lastAssistantFromTranscript } from './transcripts/claude-transcript.ts'
import { CompletionGate } from './transcripts/completion-gate.ts'
import { fullText, plainTail } from './transcripts/plain-text.ts'

const ATTENTION_TEXT = 300
/** How many lines of output stand in for the answer of a program that reported none. */
const LAST_LINES = 40
const SHELL_IS_COVERED =
  'Командная строка при запуске открыла другую программу. Агент запустится, когда вы из неё выйдете'

export interface AgentServiceDeps {
  broadcast: Send
  events: Events<HarnessEvents>
  terminals: Terminals
  statuses: AgentStatuses
  links: Pick<PaneLinks, 'paneSession' | 'holderOf' | 'noteFile'>
  titles: PaneTitles
  prompts: Pick<PromptDelivery, 'noteAgentEvent' | 'awaitsLaunch' | 'asksBeforeLaunch' | 'entersTurn'>
  autoContinue: Pick<AutoContinue, 'prompted' | 'completed' | 'failure' | 'waiting'>
}

/** Finds out what the agents in the panes do, from what they report and what their screens show. */
export function createAgentService(deps: AgentServiceDeps) {
  const { broadcast, events, terminals, statuses, links, titles, prompts, autoContinue } = deps
  const { mirror, has: alive } = terminals
  const attention = new AttentionQueue(clock)
  attention.initAttention({
    broadcast: (items) => broadcast('attention:changed', items),
    pushed: (item, isNews) => events.emit('attention', item, isNews),
    goesOn: (kind, refId) => events.emit('goesOn', kind, refId),
  })

  /** what the programs say that they ask */
  const asked = new Map<string, string>()
  /** The panes whose question is not drawn yet; each tells the human of it. */
  const undrawn = new Map<string, () => void>()
  /** By pane, the question that it showed when somebody began to answer it. */
  const seen = new Map<string, string>()
  /** What the pane's program wants to know or to do. */
  const questionOf = (paneId: string) => asked.get(paneId) || shownQuestion(mirror.rows(paneId) ?? [])

  function askHuman({ paneId, event, error }: AgentStatusEvent, harness: HarnessId | undefined) {
    const question = error || questionOf(paneId)
    const text = (question || `${harnessLabel(harness)} ждёт ответа`).slice(0, ATTENTION_TEXT)
    const inDialog = event === START_QUESTION && { inDialog: true as const }
    const item = { kind: 'pane', refId: paneId, title: harnessLabel(harness), text, reason: 'waiting' } as const
    attention.attentionPush({ ...item, ...inDialog })
    return question !== ''
  }

  function show(record: AgentStatusEvent, harness: HarnessId | undefined, message = '') {
    const { paneId, status } = record
    broadcast('agent:status', record)
    asked.set(paneId, message)
    undrawn.delete(paneId)
    seen.delete(paneId)
    if (status !== 'waiting') attention.attentionDropWaiting('pane', paneId)
    else if (!askHuman(record, harness)) undrawn.set(paneId, () => askHuman(record, harness))
  }
  function publish(record: AgentStatusEvent, harness: HarnessId | undefined, message?: string) {
    show(record, harness, message)
    lostPrograms.reported(record.paneId)
    events.emit('status', record, harness)
  }

  /** Another question may take the place of an answered one so quickly that nobody reports anything between them. */
  function tellNextQuestion(paneId: string, harness: HarnessId | undefined, rows: Rows) {
    const before = seen.get(paneId)
    if (!before || !isOpenQuestion(statuses.agentStatusEventOf(paneId))) return
    // Once it is answered, what the agent works on may look like one.
    if (!asksHuman(harness, rows)) return
    const question = shownQuestion(rows)
    if (isResized(before, question)) return
    for (const status of ['working', 'waiting'] as const) {
      const record = statuses.handleHarnessStatus(paneId, status, 'NextQuestion')
      if (record) publish(record, harness, question)
    }
  }

  /** Answers the session's file. */
  async function noteUnheardSession(paneId: string): Promise<string | undefined> {
    const session = await unheardSession(paneId)
    if (!session) return undefined
    titles.claudeSession(paneId, session.sessionId)
    void links.noteFile(paneId, session.path)
    return session.path
  }

  const runtime: HarnessRuntime = new HarnessRuntime({
    clock,
    statuses,
    terminals,
    events,
    titles,
    prompts,
    autoContinue,
    noteUnheardSession,
    unheardAnswer: async (paneId, since) => {
      const path = await noteUnheardSession(paneId)
      return path ? unheardAnswer(path, since) : undefined
    },
    claudeAnswered: (...turn) => claudeAnswered(...turn),
    publish,
  })

  function claudeAnswered(paneId: string, { id, text, committedAt = clock.now() }: CompletedTurn) {
    const { status = 'idle', event = '', error } = statuses.agentStatusEventOf(paneId) ?? {}
    const record = statuses.handleAgentCompletion(paneId, 'claude', id, text)
    if (!record) return
    publish(record, 'claude')
    events.emit('answered', paneId, text, committedAt)
    // Hooks of the user's held up the end of the turn, and the program is at his next prompt by now.
    const next = status !== 'idle' && statuses.handleHarnessStatus(paneId, status, event, error)
    if (next) publish(next, 'claude')
  }
  const gate = new CompletionGate(claudeAnswered, clock)

  const claudeHook = createClaudeIntake({
    statuses,
    gate,
    questions: new ClaudeQuestions((paneId, question) => broadcast('agent:question', { paneId, ...question }), clock),
    autoContinue,
    asks: (paneId) => asksHuman('claude', mirror.rows(paneId) ?? []),
    isYetToAsk: (paneId) => undrawn.has(paneId),
    publish(record, message) {
      publish(record, 'claude', message)
      // Told only of turns that nobody continues.
      if (record.event === 'StopFailure') events.emit('unanswered', record.paneId, 'failed')
    },
    ready: (paneId) => prompts.noteAgentEvent(paneId),
    reported(post) {
      runtime.claudeReported(post.paneId)
      if (post.event === COMPACTION && post.source === 'manual') runtime.claudeCompacts(post.paneId)
      events.emit('claudeHook', post)
      if (post.event === 'Stop' && !post.lastAssistantMessage.trim()) events.emit('unanswered', post.paneId, 'silent')
    },
    holdsPane: ({ paneId, pid }) => holdsPane(pid, paneId),
    isInSession: ({ paneId, sessionId }) => links.paneSession(paneId)?.sessionId === sessionId,
    async beganAnew({ paneId, pid }) {
      // Our own command names the pane.
      if (!(await holdsPane(pid, paneId)) || (await platform.processCommandLine(pid)).includes(paneId)) return
      events.emit('beganAnew', paneId, await folderInPane(paneId))
    },
    noteClaudeSession: titles.claudeSession,
    notePane: terminals.notePane,
  })

  function onCodexStatus(paneId: string, status: AgentStatus) {
    const record = statuses.handleCodexStatus(paneId, status)
    if (record) publish(record, 'codex')
    prompts.noteAgentEvent(paneId)
  }

  function codexSession(paneId: string): string {
    const link = links.paneSession(paneId)
    const shown = codexScreen.sessionRef(paneId)
    return shown ? startOfSessionId(shown) : (link?.provider === 'codex' && link.sessionId) || ''
  }

  const codex = createCodexIntake({
    clock,
    statuses,
    alive,
    asks: (paneId) => asksHuman('codex', mirror.rows(paneId) ?? []),
    sessionRef: codexSession,
    bindSession: titles.codexSession,
    readTurns: (paneId) => codexTurns.printed(paneId, false),
    onStatus(paneId, status) {
      // Hooks may tell of the last turn when its program has already been missed.
      if (!lostPrograms.isLeftOver(paneId, status)) onCodexStatus(paneId, status)
    },
    // Whoever has given it another prompt meanwhile wants no continue of the turn that broke off.
    onStarted(paneId) {
      autoContinue.prompted(paneId)
      events.emit('turnBegan', paneId)
    },
    onCompletion(record, text) {
      // Resets the count of network failures; the screen reports only failures, never a success.
      autoContinue.completed(record.paneId)
      publish(record, 'codex')
      events.emit('answered', record.paneId, text, clock.now())
    },
    onUnanswered: (paneId, end) => events.emit('unanswered', paneId, end),
    onNetFailure: (paneId, failure) => runtime.onCodexNetFailure(paneId, failure),
    onFailure: (paneId, error) => runtime.turnFailed(paneId, { event: 'CodexSession', text: error, error }),
  })

  const codexHomeOf = (paneId: string) => codexHome(links.paneSession(paneId)?.storeEnv)
  const codexByHand = createCodexByHand({
    clock,
    homeOf: codexHomeOf,
    isOfOther: (paneId, sessionId) => (links.holderOf({ provider: 'codex', sessionId }) ?? paneId) !== paneId,
    onFound(paneId, sessionId) {
      const link = links.paneSession(paneId)
      if (link?.provider === 'codex' && link.sessionId !== sessionId) titles.codexSession(paneId, sessionId)
    },
  })

  const codexTurns = createCodexTurns({
    clock,
    homeOf: codexHomeOf,
    sessionRef: codexSession,
    wasAtWork: (paneId) => outlived.wasAtWork(paneId),
    onSession: codex.forget,
    onFound: titles.codexSession,
    onTurn: codex.turn,
  })

  const outlived: ReturnType<typeof createOutlived> = createOutlived({
    clock,
    mirror,
    statuses,
    links,
    runtime,
    answered: claudeAnswered,
    lookAtCodex: (paneId) => codexTurns.printed(paneId, false),
  })

  const lostPrograms = createLostPrograms({
    clock,
    statusOf: (paneId) => statuses.agentStatusOf(paneId),
    // Of other programs it is only guessed that they work; they may also end when they are done.
    async gone(paneIds) {
      const isStarted = (paneId: string) => reportsTurns(paneHarness(paneId)) && !prompts.awaitsLaunch(paneId)
      const left = await panesLeftToShell(paneIds.filter(isStarted))
      // Whoever closes a pane ends its program a moment before the shell.
      return left.filter((paneId) => terminals.has(paneId) && !terminals.isEnding(paneId))
    },
    onLost(paneId) {
      codex.missed(paneId)
      runtime.programLost(paneId)
    },
    isHandStarted,
    onHandStartedGone(paneId) {
      runtime.handStartedEnded(paneId)
      statuses.clearAgentStatus(paneId)
      attention.attentionDropWaiting('pane', paneId)
    },
  })

  const codexScreen: ReturnType<typeof createCodexScreen> = createCodexScreen({
    onStatus(paneId, status) {
      if (!lostPrograms.isLeftOver(paneId, status)) codex.shown(paneId, status)
    },
    // The session file tells it too.
    onNetFailure: (paneId, failure) => !codex.hasTurns(paneId) && runtime.onCodexNetFailure(paneId, failure),
    onStopped: (paneId) => !codex.hasTurns(paneId) && events.emit('unanswered', paneId, 'stopped'),
    onTitle: titles.title,
    async isHelper(paneId, ref) {
      const session = startOfSessionId(ref)
      // The user may have gone on with a side chat in a pane of its own.
      const isOwn = links.paneSession(paneId)?.sessionId.startsWith(session)
      return !isOwn && isCodexHelper(codexHomeOf(paneId), session)
    },
    onSession: titles.codexSession,
  })

  /**
   * The pane waits for the user, who is asked something before its program starts; the returned function ends that. No
   * `status` is announced, since none of an agent's turns begins or ends.
   */
  function askBeforeStart(paneId: string, harness: HarnessId | undefined, event: string, question: string) {
    const record = statuses.handleHarnessStatus(paneId, 'waiting', event)
    if (!record) return () => {}
    show(record, harness, question)
    return () => {
      statuses.clearAgentStatus(paneId)
      show({ ...record, event: START_QUESTION, status: 'idle' }, harness)
    }
  }

  /** By pane: its shell's start script asks something, and the program starts after the answer. */
  const shellAsks = new Map<string, () => void>()
  function shellAnswered(paneId: string) {
    const end = shellAsks.get(paneId)
    shellAsks.delete(paneId)
    end?.()
  }

  mirror.on('screen', (paneId, rows, live) => {
    const harness = paneHarness(paneId)
    if (!prompts.asksBeforeLaunch(paneId)) shellAnswered(paneId)
    else if (harness && !shellAsks.has(paneId)) {
      const isCovered = terminals.output.termModeTracker(paneId).state.alt
      const question = isCovered ? SHELL_IS_COVERED : (rows.findLast((row) => row.trim())?.trim() ?? '')
      shellAsks.set(paneId, askBeforeStart(paneId, harness, 'ShellQuestion', question))
    }
    if (live) lostPrograms.printed(paneId)
    const tellQuestion = undrawn.get(paneId)
    if (tellQuestion && questionOf(paneId)) {
      undrawn.delete(paneId)
      tellQuestion()
    }
    tellNextQuestion(paneId, harness, rows)
    if (harness === 'codex') {
      codexScreen.screen(paneId, rows, live)
      const status = codexScreenStatus(rows)
      const works = status === 'working'
      if (status === 'idle' || codexScreen.tellsSession(paneId)) codexByHand.forget(paneId)
      else if (works && live) void codexByHand.works(paneId, rows)
      codexTurns.printed(paneId, works)
    } else if (harness && live) {
      // Only another Claude Code waits for a prompt there: an editor covers what the lost one has left, and gives it back.
      const isLeftOver =
        harness === 'claude' &&
        lostPrograms.isLeftOver(paneId, 'working') &&
        lostPrograms.isLeftOver(paneId, claudePromptReady(rows) ? 'idle' : 'working')
      if (!isLeftOver) runtime.onScreen(paneId, harness, rows)
    }
  })
  mirror.on('title', (paneId, title) => {
    const harness = paneHarness(paneId)
    if (harness === 'codex') codexScreen.title(paneId, title)
    else if (harness) runtime.onTitle(paneId, harness, title)
  })
  mirror.on('dropped', codexScreen.forget)

  terminals.on('input', (paneId, data) => runtime.input(paneId, data))
  terminals.on('pressed', (paneId) => {
    if (seen.get(paneId) || !statuses.hasBegun(paneId) || !isOpenQuestion(statuses.agentStatusEventOf(paneId))) return
    seen.set(paneId, shownQuestion(mirror.rows(paneId) ?? []))
  })
  // A prompt that the application types begins a turn like one from the keyboard.
  terminals.on('submitted', (paneId, text) => {
    runtime.input(paneId, '\r')
    if (prompts.entersTurn(paneId, text)) lostPrograms.prompted(paneId)
  })
  terminals.on('adopted', outlived.catchUp)
  terminals.on('spawned', ({ options }) => {
    codexTurns.follow(options.paneId, false)
    codexScreen.spawned(options.paneId)
  })
  terminals.on('adopted', (paneId) => codexTurns.follow(paneId, true))
  terminals.on('launched', shellAnswered)
  terminals.on('suspended', (paneId) => {
    shellAnswered(paneId)
    runtime.forget(paneId)
    codexTurns.forget(paneId)
  })
  terminals.on('exited', ({ paneId }) => {
    shellAsks.delete(paneId)
    statuses.clearAgentStatus(paneId)
    gate.cancel(paneId)
    asked.delete(paneId)
    undrawn.delete(paneId)
    seen.delete(paneId)
    runtime.forget(paneId)
    codexTurns.forget(paneId)
    codexByHand.forget(paneId)
    lostPrograms.forget(paneId)
    outlived.forget(paneId)
    attention.attentionDropWaiting('pane', paneId)
  })
  terminals.on('gone', (paneId) => {
    statuses.forget(paneId)
    gate.forget(paneId)
  })

  return {
    attention,
    runtime,
    outlived,
    showsOtherSession: codexScreen.showsOther,
    /** By "/clear" the user has left the pane's session of Codex. The next one is written down with its first prompt. */
    async showsUnbegunSession(paneId: string): Promise<boolean> {
      const { provider, sessionId = '' } = links.paneSession(paneId) ?? {}
      const shown = startOfSessionId(codexScreen.sessionRef(paneId) ?? '')
      if (provider !== 'codex' || !sessionId || !shown || sessionId.startsWith(shown)) return false
      return !(await recentCodexRollout(codexHomeOf(paneId), shown))
    },
    /** What waits in the pane's Codex for the end of its turn, as its screen shows it. */
    queuedInCodex: (paneId: string) => (alive(paneId) ? codexScreen.queued(paneId, mirror.rows(paneId) ?? []) : []),

    /** What the control service receives from hooks, notify programs and plugins. */
    hooks: {
      claude: claudeHook,
      codex: codex.posted,
      opencode: (body: unknown) => runtime.opencodeHook((body ?? {}) as Record<string, unknown>),
    },

    /** The application asks the user something before it starts the pane's program. */
    askedBeforeStart: (options: SpawnOptions, question: string): (() => void) =>
      askBeforeStart(options.paneId, harnessOf(options), START_QUESTION, question),

    /** What the pane asks, or why its turn failed, else its last answer; without one, its last output. */
    async lastResponse(paneId: string): Promise<string> {
      const status = statuses.agentStatusEventOf(paneId)
      const untold = isOpenQuestion(status) ? questionOf(paneId) : status?.error
      if (untold) return untold
      const transcript = statuses.getTranscriptPath(paneId)
      return (
        fullText(statuses.completedResponse(paneId)) ||
        (transcript && (await lastAssistantFromTranscript(transcript))) ||
        fullText(plainTail(terminals.getBuffer(paneId), LAST_LINES))
      )
    },
  }
}
