import { serialQueues } from '#shared/base'
import type { Clock } from '../clock.ts'
import { pause } from './pause.ts'
import type { InputState } from './readiness.ts'
import { afterKeys } from './typed-line.ts'

const READY_FLOOR_MS = 2500
const READY_CEILING_MS = 20_000
/** A program draws its input line before it listens to it. */
const PROMPT_STABLE_MS = 600
const POLL_MS = 300
const QUIET_MS = 1200
/** A longer pause when the output has not grown since the wait began: the program may still be starting. */
const QUIET_UNCHANGED_MS = 2 * QUIET_MS
/** Agent programs take an Enter that follows at once for a part of the paste. */
const SUBMIT_DELAY_MS = 450
/** A busy machine may hold a program up for longer, which then reads text and Enter at once. */
const TAKEN_CEILING_MS = 5000
/** The same pause for a short command. */
const COMMAND_ENTER_DELAY_MS = 350
const INPUT_REREADS = 6
const MARK_LENGTH = 96

const REFUSALS: Readonly<Record<Exclude<InputState, 'free'>, string>> = {
  draft: 'в строке ввода терминала текст человека — задачу не печатаю, чтобы не склеить',
  blocked: 'в терминале открыт список или диалог — задачу не печатаю',
}
const TRUST_IS_ASKED =
  'программа в терминале спрашивает, доверяет ли человек папке: ответить может только он сам, в этой панели'
export const AGENT_ENDED = 'программа агента в терминале завершилась — задачу не печатаю'

export interface ReadinessProbe {
  /** null when the pane's screen can't tell */
  promptReady(paneId: string): boolean | null
  inputState(paneId: string): InputState | null
  /** The program's input line shows this text, which the human typed. */
  showsTyped(paneId: string, text: string): boolean
  /** By its screen or its status the program asks the human something: what is typed would answer it. */
  asksHuman(paneId: string): boolean
  /** The question is whether the user trusts the folder. */
  asksForTrust(paneId: string): Promise<boolean>
  /** The program is at rest, and its input box holds exactly this text. */
  restsWith(paneId: string, text: string): boolean
  /** the pane's latest raw output */
  readBuffer(paneId: string): string
  /** The screen shows no input line of a program that always has one: it is ending, or a list covers it. */
  offScreen(paneId: string): boolean
  /** The pane's agent program has ended, and a shell would run what is typed. */
  agentEnded(paneId: string): Promise<boolean>
}

/** Types a text into a pane; false when it has no process. */
export type SendText = (paneId: string, text: string, enter: boolean) => boolean

export interface SubmitOptions {
  /** The program is known to be up. */
  skipWait?: boolean
}

