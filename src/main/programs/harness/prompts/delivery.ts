import type { Clock } from '#main/base/timing'
import { pause } from '#main/base/timing'
import { serialQueues } from '#shared/base'
import { isContinuation, RESUME_GOAL, RESUME_TEXT } from '#shared/programs/harness'
import {
  asWritten,
  emptyTyped,
  feedTyped,
  type PaneDraft,
  picturePaths,
  showsMoreBefore,
  showsPicture,
  showsShortened,
  wholeDraft,
  withPastes,
} from '#shared/programs/terminals'
import type { GoalStop } from '../screens/codex.ts'
import type { InputState } from './readiness.ts'
import { CTRL_ENTER } from './send-key.ts'
import {
  afterKeys,
  asPrompt,
  type BegunLine,
  givesWork,
  isEdited,
  isNameBegun,
  type ShortPastes,
  sendsLine,
  tellsToLeave,
} from './typed-line.ts'

const READY_FLOOR_MS = 2500
const READY_CEILING_MS = 20_000
/** A program draws its input line before it listens to it. */
const PROMPT_STABLE_MS = 600
const POLL_MS = 300
const QUIET_MS = 1200
/** A longer pause when the output has not grown since the wait began: the program may still be starting. */
const QUIET_UNCHANGED_MS = 2 * QUIET_MS
/** A program that has drawn no input line yet: most still start, and lose what is typed meanwhile. */
const QUIET_UNDRAWN_MS = 10_000
/** Agent programs take an Enter that follows at once for a part of the paste. */
const SUBMIT_DELAY_MS = 450
/** A busy machine may hold a program up for longer, which then reads text and Enter at once. */
const TAKEN_CEILING_MS = 5000
/** How often the input box is looked at after an Enter, and for how long: a busy machine may hold the program up. */
const SENT_POLL_MS = 100
const SENT_CEILING_MS = 20_000
/** What a program draws for so long after an Enter shows what became of it. */
const DRAWN_MS = 1000
const MAX_ENTERS = 3
/** The human's keys wait so long for what becomes of an Enter. */
const ENTER_TURN_MS = 2000
/** A program shows within this time what the human has typed. */
const SHOWN_MS = 300
/** After such a pause the human may have turned to something else that the program shows. */
const PAUSE_MS = 1000
/** The same pause for a short command. */
const COMMAND_ENTER_DELAY_MS = 350
/** A command of the program itself begins no turn. */
const COMMAND_REST_MS = 1500
/** A program reports the turn that a prompt begins a moment later, on a busy machine after seconds. */
const TURN_REPORTED_MS = 3000
const INPUT_REREADS = 6
const MARK_LENGTH = 96
/** More prompts hardly wait in a program at once. */
const REMEMBERED_PROMPTS = 20

/** Why a text is not typed. `until`: what would make way for it. */
export interface Obstacle {
  reason: string
  until?: 'ready' | 'answered' | 'sent'
  /** It was typed, and may stand in the input line. */
  typed?: true
}

export type Submitted = { ok: true } | ({ ok: false } & Obstacle)

const DRAFT: Obstacle = {
  reason: 'в строке ввода терминала текст человека — задачу не печатаю, чтобы не склеить',
  until: 'sent',
}
const BLOCKED: Obstacle = {
  reason: 'в терминале открыт список или диалог — задачу не печатаю',
  until: 'answered',
}
const TRUST_IS_ASKED: Obstacle = {
  reason: 'программа в терминале спрашивает, доверяет ли человек папке: ответить может только он сам, в этой панели',
  until: 'answered',
}
const SHELL_ASKS =
  'командная строка спрашивает человека, прежде чем запустить программу: ответить может только он сам, в этой панели'
const NOT_READY: Obstacle = { reason: 'программа в терминале ещё не готова принять текст', until: 'ready' }
const ENDED: Obstacle = { reason: 'программа агента в терминале завершилась — задачу не печатаю' }
const UNKNOWN: Obstacle = {
  reason: 'система не сообщила, работает ли ещё программа агента в терминале: её командная строка выполнила бы текст',
  until: 'ready',
}
const NO_PROGRAM: Obstacle = { reason: 'терминал уже закрыт' }
const FULL_SCREEN: Obstacle = {
  reason: 'в терминале открыта программа во весь экран — команду не печатаю, чтобы не попасть в неё',
  until: 'answered',
}
const STOPPED: Obstacle = { reason: 'остановлено' }
const NO_TEXT: Obstacle = { reason: 'текст пустой' }
const ASKED_MEANWHILE: Obstacle = {
  reason: 'программа в терминале задала вопрос, пока печатался текст: он стоит в строке ввода, Enter не нажат',
  typed: true,
}
const TAKEN_BY_QUESTION: Obstacle = {
  reason: 'программа в терминале задала вопрос, пока печатался текст, и текст до неё не дошёл',
  until: 'answered',
}
const NOT_SEEN_TAKEN: Obstacle = {
  reason: 'текст и Enter набраны, но программа в терминале их не взяла: текст может стоять в её строке ввода',
  typed: true,
}

const refused = (obstacle: Obstacle): Submitted => ({ ok: false, ...obstacle })

