import type { Subsystem } from '#main/base/subsystem'
import { systemClock } from '#main/base/timing'
import type { Conversations } from '#main/programs/conversations'
import { type Harness, isTurnAgent, TurnResume, turnFile } from '#main/programs/harness'
import type { PaneHands } from '#main/programs/pane-hands'
import type { Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import { createLocateStage } from './locate-stage.ts'
import { TurnContinuation } from './turn-continuation.ts'

/** The windows start the panes that they show; what is left after this time is started unseen. */
const HIDDEN_TURNS_MS = 8_000
/** How often the turns that are under way are written down. */
const HEARTBEAT_MS = 30_000

export interface ContinuationDeps {
  shell: Pick<Shell, 'on' | 'broadcast'>
  terminals: Terminals
  harness: Pick<Harness, 'on' | 'isCompacting' | 'leftAtWork' | 'prompts' | 'showsWork' | 'statusOf' | 'userProgram'>
  paneHands: Pick<PaneHands, 'change' | 'expect' | 'on' | 'raise' | 'relaunch' | 'submit'>
  conversations: Pick<Conversations, 'fileOf'> & { panes: Pick<Conversations['panes'], 'noteFile'> }
}

/** Remembers which agents are at work, and goes on with the turns that a restart cut off. */
export function createContinuation({ shell, terminals, harness, paneHands, conversations }: ContinuationDeps) {
  const clock = systemClock
  const turns: TurnResume = new TurnResume({
    store: turnFile(),
    clock,
    onOffer: () => shell.broadcast('turns:offer', turns.offers()),
  })
  const continuation = new TurnContinuation({
    turns,
    paneHands,
    terminals,
    screen: (paneId) => terminals.mirror.rows(paneId) ?? [],
    isWatched: (paneId) => terminals.watchers.isWatched(paneId),
    isWorking: (paneId) => harness.statusOf(paneId) === 'working' && !harness.isCompacting(paneId),
    showsWork: harness.showsWork,
    hasDraft: (paneId) => harness.prompts.hasDraft(paneId),
    userProgram: harness.userProgram,
    asksHuman: (paneId) => harness.prompts.asksHuman(paneId),
    clock,
  })
  const isOffered = (paneId: string) => turns.offers().some((offer) => offer.paneId === paneId)
  const locate = createLocateStage({ notePane: terminals.notePane, fileOf: conversations.fileOf })

  harness.on('status', ({ paneId, status, error }, agent) => {
    // A shorter conversation is no sign that its turn has gone on.
    const staysOffered = harness.isCompacting(paneId) && isOffered(paneId)
    if (!isTurnAgent(agent) || staysOffered) return
    // An agent that asks is in the middle of its turn.
    if (status === 'waiting' && !error) turns.asks(paneId)
    else turns.status(paneId, status, agent)
  })
  harness.on('unanswered', (paneId, end) => end === 'stopped' && turns.ended(paneId))
  // Some answer while they work on in the background.
  harness.on('answered', (paneId) => harness.statusOf(paneId) !== 'working' && turns.ended(paneId))
  harness.on('turnBegan', continuation.turnBegan)
  harness.on('claudeHook', ({ paneId, event, transcriptPath }) => {
    // The user may leave it later, and start it by the same command again: what else runs in his shell must not end then.
    locate.endRefusal(paneId)
    if (event === 'Stop') void conversations.panes.noteFile(paneId, transcriptPath)
  })
  for (const event of ['conversationChanged', 'removed'] as const) terminals.on(event, (paneId) => turns.drop(paneId))
  terminals.on('spawned', (launch) => continuation.resume(launch.options, locate.isLost(launch)))
  terminals.on('adopted', (paneId) => turns.outlived(paneId) && harness.leftAtWork(paneId))
  terminals.on('input', (paneId, _data, typesText) => typesText && continuation.userInput(paneId))
  // What he sends while the program starts comes this way.
  paneHands.on('prompted', (paneId) => continuation.userInput(paneId))
  /** Claude Code has refused to begin the pane's conversation, and left a bare shell. */
  async function refused(paneId: string) {
    // An agent may write the same about another program.
    if (!(await harness.prompts.agentEnded(paneId)) || !locate.endRefusal(paneId)) return
    continuation.keepTurn(paneId)
    await paneHands.relaunch(paneId)
  }
  terminals.mirror.on('screen', (paneId, rows, live) => {
    if (live && locate.isRefused(paneId, rows)) void refused(paneId)
  })
  terminals.on('exited', ({ paneId, interrupted }) => {
    if (interrupted) continuation.keepTurn(paneId)
    else turns.exited(paneId)
    continuation.forget(paneId)
  })

  const subsystem = {
    requests: {
      'turns:offer': () => turns.offers(),
      'turns:dismiss': () => turns.dismiss(),
      'turns:resume': (paneIds) => continuation.resumeOfferedTurns(paneIds),
      'turns:restart': (paneId) => continuation.restart(paneId),
    },
    stages: { locate: locate.stage },
    start: [
      {
        name: 'turn-heartbeat',
        after: ['window'],
        run: () => setInterval(() => turns.heartbeat(), HEARTBEAT_MS).unref(),
      },
    ],
    // Turns that are cut off from here on are to go on after the next start.
    quit: { first: [{ name: 'turn-resume', run: () => turns.close() }] },
  } satisfies Subsystem

  return {
    ...subsystem,
    /** A turn is being continued in the pane. */
    isRunning: (paneId: string) => continuation.isRunning(paneId),
    /** The same, or it will be continued as soon as the pane's program starts. */
    goesOn: (paneId: string) => continuation.isRunning(paneId) || turns.pendingIds().includes(paneId),
    /** The user is asked whether the pane's turn, which the end of the application has cut off, is to go on. */
    isOffered,
    /** The pane's program is about to be ended: the next one goes on with the turn that is under way. */
    keepTurn: (paneId: string) => continuation.keepTurn(paneId),
    /** Starts the pane's program anew, which goes on with the turn that is under way. False when none starts. */
    restart: (paneId: string) => continuation.restart(paneId),
    /** Keeps the turns that are under way for the next start, whatever happens to them; answers their number. */
    freeze: () => turns.freeze(),

    loadInterruptedTurns() {
      const { length } = turns.load()
      if (length === 0) return
      console.log('[turn-resume] прерванных задач:', length)
      const forget = shell.on('mainLoaded', () => {
        forget()
        clock.after(HIDDEN_TURNS_MS, () => void continuation.resumeHiddenTurns())
      })
    },
  }
}

export type Continuation = ReturnType<typeof createContinuation>