/** Control characters would end the paste early and act as keys. */
const withoutControls = (text: string): string => text.replace(/[\x00-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/g, '')

/** Brings prompts into running agent programs: each when its program is ready, and never into a human's text. */
export class PromptDelivery {
  private readonly ready = new Set<string>()
  private readonly waiters = new Map<string, Set<() => void>>()
  private readonly promptSeen = new Set<string>()
  private readonly refusals = new Map<string, string>()
  /** the line that the human has begun in a pane and not sent */
  private readonly drafts = new Map<string, string>()
  /** panes whose program has the text of a prompt, but not its Enter yet */
  private readonly typed = new Set<string>()
  /** by pane: texts and Enters of two deliveries must not mix */
  private readonly deliveries = serialQueues()

  constructor(
    private readonly probe: ReadinessProbe,
    private readonly clock: Clock,
  ) {}

  /** The pane's program gave a sign of life. */
  noteAgentEvent(paneId: string): void {
    if (!paneId) return
    this.ready.add(paneId)
    this.releaseWaiters(paneId)
  }

  /** The pane's process ended. */
  forgetPane(paneId: string): void {
    this.ready.delete(paneId)
    this.promptSeen.delete(paneId)
    this.drafts.delete(paneId)
    this.typed.delete(paneId)
    this.releaseWaiters(paneId)
  }

  /** The human typed into the pane. */
  noteTyped(paneId: string, data: string): void {
    const draft = afterKeys(this.drafts.get(paneId) ?? '', data)
    if (draft) this.drafts.set(paneId, draft)
    else this.drafts.delete(paneId)
  }

  /** The human has typed something that he did not send yet. */
  hasDraft(paneId: string): boolean {
    const typed = this.drafts.get(paneId)
    return this.inputState(paneId) === 'draft' || (!!typed && this.probe.showsTyped(paneId, typed))
  }

  /** False when the program did not get ready in time. */
  async waitForReady(paneId: string): Promise<boolean> {
    const floor = pause(this.clock, this.promptSeen.has(paneId) ? 0 : READY_FLOOR_MS)
    const shown = await this.promptLine(paneId)
    if (shown !== null) {
      await floor
      return shown
    }
    const [signalled] = await Promise.all([
      this.signal(paneId),
      this.promptSeen.has(paneId) ? undefined : pause(this.clock, READY_FLOOR_MS),
    ])
    // A pane that was only being created has a screen by now.
    return (await this.promptLine(paneId)) ?? signalled
  }

  /** True once the pane took the text and the Enter. */
  submitPrompt(paneId: string, text: string, sendText: SendText, options: SubmitOptions = {}): Promise<boolean> {
    return this.deliveries.run(paneId, () => this.deliver(paneId, text, sendText, options))
  }

  /**
   * Types a command into a program that is at rest; false when it is not. The Enter follows only while the box holds just
   * the command: a question that opens meanwhile would be answered by it, and what the human adds would go too.
   */
  submitCommand(paneId: string, command: string, sendText: SendText): Promise<boolean> {
    const takes = async (text: string) => this.probe.restsWith(paneId, text) && !(await this.probe.agentEnded(paneId))
    return this.deliveries.run(paneId, async () => {
      if (!(await takes('')) || !sendText(paneId, command, false)) return false
      await pause(this.clock, COMMAND_ENTER_DELAY_MS)
      return (await takes(command)) && sendText(paneId, '', true)
    })
  }

  /** The pane's program waits for an answer of the human: what is typed now would give it. */
  asksHuman(paneId: string): boolean {
    return this.probe.asksHuman(paneId)
  }

  /** Why the keys of an agent must not reach the pane now: nobody but the user says what he trusts. */
  async keysRefusal(paneId: string): Promise<string | undefined> {
    return (await this.probe.asksForTrust(paneId)) ? TRUST_IS_ASKED : undefined
  }

  /** The screen shows a free input line; null when it can't tell. */
  promptReady(paneId: string): boolean | null {
    return this.probe.promptReady(paneId)
  }

  /** A shell runs where the pane's agent program was. */
  agentEnded(paneId: string): Promise<boolean> {
    return this.probe.agentEnded(paneId)
  }

  /** Why the last prompt was not typed; told once. */
  takeSubmitRefusal(paneId: string): string | undefined {
    const refusal = this.refusals.get(paneId)
    this.refusals.delete(paneId)
    return refusal
  }

  private async deliver(paneId: string, text: string, sendText: SendText, options: SubmitOptions): Promise<boolean> {
    const prompt = withoutControls(text)
    if (!prompt) return false
    if (!options.skipWait && !(await this.waitForReady(paneId))) {
      // An unreadable screen does not hold the prompt back.
      if (!this.promptSeen.has(paneId) && this.shownReady(paneId) === false) {
        if (this.probe.asksHuman(paneId)) this.refusals.set(paneId, REFUSALS.blocked)
        return false
      }
    }
    const refusal = (await this.shellRefusal(paneId)) ?? (await this.inputRefusal(paneId))
    if (refusal) {
      this.refusals.set(paneId, refusal)
      return false
    }
    this.refusals.delete(paneId)
    const before = this.probe.readBuffer(paneId)
    if (!sendText(paneId, prompt, false)) return false
    this.typed.add(paneId)
    await pause(this.clock, SUBMIT_DELAY_MS)
    await this.textTaken(paneId, before)
    // A program that was ending when the text was typed has left it to its shell.
    const ended = await this.probe.agentEnded(paneId)
    const isAnswered = ended || (await this.questionAnswered(paneId))
    const question = isAnswered ? await this.keysRefusal(paneId) : REFUSALS.blocked
    if (question) {
      this.refusals.set(paneId, question)
      return false
    }
    // After a restart the text is gone, and the Enter would go to whatever the new program shows.
    if (ended || !this.typed.delete(paneId)) {
      this.refusals.set(paneId, AGENT_ENDED)
      return false
    }
    return sendText(paneId, '', true)
  }

  /** A program draws what it has read. One that has drawn nothing at all yet can't be judged by that. */
  private async textTaken(paneId: string, before: string): Promise<void> {
    const isTaken = () => {
      // A program at work draws all the time: where its input box can be read, only that counts.
      const state = this.inputState(paneId)
      return state === null ? this.probe.readBuffer(paneId) !== before : state !== 'free'
    }
    if (!before || isTaken()) return
    for (let waited = SUBMIT_DELAY_MS; waited < TAKEN_CEILING_MS && !isTaken(); waited += POLL_MS) {
      await pause(this.clock, POLL_MS)
    }
    await pause(this.clock, SUBMIT_DELAY_MS)
  }

  /** A program at work may ask while the text is typed: the Enter must not answer it. The text waits in its box. */
  private async questionAnswered(paneId: string): Promise<boolean> {
    for (let waited = 0; this.probe.asksHuman(paneId); waited += POLL_MS) {
      if (waited >= READY_CEILING_MS) return false
      await pause(this.clock, POLL_MS)
    }
    return true
  }

  /** Null when the pane's screen can't tell, or its input line was seen before. */
  private async promptLine(paneId: string): Promise<boolean | null> {
    if (this.promptSeen.has(paneId)) return null
    let since: number | undefined
    for (let waited = 0; waited <= READY_CEILING_MS; waited += POLL_MS) {
      if (waited > 0) await pause(this.clock, POLL_MS)
      const shown = this.shownReady(paneId)
      if (shown === null) return null
      if (!shown) since = undefined
      else {
        since ??= waited
        if (waited - since >= PROMPT_STABLE_MS) {
          this.promptSeen.add(paneId)
          return true
        }
      }
    }
    return false
  }

  /** Waits for whichever comes first: an event of the program, a pause in its output, the time-out. */
  private signal(paneId: string): Promise<boolean> {
    if (this.ready.has(paneId)) return Promise.resolve(true)
    return new Promise((resolve) => {
      const waiters = this.waiters.get(paneId) ?? new Set()
      this.waiters.set(paneId, waiters)
      let over = false
      const end = (ready: boolean) => {
        over = true
        ceiling.cancel()
        waiters.delete(spoke)
        resolve(ready)
      }
      const spoke = () => end(true)
      const ceiling = this.clock.after(READY_CEILING_MS, () => end(false))
      waiters.add(spoke)
      void this.outputQuiet(paneId, () => over).then((quiet) => quiet && end(true))
    })
  }

  /** False when nobody waits for the answer any more. */
  private async outputQuiet(paneId: string, over: () => boolean): Promise<boolean> {
    let mark: string | undefined
    let grew = false
    let still = 0
    while (true) {
      await pause(this.clock, POLL_MS)
      if (over()) return false
      const buffer = this.probe.readBuffer(paneId)
      const now = `${buffer.length}:${buffer.slice(-MARK_LENGTH)}`
      if (now !== mark) {
        grew ||= mark !== undefined && buffer !== ''
        mark = now
        still = 0
      } else if (buffer) {
        still += POLL_MS
        if (still >= (grew ? QUIET_MS : QUIET_UNCHANGED_MS)) return true
      }
    }
  }

  private inputRefusal(paneId: string) {
    return this.settled(async () => {
      const question = await this.keysRefusal(paneId)
      if (question) return question
      // A program that ends leaves its screen first, and what is typed to its shell a moment later.
      if (this.probe.asksHuman(paneId) || this.probe.offScreen(paneId)) return REFUSALS.blocked
      const state = this.inputState(paneId)
      const draft = this.drafts.get(paneId)
      if (state !== 'blocked' && draft && this.probe.showsTyped(paneId, draft)) return REFUSALS.draft
      return state === null || state === 'free' ? undefined : REFUSALS[state]
    })
  }

  /** A pane that has just started shows its shell until the agent program is up. */
  private shellRefusal(paneId: string): Promise<string | undefined> {
    return this.settled(async () => ((await this.probe.agentEnded(paneId)) ? AGENT_ENDED : undefined))
  }

  /** What speaks against typing may pass in a moment: read it again before it counts. */
  private async settled(read: () => string | undefined | Promise<string | undefined>): Promise<string | undefined> {
    let obstacle = await read()
    for (let reread = 0; obstacle && reread < INPUT_REREADS; reread++) {
      await pause(this.clock, POLL_MS)
      obstacle = await read()
    }
    return obstacle
  }

  private shownReady(paneId: string): boolean | null {
    try {
      return this.probe.promptReady(paneId)
    } catch {
      return null // a screen that can't be read can't tell
    }
  }

  private inputState(paneId: string): InputState | null {
    try {
      return this.probe.inputState(paneId)
    } catch {
      return null // as above
    }
  }

  private releaseWaiters(paneId: string) {
    const waiters = this.waiters.get(paneId)
    this.waiters.delete(paneId)
    for (const release of waiters ?? []) release()
  }
}
