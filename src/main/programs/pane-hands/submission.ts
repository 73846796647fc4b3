import { type Clock, pause } from '#main/base/timing'
import { type Harness, isShellPane } from '#main/programs/harness'
import type { Terminals } from '#main/programs/terminals'
import type { Delivered } from '#shared/programs/terminals'
import { type createStart, STOPPED, type WaitOptions } from './start.ts'

/** How often it is looked whether the human has made way for a text. */
const LOOK_MS = 500
const TURN_LOOK_MS = 1000
/** A program that asks the human nothing gets ready within this time or never, however long he may take. */
const READY_MS = 30 * 60_000
/** A program that isn't trusted ends at once, but a text that was just being given to it may take 20 seconds to notice. */
const DISTRUST_MS = 30_000
/** A turn that was stopped may report no end, but its program keeps showing a free input line. */
const FREE_LOOKS = 3

const BUSY = 'терминал занят слишком долго — задачу не отправил'
const AWAITS_HUMAN = 'программа в терминале ждёт ответа человека'
const DISTRUSTED = 'программа в терминале завершилась после вопроса, доверяет ли человек папке'

export interface SubmitOptions extends WaitOptions {
  /** Starts the pane's program when it has none, or wakes it. Left out, it does. */
  wake?: boolean
  /** The text waits for the end of a turn that is under way, however long that takes: the next answer is then its own. */
  afterTurn?: boolean
  /** The pane's agent goes on with its turn by itself later, as after a limit: the text waits for that too. */
  goesOn?(): boolean
  /** A line that the human has begun is waited for as well. */
  behindDraft?: boolean
  /** The text is for an agent program only: a shell would run it as a command. */
  forAgent?: boolean
  /** The program is known to be up, unless it has only just been started. */
  skipWait?: boolean
}

interface SubmissionDeps extends Pick<ReturnType<typeof createStart>, 'isUp' | 'ensure'> {
  terminals: Pick<Terminals, 'has' | 'output'>
  harness: Pick<Harness, 'prompts' | 'statusOf' | 'awaitsAnswer'>
  clock: Clock
  /** Ends the pane's program when another has to take the text, and answers whether it did. */
  renew(paneId: string): Promise<boolean>
}

/** One text on its way into a pane's program. */
export class Submission {
  /** Until then the human has time to make way. */
  private end: number
  /** The sender knows why the text has to wait for the human. */
  private isTold = false
  /** The pane's program was started for this text. */
  private isFresh = false
  /** When the program was last seen to ask whether the user trusts the folder. */
  private trustAskedAt = Number.NEGATIVE_INFINITY
  /** How long the program has been getting ready. A turn or a question in between doesn't count. */
  private unready = 0

  constructor(
    private readonly deps: SubmissionDeps,
    private readonly paneId: string,
    private readonly text: string,
    private readonly options: SubmitOptions,
  ) {
    this.end = deps.clock.now() + (options.wait ?? 0)
  }

  async deliver(): Promise<Delivered> {
    const { wake = true } = this.options
    if (wake) await this.deps.renew(this.paneId)
    const failure = wake ? await this.start() : undefined
    if (failure !== undefined) return { ok: false, reason: failure }
    // While the text waits, the user may turn an agent's pane into a terminal, which would run it.
    const forAgent = this.options.forAgent || !isShellPane(this.paneId)
    while (true) {
      const obstacle = await this.untilItsTurn()
      if (obstacle !== undefined) return { ok: false, reason: obstacle }
      const outcome = await this.give(forAgent)
      if (outcome) return outcome
      await this.untilFree()
    }
  }

  private readonly tell = (reason: string) => {
    if (!this.isTold) this.options.onWait?.(reason)
    this.isTold = true
  }

  /** Answers why the pane has no program. */
  private async start(): Promise<string | undefined> {
    const { signal, wait } = this.options
    // The application may ask before the start, and then the program something of its own.
    const ensured = await this.deps.ensure(this.paneId, { signal, wait, onWait: this.tell })
    if (!ensured.ok) return ensured.reason
    this.isFresh = ensured.fresh
    return undefined
  }

