import { existsSync } from 'node:fs'
import { pidAlive } from '#shared/platform'
import type { AgentStatusEvent } from '#shared/programs/harness'
import type { ClaudeHookPost } from '../claude-hooks.ts'
import type { AutoContinue } from '../resume/auto-continue.ts'
import { readClosedClaudeAnswer } from '../transcripts/claude-transcript.ts'
import type { CompletionGate } from '../transcripts/completion-gate.ts'
import { fullText } from '../transcripts/plain-text.ts'
import type { ClaudeQuestions } from './claude-questions.ts'
import { hookMeansActivity, isToolEvent, notificationNeedsHuman, readClaudeHook } from './hook-post.ts'
import { type AgentStatuses, isOpenQuestion } from './statuses.ts'
import { stopFailureNeedsHuman, stopFailureRetryKind } from './stop-failure.ts'

export interface ClaudeIntakeDeps {
  statuses: AgentStatuses
  gate: CompletionGate
  questions: ClaudeQuestions
  autoContinue: Pick<AutoContinue, 'prompted' | 'completed' | 'failure'>
  /** The pane's screen shows a question. */
  asks(paneId: string): boolean
  /** The pane's program has told of its question, and not drawn it yet. */
  isYetToAsk(paneId: string): boolean
  publish(record: AgentStatusEvent, message: string): void
  /** The program is up and can take a prompt. */
  ready(paneId: string): void
  /** A post of the pane's own agent: Claude Code runs in the pane, which may have been made as a shell. */
  reported(post: ClaudeHookPost): void
  /** The program reads what is typed into the pane; others may run in terminals that were opened from there. */
  holdsPane(program: Pick<ClaudeHookPost, 'paneId' | 'pid'>): Promise<boolean>
  /** The pane is known to work in the session of the post. */
  isInSession(post: ClaudeHookPost): boolean
  /** The program knows nothing of what it was told in the conversation before. */
  beganAnew(post: ClaudeHookPost): Promise<void>
  /** The pane goes on in another session. */
  noteClaudeSession(paneId: string, sessionId: string): void
  notePane(paneId: string, text: string): void
}

/** The user has gone on in another session: by "/clear", "/resume" or "/branch". */
const OTHER_SESSION = ['clear', 'resume', 'fork']
/** Events that come seldom enough to ask then who has the pane. */
const BEGINS = ['SessionStart', 'UserPromptSubmit']
/** What was told in the conversation is gone, with it or out of it. */
const FORGETS = ['clear', 'compact']

const missingTranscriptNote = (path: string): string =>
  `⚠ Claude не сохраняет историю этой беседы: файла транскрипта нет (${path}). После перезапуска беседу будет не ` +
  'восстановить — смотрите строку статуса Claude («Transcript saving is off») и причину в ней; перезапуск панели ' +
  'поднимет claude с чистым окружением.'