export interface ReadinessProbe {
  /** null when the pane's screen can't tell */
  promptReady(paneId: string): boolean | null
  inputState(paneId: string): InputState | null
  /** The input line of the program, or of the shell, shows this text, which the human typed. */
  showsTyped(paneId: string, text: string, atShell?: boolean): boolean
  /** What stands in the input box of an agent program. */
  typedLines(paneId: string): string
  /** How the input box shows a long paste or a picture in short; nothing where it shows none. */
  shortPastes(paneId: string): ShortPastes | undefined
  /** The program says that the human has put a prompt aside. */
  holdsPrompt(paneId: string): boolean
  /** What has stopped the program's goal, unless the user did. */
  goalStopped(paneId: string): GoalStop | undefined
  /** The input box is scrolled: its program shows a part of a tall prompt. */
  showsPart(paneId: string): boolean
  /** The last row is a question of a program that has no screen of its own, or of the shell's start script. */
  asksInRow(paneId: string, atShell?: boolean): boolean
  /** The shell's start script asks something, or has opened a program that has the whole screen, as tmux. */
  holdsLaunch(paneId: string): boolean
  /** The last row is the prompt of a shell, with nothing behind it. */
  showsBarePrompt(paneId: string): boolean
  /** By its screen or its status the program asks the human something: what is typed would answer it. */
  asksHuman(paneId: string): boolean
  /** Its question leaves the input box with the typed text in place: an Enter sends that, and answers nothing. */
  boxBesideQuestion(paneId: string, typed: string): boolean
  /** The question is whether the user trusts the folder. */
  asksForTrust(paneId: string): Promise<boolean>
  /** What became of an Enter whose text still stands in the input box: the program has it, or made a line end of it. */
  lastEnter(paneId: string): 'taken' | 'kept' | undefined
  /** The keys by which the user has his program send, if Enter doesn't: in general, or this text. */
  ownSendKeys(paneId: string, text?: string): readonly string[]
  /** The program is at rest, and its input box holds exactly this text. */
  restsWith(paneId: string, text: string): boolean
  /** the pane's latest raw output */
  readBuffer(paneId: string): string
  /** The screen shows no input line of a program that always has one: it is ending, or a list covers it. */
  offScreen(paneId: string): boolean
  /** The same for a program whose screen we know little of, which may also have no such line. */
  lacksInputLine(paneId: string): boolean
  /** A shell would run what is typed; undefined when that can't be told now. */
  atShell(paneId: string): Promise<boolean | undefined>
  /** In a shell pane an editor or the like has the whole screen: what is typed would be text or keys for it. */
  inFullScreen(paneId: string): Promise<boolean>
  /** The text as the pane's program does not take it for a command when it begins with a page of a site. */
  withPathQuoted(paneId: string, text: string): Promise<string>
  /** The pane was made as a shell, so that commands are meant for it. */
  isShellPane(paneId: string): boolean
}

interface Keyboard {
  /** The pane's program takes a marked paste for text. */
  takesPastes(paneId: string): boolean
  /** Types a text of which no letter may act as a key; false when the pane has no process. */
  typeText(paneId: string, text: string): boolean
  /** Types a text into a pane; false when it has no process. */
  sendText(paneId: string, text: string, enter: boolean): boolean
  /** Presses the key by which the pane's program sends. */
  sendBy(paneId: string, key: string): boolean
  /** The same for a shell. `runs`: the Enter is still to come. */
  sendCommands(paneId: string, text: string, enter: boolean, runs: boolean): boolean
  /** Lets the human's keys wait until the answered function is called. What he typed is dropped when he `isAsked` something. */
  holdKeys(paneId: string, isAsked: () => boolean): LetHumanType
}

/** Resolves when the program has his keys. */
type LetHumanType = () => Promise<void>

interface Look {
  /** A shell would run what is typed. */
  atShell: boolean
  obstacle?: Obstacle
}

interface Typing {
  atShell: boolean
  signal?: AbortSignal
  letHumanType: LetHumanType
}

export interface SubmitOptions {
  /** The program is known to be up, unless it was started just now. */
  skipWait?: boolean
  /** The text is for an agent program only: a shell would run it as a command. */
  forAgent?: boolean
  /** A prompt that the program has only just got comes first, though it has not reported that turn yet. */
  afterTurn?: boolean
  /** Ends the delivery, also between the text and its Enter. */
  signal?: AbortSignal
}

