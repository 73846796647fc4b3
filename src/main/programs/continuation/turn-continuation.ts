import type { Clock } from '#main/base/timing'
import { isTurnAgent, type TurnResume, waitForPrompt } from '#main/programs/harness'
import type { PaneHands } from '#main/programs/pane-hands'
import type { SpawnOptions, Terminals } from '#main/programs/terminals'
import type { TurnAgent } from '#shared/programs/harness'
import { harnessOf, RESUME_ASKING, RESUME_TEXT } from '#shared/programs/harness'

const HIDDEN_ATTEMPTS = 3
const HIDDEN_RETRY_MS = 10_000

export interface TurnContinuationDeps {
  turns: Pick<TurnResume, 'isPending' | 'hasAsked' | 'settle' | 'accept' | 'drop' | 'interrupted' | 'pendingIds'>
  paneHands: Pick<PaneHands, 'change' | 'expect' | 'raise' | 'submit'>
  /** The pane's agent is at work. */
  isWorking(paneId: string): boolean
  /** The pane's screen shows its program at work: right after the start it first makes the conversation shorter. */
  showsWork(paneId: string): boolean
  /** The human has begun a line in the pane. */
  hasDraft(paneId: string): boolean
  /** What he runs himself in the pane's shell; '' while that waits or its agent is there, nothing when that can't be told. */
  userProgram(paneId: string): Promise<string | undefined>
  terminals: Pick<Terminals, 'has' | 'notePane'>
  /** the rows that the pane shows */
  screen(paneId: string): string[]
  /** A window draws the pane, and starts its process when it opens. */
  isWatched(paneId: string): boolean
  /** The pane's shell or its program asks the human something, and goes on with the start after his answer. */
  asksHuman(paneId: string): boolean
  clock: Clock
}

const NOT_CONTINUED = `Прерванная задача не продолжена: программа не показала строку ввода. Напишите «${RESUME_TEXT}» сами.`

const failedToRise = (paneId: string, reason: string) =>
  console.error('[turn-resume] панель не поднялась', paneId, reason)

/** Goes on with the turns of agents that a restart, an update or the death of the terminal daemon cut off. */
export class TurnContinuation {
  /** whose turn could go on in each pane; none where the conversation can't be resumed */
  private readonly turnAgents = new Map<string, TurnAgent | undefined>()
  /** the continue under way; a newer one, the human and the end of the process stop it */
  private readonly running = new Map<string, AbortController>()

  constructor(private readonly deps: TurnContinuationDeps) {}

  /** The pane's process was started. `lost`: without its conversation. */
  resume(options: SpawnOptions, lost: boolean): void {
    const { paneId, agentSessionId } = options
    const harness = harnessOf(options)
    const agent = isTurnAgent(harness) ? harness : options.agent
    const resumed = !lost && agentSessionId && isTurnAgent(agent) ? agent : undefined
    this.turnAgents.set(paneId, resumed)
    this.takeUp(paneId, resumed)
  }

  /** Goes on with the pane's interrupted turn, if there is one. What cannot go on now cannot later either. */
  private takeUp(paneId: string, agent: TurnAgent | undefined): boolean {
    const goesOn = agent !== undefined && this.deps.turns.isPending(paneId, agent)
    if (goesOn) this.continueTurn(paneId, agent)
    else this.deps.turns.settle(paneId)
    return goesOn
  }

  /** The human typed: he goes on himself, unless he only answers a question. */
  userInput(paneId: string): void {
    // Each key comes here, and a look at the screen takes time.
    if (this.running.has(paneId) && !this.deps.asksHuman(paneId)) this.end(paneId)
  }

  /** The pane's program has gone on already, by itself or with our continue. */
  readonly turnBegan = (paneId: string): void => this.end(paneId)

  /** The pane's program is about to be replaced, or was lost: the next one goes on with the turn that is under way. */
  keepTurn(paneId: string): void {
    this.stop(paneId)
    this.deps.turns.interrupted(paneId)
  }

  private stop(paneId: string): boolean {
    this.running.get(paneId)?.abort()
    return this.running.delete(paneId)
  }

  private end(paneId: string) {
    if (this.stop(paneId)) this.deps.turns.settle(paneId)
  }

  forget(paneId: string): void {
    this.end(paneId)
    this.turnAgents.delete(paneId)
  }

  isRunning(paneId: string): boolean {
    return this.running.has(paneId)
  }