/** Takes what the hooks of Claude Code post. Answers at once: the hook waits for it. */
export function createClaudeIntake(deps: ClaudeIntakeDeps) {
  const { statuses, gate, questions, autoContinue } = deps
  const warned = new Set<string>()
  /** by pane, the process of its own Claude Code */
  const holders = new Map<string, number>()
  /** by pane and its program, with which they end: the teammates that rest */
  const resting = new Map<string, Set<string>>()

  function apply(post: ClaudeHookPost) {
    const { paneId, event } = post
    if (isOpenQuestion(statuses.agentStatusEventOf(paneId))) {
      // Other tools and sub-agents go on beside an open question, which they have not answered.
      if (isToolEvent(event) && deps.asks(paneId)) return
      // Nor has a prompt that was sent just before it was drawn, or beside it.
      if (event === 'UserPromptSubmit' && (deps.asks(paneId) || deps.isYetToAsk(paneId))) return
    }
    const record = statuses.handleAgentHook(post)
    if (record) deps.publish(record, post.message)
  }

  /** The status of a failed turn that will be continued is applied only if that is given up. */
  function applyFailure(post: ClaudeHookPost) {
    const { paneId, error, lastAssistantMessage: text } = post
    const kind = stopFailureRetryKind(error, text)
    const needsHuman = stopFailureNeedsHuman(error, text) !== undefined
    // A turn with which nobody goes on must not look finished: it counts as an error that needs the human.
    const brokenOff = { ...post, error: 'unknown', lastAssistantMessage: '' }
    // What the pane reported since then has not ended the turn either: the late post is not stale.
    const abandon = (undelivered: boolean) => apply({ ...(undelivered ? brokenOff : post), firedAt: 0 })
    const worthTrying = kind !== undefined || !needsHuman
    if (worthTrying && autoContinue.failure(paneId, text, kind, abandon)) return
    apply(needsHuman ? post : brokenOff)
  }

  /** The turn counts as done when its answer stands closed in the transcript, in the words that the hook brought. */
  function confirmAnswer({ paneId, transcriptPath, lastAssistantMessage, stopStartedAt }: ClaudeHookPost) {
    const text = fullText(lastAssistantMessage)
    if (text) gate.confirm(paneId, () => readClosedClaudeAnswer(transcriptPath, text, stopStartedAt))
  }

  /** What follows from a post of the pane's own agent, beside its status. */
  function tell(post: ClaudeHookPost) {
    const { paneId, event, transcriptPath, notificationType } = post
    if (event === 'UserPromptSubmit') autoContinue.prompted(paneId)
    if (event === 'Stop') autoContinue.completed(paneId)
    if (event === 'PermissionRequest' || (event === 'Notification' && notificationNeedsHuman(notificationType))) {
      void questions.report(paneId, transcriptPath || statuses.getTranscriptPath(paneId))
    }
    // While the user's own hooks hold up the end of the turn, he may send the next prompt: it only waits for that end.
    if (event !== 'UserPromptSubmit' && (event === 'Stop' || hookMeansActivity(post))) void gate.lookOnceMore(paneId)
    if (event === 'Stop' && !post.hasBackgroundWork) confirmAnswer(post)
  }

  /** Whether the pane's own program has sent the post; it is known from then on. */
  async function isOwn(post: ClaudeHookPost): Promise<boolean> {
    const holds = await deps.holdsPane(post)
    if (holds) holders.set(post.paneId, post.pid)
    return holds
  }

  /** Nobody is refused by a program that was halted, or where the system did not tell what runs. */
  async function takeUnlessHeld(post: ClaudeHookPost, holder: number) {
    const [own, held] = await Promise.all([isOwn(post), deps.holdsPane({ paneId: post.paneId, pid: holder })])
    if (own || !held) take(post)
  }

  async function followSession(post: ClaudeHookPost) {
    const { paneId, sessionId, source } = post
    if (!sessionId) return
    // The user has started Claude Code anew in the pane's shell.
    const isAnew = source === 'startup' && !deps.isInSession(post) && (await isOwn(post))
    if (isAnew || OTHER_SESSION.includes(source)) deps.noteClaudeSession(paneId, sessionId)
    if (isAnew || FORGETS.includes(source)) await deps.beganAnew(post)
  }

  function warnOfMissingTranscript({ event, paneId, transcriptPath: path }: ClaudeHookPost) {
    const pair = `${paneId}\n${path}`
    if (event !== 'Stop' || !paneId || !/\.jsonl$/i.test(path) || warned.has(pair) || existsSync(path)) return
    warned.add(pair)
    deps.notePane(paneId, missingTranscriptNote(path))
  }

  /** Claude Code lists teammates as running until the session ends, also those that rest. */
  function followTeam(post: ClaudeHookPost) {
    const { paneId, pid, event, agentId, teammates } = post
    const key = `${paneId} ${pid}`
    const team = resting.get(key) ?? new Set()
    if (event === 'TeammateIdle') resting.set(key, team.add(agentId))
    else if (event === 'PreToolUse') team.delete(agentId)
    else if (event === 'Stop' && teammates === 0) resting.delete(key)
    else if (event === 'Stop') post.hasBackgroundWork ||= teammates > team.size
  }

  function take(post: ClaudeHookPost) {
    followTeam(post)
    const { paneId, event, subagent } = post
    const stale = statuses.isStaleHook(post)
    const own = paneId !== '' && !subagent
    if (event === 'StopFailure' && own && !stale) applyFailure(post)
    else apply(post)
    if (own && event === 'SessionStart') void followSession(post)
    warnOfMissingTranscript(post)
    // a late post may come from a process that has ended
    if (!paneId || stale) return
    deps.ready(paneId)
    if (!own) return
    deps.reported(post)
    tell(post)
  }

  return (body: unknown): void => {
    const post = readClaudeHook(body)
    const { paneId, event, pid } = post
    const holder = holders.get(paneId)
    // A tmux or an editor gives its terminals the id of the pane from which it was first opened: a Claude Code there must
    // not speak for the pane's own.
    if (holder && pid > 0 && holder !== pid && pidAlive(holder)) {
      void takeUnlessHeld(post, holder)
      return
    }
    take(post)
    if (pid > 0 && holder !== pid && BEGINS.includes(event)) void isOwn(post)
  }
}