/** Control characters would end the paste early and act as keys. */
const withoutControls = (text: string): string => text.replace(/[\x00-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/g, '')

/** Brings prompts into running agent programs: each when its program is ready, and never into a human's text. */
export class PromptDelivery {
  private readonly ready = new Set<string>()
  private readonly waiters = new Map<string, Set<() => void>>()
  private readonly promptSeen = new Set<string>()
  /** when the program of each pane was started */
  private readonly startedAt = new Map<string, number>()
  /** panes whose shell has not got the launch command yet */
  private readonly unlaunched = new Set<string>()
  /** panes whose start script was seen to ask something */
  private readonly heldUp = new Set<string>()
  /** when the human last typed into a pane */
  private readonly typedAt = new Map<string, number>()
  /** the line that the human has begun in a pane and not sent */
  private readonly drafts = new Map<string, BegunLine>()
  /** What he had pasted into the line before, which may go on or be recalled. */
  private readonly pastesBefore = new Map<string, readonly string[]>()
  /**
   * By pane: the prompt that the human has put aside, how its box showed it, when, whether the program has said so, and whether
   * he has sent it from there all the same.
   */
  private readonly aside = new Map<
    string,
    { text: string; shown: string; at: number; isTold: boolean; isSent: boolean }
  >()
  /** panes with a line that the human has not only typed */
  private readonly edited = new Set<string>()
  /** panes whose question gets what the human types */
  private readonly answering = new Set<string>()
  /** panes whose program has the text of a prompt, but not its Enter yet */
  private readonly typed = new Set<string>()
  /** The lines that the humans of panes have just sent, as far as that can be told. */
  private readonly sentLines = new Map<string, string>()
  /** When the agent programs of panes last got something to do. */
  private readonly gaveWorkAt = new Map<string, number>()
  /** The last prompts that the programs of panes got: what waits there for its turn may be shown in short. */
  private readonly written = new Map<string, readonly string[]>()
  /** Panes whose program got other work while its goal stood still, and whether it has answered since. */
  private readonly besideGoal = new Map<string, { isAnswered: boolean }>()
  /** By pane: the line that the application sends now. */
  private readonly entering = new Map<string, string>()
  /** OpenCode changes its screen for the first prompt, and loses what is typed meanwhile. */
  private readonly taking = new Map<string, Promise<void>>()
  /** by pane, after a prompt: until the program has what the human typed meanwhile */
  private readonly humansTurns = new Map<string, Promise<void>>()
  /** by pane: how many prompts the application will give its new program */
  private readonly due = new Map<string, number>()
  /** by pane: texts and Enters of two deliveries must not mix */
  private readonly deliveries = serialQueues()

  constructor(
    private readonly probe: ReadinessProbe,
    private readonly clock: Clock,
    private readonly keyboard: Keyboard,
  ) {}

  noteLaunching(paneId: string): void {
    this.unlaunched.add(paneId)
  }

  /** The launch command was typed: a start script may have asked something before, and the answer may have taken long. */
  noteLaunched(paneId: string): void {
    if (this.unlaunched.delete(paneId) && this.startedAt.has(paneId)) this.startedAt.set(paneId, this.clock.now())
  }

  /** A program was started in the pane; until it is up there is only its shell. */
  noteStart(paneId: string): void {
    this.ready.delete(paneId)
    this.promptSeen.delete(paneId)
    this.startedAt.set(paneId, this.clock.now())
  }

  /** The pane's program gave a sign of life. */
  noteAgentEvent(paneId: string): void {
    if (!paneId) return
    this.ready.add(paneId)
    this.releaseWaiters(paneId)
  }

  /** The program shows its input line, and has done so for long enough to listen to it. */
  noteListening(paneId: string): void {
    this.promptSeen.add(paneId)
    this.noteAgentEvent(paneId)
  }

  /** The program has been seen ready, or is at work and takes the next prompt. */
  isListening(paneId: string): boolean {
    return this.promptSeen.has(paneId) || this.takesNext(paneId)
  }

  /** The application gives the program a prompt, or the program has not taken in the last one yet. */
  isTaking(paneId: string): boolean {
    return this.deliveries.isBusy(paneId) || this.taking.has(paneId)
  }

  /** The application will have the pane's new program go on, until the answered function is called. */
  expectPrompt(paneId: string): () => void {
    const add = (count: number) => {
      const left = (this.due.get(paneId) ?? 0) + count
      if (left > 0) this.due.set(paneId, left)
      else this.due.delete(paneId)
    }
    add(1)
    let isOver = false
    return () => {
      if (!isOver) add(-1)
      isOver = true
    }
  }

  isPromptDue(paneId: string): boolean {
    return this.due.has(paneId)
  }

  /** The pane's process ended. */
  forgetPane(paneId: string): void {
    this.ready.delete(paneId)
    this.promptSeen.delete(paneId)
    this.typedAt.delete(paneId)
    this.drafts.delete(paneId)
    this.pastesBefore.delete(paneId)
    this.aside.delete(paneId)
    this.edited.delete(paneId)
    this.answering.delete(paneId)
    this.typed.delete(paneId)
    this.sentLines.delete(paneId)
    this.gaveWorkAt.delete(paneId)
    this.written.delete(paneId)
    this.besideGoal.delete(paneId)
    this.startedAt.delete(paneId)
    this.unlaunched.delete(paneId)
    this.heldUp.delete(paneId)
    this.releaseWaiters(paneId)
  }

  /** The human typed into the pane. */
  noteTyped(paneId: string, data: string): void {
    const now = this.clock.now()
    this.promptAside(paneId, sendsLine(data))
    if (now - (this.typedAt.get(paneId) ?? Number.NEGATIVE_INFINITY) >= PAUSE_MS) this.beginKeys(paneId)
    this.typedAt.set(paneId, now)
    this.sentLines.delete(paneId)
    if (this.answering.has(paneId)) return
    const sent = sendsLine(data) ? this.lineSentBy(paneId, data) : undefined
    if (sent !== undefined) this.sentLines.set(paneId, sent)
    if (sent) this.remember(paneId, sent)
    if (sent) this.noteWork(paneId, sent)
    const line = afterKeys(this.drafts.get(paneId), data, () => this.probe.shortPastes(paneId))
    if (line.draft) this.drafts.set(paneId, line)
    else this.endLine(paneId)
    if (isEdited(this.edited.has(paneId), data)) this.edited.add(paneId)
    else this.edited.delete(paneId)
  }

  /** What the pane's program gets for Ctrl+Enter: an Enter, as in most terminals, unless the user sends by that key. */
  ctrlEnter(paneId: string): string {
    return this.probe.ownSendKeys(paneId).includes(CTRL_ENTER) ? CTRL_ENTER : '\r'
  }

  /** The human presses Tab in Codex: his line waits for the end of the turn, unless the key completes a name in it. */
  noteTab(paneId: string): void {
    const line = this.inputState(paneId) === 'draft' && !this.asksHuman(paneId) ? this.begunText(paneId) : ''
    if (!line || isNameBegun(line)) return
    this.remember(paneId, line)
    this.endLine(paneId)
  }

  private endLine(paneId: string) {
    const { pastes } = this.drafts.get(paneId) ?? {}
    if (pastes) this.pastesBefore.set(paneId, pastes)
    this.drafts.delete(paneId)
  }

  /** The human presses Ctrl+S in Claude Code: his line makes way, and comes back after the next prompt or by the same key. */
  notePutAside(paneId: string): void {
    const text = this.begunText(paneId)
    if (!text) return
    const shown = this.probe.typedLines(paneId) || text
    this.aside.set(paneId, { text, shown, at: this.clock.now(), isTold: false, isSent: false })
    this.endLine(paneId)
  }

  /** That line, which only the program's memory has; '' once it is back. `isSending`: the human presses Enter now. */
  promptAside(paneId: string, isSending = false): string {
    const aside = this.aside.get(paneId)
    if (!aside) return ''
    const isHeld = this.probe.holdsPrompt(paneId)
    aside.isTold ||= isHeld
    // By then the screen shows what the key has done.
    const isDrawn = aside.isTold || this.clock.now() - aside.at >= TAKEN_CEILING_MS
    const state = this.inputState(paneId)
    const shown = this.probe.typedLines(paneId)
    const isInBox = !isHeld && state === 'draft' && shown.startsWith(aside.shown)
    aside.isSent ||= isSending && isInBox
    // An empty box alone says nothing: another version may have put the prompt aside in words that are not known here.
    const isGone = state === 'free' && (aside.isTold || aside.isSent)
    if (isDrawn && !isHeld && (isInBox || isGone)) {
      this.aside.delete(paneId)
      // What was typed before may have been a quick answer to a question.
      if (isInBox && (shown === aside.shown || !this.drafts.has(paneId))) {
        this.drafts.set(paneId, { draft: aside.text, submitted: [] })
        this.edited.delete(paneId)
      }
    }
    return isInBox || !this.aside.has(paneId) ? '' : aside.text
  }

  private remember(paneId: string, prompt: string) {
    if (this.isUnkept(paneId)) return
    this.written.set(paneId, [...this.writtenTo(paneId), prompt].slice(-REMEMBERED_PROMPTS))
    if (!givesWork(prompt)) return
    const [command, change] = prompt.trim().split(/\s+/)
    if (!this.probe.goalStopped(paneId) || (command === '/goal' && change)) this.besideGoal.delete(paneId)
    else if (command !== '/goal' && !isContinuation(prompt) && !this.besideGoal.has(paneId))
      this.besideGoal.set(paneId, { isAnswered: false })
  }

  /** The pane's program has finished an answer. */
  noteAnswered(paneId: string): void {
    if (this.besideGoal.has(paneId)) this.besideGoal.set(paneId, { isAnswered: true })
  }

  /**
   * What has the pane's program go on with the work that `stop` has ended. A prompt that came while the goal's own limit or
   * outage lasted stands in the conversation, and the goal takes it along. Who has got other work done lets the goal rest.
   */
  continuation(paneId: string, stop: GoalStop): string {
    const goalStop = this.probe.goalStopped(paneId)
    const other = this.besideGoal.get(paneId)
    const isGoal = !other || (!other.isAnswered && goalStop === stop)
    return goalStop && isGoal ? RESUME_GOAL : RESUME_TEXT
  }

  /** The last prompts that the pane's program got, the latest at the end. */
  writtenTo(paneId: string): readonly string[] {
    return this.written.get(paneId) ?? []
  }

  /** A slow program may not show yet what the human has typed, and only the screen has what he has recalled. */
  private lineSentBy(paneId: string, data: string): string | undefined {
    this.goOnWithLine(paneId)
    const { submitted } = feedTyped(this.drafts.get(paneId) ?? emptyTyped(), data)
    if (submitted.length > 0 && !this.edited.has(paneId)) return submitted.filter(givesWork).join('\n')
    return this.inputState(paneId) === null ? undefined : this.begunText(paneId)
  }

  /**
   * After some keys a line goes on that seems to begin anew: in Codex and OpenCode an Enter behind "@app" only completes the
   * name, and Ctrl+U leaves the lines above.
   */
  private goOnWithLine(paneId: string) {
    if (this.deliveries.isBusy(paneId) || this.inputState(paneId) !== 'draft') return
    const line = this.drafts.get(paneId) ?? emptyTyped()
    if (!showsMoreBefore(this.probe.typedLines(paneId), line.draft)) return
    this.edited.add(paneId)
    // The screen may show pastes of it in short.
    const before = this.writtenTo(paneId).at(-1) ?? ''
    if (isNameBegun(before)) this.drafts.set(paneId, { ...line, draft: `${before} ${line.draft}` })
  }

  /** What the human has sent just now; nothing when that can't be told. */
  sentLine(paneId: string): string | undefined {
    return this.sentLines.get(paneId)
  }

  /** The human has sent a line just now, and it gives the pane's program something to do. */
  hasSentWork(paneId: string): boolean {
    const line = this.sentLine(paneId)
    return line === undefined || givesWork(line)
  }

  /** The same of the Enter that the application is pressing. */
  entersWork(paneId: string): boolean {
    const line = this.entering.get(paneId)
    return line === undefined || givesWork(line)
  }

  /** With that Enter a turn begins, of which the program will report. `text`: what came in one piece with it. */
  entersTurn(paneId: string, text: string): boolean {
    const line = this.entering.get(paneId) ?? text
    // An Enter alone sends what was typed before.
    return line === '' || (givesWork(line) && !tellsToLeave(line))
  }

  private noteWork(paneId: string, sent: string) {
    if (givesWork(sent)) this.gaveWorkAt.set(paneId, this.clock.now())
  }

  /** The pane's program has just got something to do, and may not have reported it yet. */
  private beginsTurn(paneId: string): boolean {
    return this.clock.now() - (this.gaveWorkAt.get(paneId) ?? Number.NEGATIVE_INFINITY) < TURN_REPORTED_MS
  }

  /** Where the human's next keys go: an answer is no part of his line, which may wait behind the question. */
  private beginKeys(paneId: string): void {
    this.answering.delete(paneId)
    if (this.asksHuman(paneId)) this.answering.add(paneId)
    else if (this.drafts.has(paneId) || this.edited.has(paneId)) {
      if (this.inputState(paneId) !== 'free') return
      // What was typed before has left the line, or never came there: it chose from a list, for example.
      this.drafts.delete(paneId)
      this.edited.delete(paneId)
    }
    // The line began before the application started.
    else if (this.inputState(paneId) === 'draft') this.edited.add(paneId)
  }

  /** The program takes texts again. One that has waited for that comes at once, and is no part of the answer. */
  endAnswer(paneId: string): void {
    this.answering.delete(paneId)
  }

  /** The human has typed something that he did not send yet. */
  hasDraft(paneId: string): boolean {
    const typed = this.drafts.get(paneId)?.draft
    const state = this.inputState(paneId)
    // Of a prompt that is taller than its pane only the end is in view, without the mark of the input line.
    return state === 'draft' || (!!typed && (state === 'blocked' || this.probe.showsTyped(paneId, typed)))
  }

  /**
   * That text, unless he has recalled or rearranged it: then only the screen has it. `whole`: and nothing else is there.
   * None of a shell: the next one would run several lines one by one.
   */
  draftOf(paneId: string, whole = false): string | undefined {
    const isKnown = !this.edited.has(paneId) && !this.isUnkept(paneId)
    const typed = isKnown ? this.drafts.get(paneId)?.draft : undefined
    if (!typed || !this.hasDraft(paneId)) return undefined
    return whole && !this.probe.showsTyped(paneId, typed) ? undefined : typed
  }

  /** The same, with what the screen shows where the keys don't tell all. */
  draftFor(paneId: string): PaneDraft {
    this.promptAside(paneId)
    if (this.isUnkept(paneId)) return { text: '', shown: '' }
    this.goOnWithLine(paneId)
    const isEdited = this.edited.has(paneId)
    const text = this.drafts.get(paneId)?.draft ?? ''
    // The question covers the line.
    if (this.asksHuman(paneId)) return { text: isEdited ? '' : text, shown: '' }
    // A program that has outlived the application may hold what was typed before.
    const isKnown = text !== '' && !isEdited
    const state = isKnown || this.deliveries.isBusy(paneId) ? null : this.inputState(paneId)
    // Of a prompt that is taller than the input box the screen has a part only. The keys have all but what he rearranged.
    const isWhole = text === '' || !this.probe.showsPart(paneId)
    const onScreen = state === 'draft' && isWhole && !this.probe.offScreen(paneId)
    const isBegun = state === 'draft' || state === 'blocked'
    const shown = onScreen ? this.shownLines(paneId, text) : ''
    // He has changed the line around a paste that nobody has: the keys don't tell where it stands, or lack it.
    if (showsShortened(shown)) return { text: '', shown }
    return { text: isBegun ? text : (this.draftOf(paneId) ?? ''), shown }
  }

  /** The keys have no pictures of a prompt that he has recalled. What they have is newer than a prompt in the same words. */
  private shownLines(paneId: string, text: string): string {
    const pastes = [...(this.pastesBefore.get(paneId) ?? []), ...(this.drafts.get(paneId)?.pastes ?? [])]
    const shown = withPastes(this.probe.typedLines(paneId), pastes)
    const isRecalled = showsPicture(shown) && picturePaths(text).length === 0
    return asWritten([shown], isRecalled ? this.writtenTo(paneId) : []).join()
  }

  /** What stands in the pane's input box. A paste that nobody has is told by its mark. */
  begunText(paneId: string): string {
    const draft = this.draftFor(paneId)
    return wholeDraft(draft) ?? draft.shown
  }

  /** False when the program did not get ready in time. */
  waitForReady(paneId: string): Promise<boolean> {
    return this.readiness(paneId, false)
  }

  /** Types the text and presses Enter, or answers why not. */
  submit(paneId: string, text: string, options: SubmitOptions = {}): Promise<Submitted> {
    return this.inOrder(paneId, () => this.deliver(paneId, text, options))
  }

  /**
   * Types a command into a program that is at rest; false when it is not. The Enter follows only while the box holds just
   * the command: a question that opens meanwhile would be answered by it, and what the human adds would go too.
   */
  submitCommand(paneId: string, command: string): Promise<boolean> {
    const takes = async (text: string) =>
      (await this.probe.atShell(paneId)) === false && this.probe.restsWith(paneId, text)
    return this.inOrder(paneId, () =>
      this.undisturbed(paneId, async (letHumanType) => {
        await this.lastKeysShown(paneId)
        if (!(await takes('')) || !this.keyboard.typeText(paneId, command)) return false
        await pause(this.clock, COMMAND_ENTER_DELAY_MS)
        // A busy program draws it later. Without its Enter it would stand in the way of what the human types next.
        const isUnread = () => this.probe.restsWith(paneId, '')
        for (let waited = 0; waited < TAKEN_CEILING_MS && isUnread(); waited += SENT_POLL_MS) {
          await pause(this.clock, SENT_POLL_MS)
        }
        return (await takes(command)) && !(await this.enter(paneId, command, letHumanType, false))
      }),
    )
  }

  /** The pane's program, or the start script before it, waits for an answer of the human: what is typed now would give it. */
  asksHuman(paneId: string): boolean {
    return this.probe.asksHuman(paneId) || this.asksBeforeLaunch(paneId)
  }

  /** The pane's shell has not got the launch command yet. */
  awaitsLaunch(paneId: string): boolean {
    return this.unlaunched.has(paneId) && this.isNew(paneId)
  }

  /** The same because its start script asks the human something, or has opened a program that he has to leave. */
  asksBeforeLaunch(paneId: string): boolean {
    // Before its process there is only the screen of the last one.
    const asks = this.unlaunched.has(paneId) && this.startedAt.has(paneId) && this.probe.holdsLaunch(paneId)
    // The start goes on from the answer.
    if (asks || this.heldUp.delete(paneId)) this.startedAt.set(paneId, this.clock.now())
    if (asks) this.heldUp.add(paneId)
    return asks
  }

  /** Why the keys of an agent must not reach the pane now: nobody but the user says what he trusts, or types his passwords. */
  async keysRefusal(paneId: string): Promise<string | undefined> {
    if (this.asksBeforeLaunch(paneId)) return SHELL_ASKS
    return (await this.probe.asksForTrust(paneId)) ? TRUST_IS_ASKED.reason : undefined
  }

  /** The screen shows a free input line; null when it can't tell. */
  promptReady(paneId: string): boolean | null {
    return this.probe.promptReady(paneId)
  }

  /** A shell runs where the pane's agent program was. */
  async agentEnded(paneId: string): Promise<boolean> {
    return !this.probe.isShellPane(paneId) && !this.awaitsLaunch(paneId) && (await this.probe.atShell(paneId)) === true
  }

  private async deliver(paneId: string, text: string, options: SubmitOptions): Promise<Submitted> {
    const { forAgent = false, afterTurn, signal } = options
    const prompt = withoutControls(text)
    if (!prompt) return refused(NO_TEXT)
    await this.taking.get(paneId)
    const unready = await this.startObstacle(paneId, options)
    if (unready) return refused(unready)
    const { obstacle, atShell } = await this.settled(() => this.look(paneId, forAgent))
    if (signal?.aborted) return refused(STOPPED)
    if (obstacle) return refused(obstacle)
    // From here on the human's keys wait: no Enter of his can come between.
    if (afterTurn && !atShell && this.beginsTurn(paneId)) return refused(NOT_READY)
    return this.undisturbed(paneId, async (letHumanType) => {
      if (await this.lastKeysShown(paneId)) {
        const begun = await this.look(paneId, forAgent)
        if (begun.obstacle) return refused(begun.obstacle)
      }
      return this.type(paneId, prompt, { atShell, signal, letHumanType })
    })
  }

  private async type(paneId: string, text: string, { atShell, signal, letHumanType }: Typing): Promise<Submitted> {
    // In a shell the user may have gone on to another one, by ssh say.
    const takesCommands = atShell || (this.probe.isShellPane(paneId) && !this.keyboard.takesPastes(paneId))
    const prompt = takesCommands ? text : asPrompt(await this.probe.withPathQuoted(paneId, text))
    const before = this.probe.readBuffer(paneId)
    const isGiven = takesCommands
      ? this.keyboard.sendCommands(paneId, prompt, false, true)
      : this.keyboard.typeText(paneId, prompt)
    if (!isGiven) return refused(NO_PROGRAM)
    this.typed.add(paneId)
    await pause(this.clock, SUBMIT_DELAY_MS)
    await this.textTaken(paneId, before)
    if (!atShell) {
      // A program that was ending when the text was typed has left it to its shell.
      const isLeft = await this.probe.atShell(paneId)
      if (isLeft !== false) return refused(isLeft ? ENDED : { reason: UNKNOWN.reason, typed: true })
      let wasAsked = false
      // A program reports its question before it draws it.
      if (this.isInTheWay(paneId, prompt)) await pause(this.clock, POLL_MS)
      do {
        if (this.isInTheWay(paneId, prompt)) {
          wasAsked = true
          void letHumanType()
        }
        if (!(await this.questionAnswered(paneId, prompt))) return refused(ASKED_MEANWHILE)
        if (await this.probe.asksForTrust(paneId)) return refused({ reason: TRUST_IS_ASKED.reason, typed: true })
        // Only now does the screen show all that was printed.
      } while (this.isInTheWay(paneId, prompt))
      // It opened before the text came, which never reached the input box.
      if (wasAsked && this.inputState(paneId) === 'free') return refused(TAKEN_BY_QUESTION)
    }
    // After a restart the text is gone, and the Enter would go to whatever the new program shows.
    if (!this.typed.delete(paneId)) return refused(ENDED)
    if (signal?.aborted) return refused(STOPPED)
    this.remember(paneId, prompt)
    const obstacle = await this.enter(paneId, prompt, letHumanType, takesCommands)
    if (obstacle) return refused(obstacle)
    this.noteWork(paneId, prompt)
    const taken = this.promptTaken(paneId).finally(() => this.taking.delete(paneId))
    this.taking.set(paneId, taken)
    return { ok: true }
  }

  /**
   * Presses Enter, and again when the program has made a line end of it, until the human types: another one could send what
   * he writes. Answers why the text was not seen to go.
   */
  private async enter(
    paneId: string,
    text: string,
    letHumanType: LetHumanType,
    atShell: boolean,
  ): Promise<Obstacle | undefined> {
    const [ownKey] = atShell ? [] : this.probe.ownSendKeys(paneId, text)
    const begun = this.clock.now()
    const hasTyped = () => (this.typedAt.get(paneId) ?? begun) > begun
    const waits = (waited: number) => {
      if (waited >= SUBMIT_DELAY_MS && (hasTyped() || this.clock.now() - begun >= ENTER_TURN_MS)) void letHumanType()
    }
    for (let presses = 0; presses < MAX_ENTERS && !hasTyped(); presses++) {
      const before = this.probe.readBuffer(paneId)
      const hadText = this.inputState(paneId) === 'draft'
      const hadAside = this.promptAside(paneId) !== ''
      this.entering.set(paneId, text)
      // The user may have chosen his key since the program has read its settings.
      const sendsByOwn = ownKey !== undefined && presses % 2 === 0
      const isPressed = sendsByOwn ? this.keyboard.sendBy(paneId, ownKey) : this.keyboard.sendText(paneId, '', true)
      this.entering.delete(paneId)
      if (!isPressed) return NO_PROGRAM
      const fate = await this.textSent(paneId, { before, hadText, hadAside }, waits)
      if (fate !== 'kept') return fate === 'sent' ? undefined : NOT_SEEN_TAKEN
    }
    return NOT_SEEN_TAKEN
  }

  /** What the input box shows to have become of the text after an Enter; nothing when it still stands there unread. */
  private async textSent(
    paneId: string,
    { before, hadText, hadAside }: { before: string; hadText: boolean; hadAside: boolean },
    waits: (waited: number) => void,
  ): Promise<'sent' | 'kept' | undefined> {
    let drawnAt: number | undefined
    for (let waited = 0; waited <= SENT_CEILING_MS; waited += SENT_POLL_MS) {
      const state = this.inputState(paneId)
      // A box that can't be read tells nothing, and the list or question in its place comes from the Enter.
      if ((state !== 'free' && state !== 'draft') || this.probe.asksHuman(paneId)) return 'sent'
      // What the human had put aside takes the place of a text that has gone.
      if (hadAside && !this.promptAside(paneId)) return 'sent'
      hadText ||= state === 'draft'
      if (this.probe.readBuffer(paneId) !== before) drawnAt ??= waited
      const isDrawn = drawnAt !== undefined && waited - drawnAt >= DRAWN_MS
      if (state === 'free' && (hadText || isDrawn)) return 'sent'
      const fate = this.probe.lastEnter(paneId)
      if (fate === 'taken') return 'sent'
      if (isDrawn && fate) return fate
      waits(waited)
      await pause(this.clock, SENT_POLL_MS)
    }
    return undefined
  }

  /** What the human typed during one delivery comes before the next. */
  private inOrder<T>(paneId: string, deliver: () => Promise<T>): Promise<T> {
    return this.deliveries.run(paneId, async () => {
      await this.humansTurns.get(paneId)
      return deliver()
    })
  }

  /** The human's keys come after what `action` types: within it, they would tear it apart or be sent with it. */
  private async undisturbed<T>(paneId: string, action: (letHumanType: LetHumanType) => Promise<T>): Promise<T> {
    const wasAsked = this.probe.asksHuman(paneId)
    // What he typed before a question opened was no answer to it.
    const letHumanType = this.keyboard.holdKeys(paneId, () => !wasAsked && this.probe.asksHuman(paneId))
    try {
      return await action(letHumanType)
    } finally {
      // What follows an Enter at once counts as one paste with it.
      const turn = pause(this.clock, SUBMIT_DELAY_MS)
        .then(letHumanType)
        .finally(() => this.humansTurns.delete(paneId))
      this.humansTurns.set(paneId, turn)
    }
  }

  /** Waits until the program has drawn what the human typed just now; false when that was nothing. */
  private async lastKeysShown(paneId: string): Promise<boolean> {
    const typedAt = this.typedAt.get(paneId) ?? Number.NEGATIVE_INFINITY
    const isShown = () => {
      const ago = this.clock.now() - typedAt
      // A busy program draws later what his keys have left in its line.
      const isLate = ago < TAKEN_CEILING_MS && this.drafts.has(paneId) && this.inputState(paneId) === 'free'
      return ago >= SHOWN_MS && !isLate
    }
    if (isShown()) return false
    do await pause(this.clock, SENT_POLL_MS)
    while (!isShown())
    return true
  }

  /** Waits for a program that may still be starting; answers what it shows in place of an input line. */
  private async startObstacle(paneId: string, { skipWait, forAgent = false }: SubmitOptions) {
    if (!this.isStarting(paneId) && (skipWait || this.probe.asksHuman(paneId) || this.takesNext(paneId)))
      return undefined
    // Where only a shell is left there is nothing to wait for either.
    if (!this.isNew(paneId) && (await this.probe.atShell(paneId))) return undefined
    if (await this.readiness(paneId, true)) return undefined
    // An unreadable screen does not hold the prompt back.
    if (this.promptSeen.has(paneId) || this.shownReady(paneId) !== false) return undefined
    const { obstacle, atShell } = await this.look(paneId, forAgent)
    if (obstacle === BLOCKED && !this.asksHuman(paneId)) return NOT_READY
    return obstacle ?? (atShell || this.inputState(paneId) === 'free' ? undefined : NOT_READY)
  }

  /** What is typed there is a command, or an answer such as a password. */
  private isUnkept(paneId: string): boolean {
    return this.probe.isShellPane(paneId) || this.probe.asksInRow(paneId, true)
  }

  private isNew(paneId: string): boolean {
    return this.clock.now() - (this.startedAt.get(paneId) ?? Number.NEGATIVE_INFINITY) < READY_CEILING_MS
  }

  private isStarting(paneId: string): boolean {
    if (!this.startedAt.has(paneId) || this.promptSeen.has(paneId)) return false
    // A start may be held up for long by a question, after which the program draws its input line before it listens.
    return this.shownReady(paneId) !== null || (this.isNew(paneId) && !this.ready.has(paneId))
  }

  /** `submits`: a program that asks the human something is not waited for, and one at work takes its next prompt. */
  private async readiness(paneId: string, submits: boolean): Promise<boolean> {
    const floor = this.startFloor(paneId)
    const shown = await this.promptLine(paneId, submits)
    if (shown !== null) {
      if (shown) await floor
      return shown
    }
    const [signalled] = await Promise.all([this.signal(paneId), this.startFloor(paneId)])
    // A pane that was only being created has a screen by now.
    return (await this.promptLine(paneId, submits)) ?? signalled
  }

  /** A program that was seen ready needs no more time, nor does a shell that shows its prompt. */
  private async startFloor(paneId: string): Promise<void> {
    if (this.promptSeen.has(paneId)) return
    for (let waited = 0; waited < READY_FLOOR_MS && !this.isAtPrompt(paneId); waited += SENT_POLL_MS) {
      await pause(this.clock, SENT_POLL_MS)
    }
  }

  private isAtPrompt(paneId: string): boolean {
    // Until it is launched there is only the screen of the last one.
    const isLaunched = !this.unlaunched.has(paneId)
    return isLaunched && this.probe.isShellPane(paneId) && this.probe.showsBarePrompt(paneId)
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

  /** Waits until the program is at work with an empty input box, or rests with one, or has ended. */
  private async promptTaken(paneId: string): Promise<void> {
    let rested = 0
    const isReadable = () => this.inputState(paneId) !== null
    for (let waited = 0; waited < TAKEN_CEILING_MS && rested < COMMAND_REST_MS && isReadable(); waited += POLL_MS) {
      await pause(this.clock, POLL_MS)
      const isFree = this.inputState(paneId) === 'free'
      if (this.probe.asksHuman(paneId) || (isFree && this.shownReady(paneId) === false)) return
      // The human goes on in its shell.
      if (this.inputState(paneId) === 'blocked' && (await this.probe.atShell(paneId))) return
      rested = isFree ? rested + POLL_MS : 0
    }
  }

  /** An Enter would answer a question. */
  private isInTheWay(paneId: string, typed: string): boolean {
    return this.probe.asksHuman(paneId) && !this.probe.boxBesideQuestion(paneId, typed)
  }

  /** A program at work may ask while the text is typed: the Enter must not answer it. The text waits in its box. */
  private async questionAnswered(paneId: string, typed: string): Promise<boolean> {
    for (let waited = 0; this.isInTheWay(paneId, typed); waited += POLL_MS) {
      if (waited >= READY_CEILING_MS) return false
      await pause(this.clock, POLL_MS)
    }
    return true
  }

  /** Null when the pane's screen can't tell, or its input line was seen before. */
  private async promptLine(paneId: string, submits: boolean): Promise<boolean | null> {
    if (this.promptSeen.has(paneId)) return null
    let since: number | undefined
    let askedSince: number | undefined
    for (let waited = 0; waited <= READY_CEILING_MS; waited += POLL_MS) {
      if (waited > 0) await pause(this.clock, POLL_MS)
      const shown = this.shownReady(paneId)
      if (shown === null) return null
      if (!submits || !this.asksHuman(paneId)) askedSince = undefined
      else {
        askedSince ??= waited
        if (waited - askedSince >= INPUT_REREADS * POLL_MS) return false
      }
      if (!shown && !(submits && this.takesNext(paneId))) since = undefined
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
      if (this.isAtPrompt(paneId)) return true
      const buffer = this.probe.readBuffer(paneId)
      const now = `${buffer.length}:${buffer.slice(-MARK_LENGTH)}`
      if (now !== mark) {
        grew ||= mark !== undefined && buffer !== ''
        mark = now
        still = 0
      } else if (buffer) {
        still += POLL_MS
        const needed = grew ? QUIET_MS : QUIET_UNCHANGED_MS
        if (still >= (this.probe.lacksInputLine(paneId) ? QUIET_UNDRAWN_MS : needed)) return true
      }
    }
  }

  /** A program that is up shows an empty input box: it may be at work, and takes the next prompt meanwhile. */
  private takesNext(paneId: string): boolean {
    return (this.ready.has(paneId) || !this.isStarting(paneId)) && this.inputState(paneId) === 'free'
  }

  private async look(paneId: string, forAgent: boolean): Promise<Look> {
    const isForProgram = forAgent || !this.probe.isShellPane(paneId)
    const known = await this.probe.atShell(paneId)
    const atShell = known === true
    if (known === undefined && isForProgram) return { atShell, obstacle: UNKNOWN }
    if (this.asksBeforeLaunch(paneId)) return { atShell, obstacle: BLOCKED }
    if (this.awaitsLaunch(paneId)) return { atShell, obstacle: NOT_READY }
    if (!atShell) return { atShell, obstacle: await this.inputObstacle(paneId) }
    // A new shell may ask something before it takes commands.
    if (this.probe.asksInRow(paneId, atShell)) return { atShell, obstacle: BLOCKED }
    if (isForProgram) return { atShell, obstacle: ENDED }
    const draft = this.drafts.get(paneId)?.draft
    const isBegun = this.edited.has(paneId)
      ? !this.probe.showsBarePrompt(paneId)
      : draft !== undefined && this.probe.showsTyped(paneId, draft, atShell)
    return { atShell, obstacle: isBegun ? DRAFT : undefined }
  }

  private async inputObstacle(paneId: string): Promise<Obstacle | undefined> {
    if (await this.probe.asksForTrust(paneId)) return TRUST_IS_ASKED
    // A program that ends leaves its screen first, and what is typed to its shell a moment later.
    if (this.probe.asksHuman(paneId) || this.probe.offScreen(paneId)) return BLOCKED
    const state = this.inputState(paneId)
    if (state === null && this.probe.asksInRow(paneId)) return BLOCKED
    if (state === null && (await this.probe.inFullScreen(paneId))) return FULL_SCREEN
    const draft = this.drafts.get(paneId)?.draft
    if (state !== 'blocked' && draft && this.probe.showsTyped(paneId, draft)) return DRAFT
    return state === null || state === 'free' ? undefined : { draft: DRAFT, blocked: BLOCKED }[state]
  }

  /** What speaks against typing may pass in a moment: it is read again before it counts. */
  private async settled(read: () => Promise<Look>): Promise<Look> {
    let look = await read()
    for (let reread = 0; look.obstacle && reread < INPUT_REREADS; reread++) {
      await pause(this.clock, POLL_MS)
      look = await read()
    }
    return look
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