  /** The user accepted the offers of these panes. Answers how many go on. */
  async resumeOfferedTurns(paneIds: readonly string[]): Promise<number> {
    const { turns, terminals } = this.deps
    let count = 0
    for (const paneId of turns.accept(paneIds)) {
      // Its window may have started it while another was raised.
      if (terminals.has(paneId)) count += (await this.resumeRunning(paneId)) ? 1 : 0
      // The pane is raised also when a window shows it: its program may be asleep.
      else if (await this.raise(paneId)) count++
    }
    return count
  }

  /** The pane's program has to start anew, perhaps in the middle of a turn. False when none starts. */
  async restart(paneId: string): Promise<boolean> {
    const { turns, terminals, paneHands, userProgram } = this.deps
    // An editor, say: it would end with all that is not saved.
    const isTaken = (await userProgram(paneId)) !== ''
    if (!isTaken) this.keepTurn(paneId)
    const restarted = !isTaken && (await paneHands.change('respawnPane', { paneId }).catch(() => false))
    // Its program may have ended for one that was refused: then the next to start goes on.
    if (!restarted && terminals.has(paneId)) turns.drop(paneId)
    return restarted
  }

  /** Starts the panes that no window has started since the restart. */
  async resumeHiddenTurns(attempt = 1): Promise<void> {
    const { turns, terminals, paneHands, clock } = this.deps
    let again = false
    for (const paneId of turns.pendingIds()) {
      if (terminals.has(paneId)) {
        // The program outlived the restart: its turn was never cut off.
        if (!this.isRunning(paneId)) turns.drop(paneId)
        continue
      }
      const started = await paneHands.raise(paneId)
      if (started.ok) continue
      if (started.closed || attempt === HIDDEN_ATTEMPTS) {
        failedToRise(paneId, started.reason)
        turns.drop(paneId)
      } else again = true
    }
    if (again) clock.after(HIDDEN_RETRY_MS, () => void this.resumeHiddenTurns(attempt + 1))
  }

  private async resumeRunning(paneId: string): Promise<boolean> {
    if (this.isRunning(paneId)) return true
    // The user has given it something else while others were raised: a continue would lead it back.
    if (this.deps.isWorking(paneId)) {
      this.deps.turns.drop(paneId)
      return true
    }
    if (!this.hasConversation(paneId)) {
      this.deps.turns.drop(paneId)
      return false
    }
    // Only a new program takes the continue before what the human has begun, such as before he quit.
    if (this.deps.hasDraft(paneId)) return (await this.restart(paneId)) && this.hasConversation(paneId)
    return this.takeUp(paneId, this.turnAgents.get(paneId))
  }

  /** As far as is known: the start of the pane's process may still be on its way. */
  private hasConversation(paneId: string): boolean {
    return !this.turnAgents.has(paneId) || this.turnAgents.get(paneId) !== undefined
  }

  private async raise(paneId: string): Promise<boolean> {
    const started = await this.deps.paneHands.raise(paneId)
    if (started.ok) return this.hasConversation(paneId)
    failedToRise(paneId, started.reason)
    // The window is slow to open; the turn is taken when it starts the pane.
    if (this.deps.isWatched(paneId)) return true
    this.deps.turns.drop(paneId)
    return false
  }

  private continueTurn(paneId: string, agent: TurnAgent) {
    this.running.get(paneId)?.abort()
    const stop = new AbortController()
    this.running.set(paneId, stop)
    const isOver = this.deps.paneHands.expect(paneId)
    this.typeContinue(paneId, agent, stop.signal)
      .catch((error) => console.error('[turn-resume]', error))
      .finally(() => {
        isOver()
        if (this.running.get(paneId) === stop) this.end(paneId)
      })
  }

  private async typeContinue(paneId: string, agent: TurnAgent, signal: AbortSignal) {
    const { turns, paneHands, terminals, screen, clock } = this.deps
    const alive = () => !signal.aborted && terminals.has(paneId)
    const isHeldUp = () => this.deps.asksHuman(paneId) || this.deps.showsWork(paneId)
    if (!(await waitForPrompt(agent, { screen: () => screen(paneId), alive, isHeldUp, clock }))) {
      if (alive()) terminals.notePane(paneId, NOT_CONTINUED)
      return
    }
    console.log('[turn-resume] продолжаю прерванную задачу панели', paneId)
    const text = turns.hasAsked(paneId) ? RESUME_ASKING : RESUME_TEXT
    const typed = await paneHands.submit(paneId, text, { wake: false, skipWait: true, forAgent: true, signal })
    if (!typed.ok && !signal.aborted) terminals.notePane(paneId, `Прерванная задача не продолжена: ${typed.reason}`)
  }
}