  private async noteTrust(): Promise<void> {
    const { harness, clock } = this.deps
    if (await harness.prompts.keysRefusal(this.paneId)) this.trustAskedAt = clock.now()
  }

  /** Where no shell outlives the program, it ends with a "no", and a new one would only ask the same again. */
  private isDistrusted(): boolean {
    const { terminals, clock } = this.deps
    return clock.now() - this.trustAskedAt < DISTRUST_MS && terminals.output.endOf(this.paneId) !== undefined
  }

  /** Answers why the text can't be given at all. */
  private async untilItsTurn(): Promise<string | undefined> {
    const { signal, wake = true, afterTurn } = this.options
    const isOver = !afterTurn || (await this.untilTurnEnds())
    if (signal?.aborted) return STOPPED
    if (!isOver) return BUSY
    // The user may have changed the network or the account meanwhile, or be starting the pane's program anew.
    const isRenewed = wake && afterTurn && (await this.deps.renew(this.paneId))
    if (this.isDistrusted()) return DISTRUSTED
    return isRenewed || (wake && !this.deps.isUp(this.paneId)) ? this.start() : undefined
  }

  /**
   * Waits until the pane's agent neither works nor waits for the human. Only his time counts: a turn may take all night. False
   * when that has run out.
   */
  private async untilTurnEnds(): Promise<boolean> {
    const { harness, clock } = this.deps
    const { signal, goesOn } = this.options
    let isAsked = false
    let hasWorked = false
    for (let free = 0, last = clock.now(); !signal?.aborted; await pause(clock, TURN_LOOK_MS)) {
      const now = clock.now()
      if (!isAsked) this.end += now - last
      last = now
      const waitsItself = goesOn?.() ?? false
      isAsked = !waitsItself && harness.awaitsAnswer(this.paneId)
      const isWorking = waitsItself || harness.statusOf(this.paneId) === 'working'
      hasWorked ||= isWorking
      const isFree = isWorking ? !waitsItself && harness.prompts.promptReady(this.paneId) : !isAsked
      free = isFree ? free + 1 : 0
      // It may be about to go on, or to tell that a limit has stopped it.
      if (free >= (hasWorked ? FREE_LOOKS : 1)) return true
      if (isAsked) {
        this.tell(AWAITS_HUMAN)
        await this.noteTrust()
      }
      if (now >= this.end) return false
    }
    return true
  }

  /** Nothing when the text is to be given again later. */
  private async give(forAgent: boolean): Promise<Delivered | undefined> {
    const { harness, clock } = this.deps
    const { signal, behindDraft, skipWait, afterTurn } = this.options
    // A question may have held up the program's start, which goes on from the answer.
    const isReady = skipWait && !this.isFresh && !this.isTold
    const begun = clock.now()
    const answer = await harness.prompts.submit(this.paneId, this.text, {
      skipWait: isReady,
      forAgent,
      afterTurn,
      signal,
    })
    if (answer.ok) return answer
    if (this.isDistrusted()) return { ok: false, reason: DISTRUSTED }
    const { reason, until: way, typed } = answer
    const now = clock.now()
    this.unready = way === 'ready' ? this.unready + now - begun + LOOK_MS : 0
    const isLate = now >= this.end || this.unready >= READY_MS
    if (!way || (way === 'sent' && !behindDraft) || isLate) return { ok: false, reason, ...(typed && { typed }) }
    if (way !== 'ready') this.tell(reason)
    return undefined
  }

  /** Waits as long as the human is in the way. */
  private async untilFree(): Promise<void> {
    const { terminals, harness, clock } = this.deps
    const { signal, behindDraft, goesOn } = this.options
    const { prompts } = harness
    const asks = () => prompts.asksHuman(this.paneId) && !goesOn?.()
    const inTheWay = () => asks() || (behindDraft && prompts.hasDraft(this.paneId))
    do {
      // It may be the last of several questions.
      await this.noteTrust()
      await pause(clock, LOOK_MS)
    } while (inTheWay() && terminals.has(this.paneId) && !signal?.aborted && clock.now() < this.end)
  }
}
