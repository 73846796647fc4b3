import type { Subsystem } from '#main/base/subsystem'
import { type Clock, pause, steadyClock } from '#main/base/timing'
import { type Harness, isShellPane } from '#main/programs/harness'
import type { Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import { createEvents } from '#shared/base'
import { userMessage } from '#shared/platform'
import { behindQueued, type Delivered, PASTE_END, PASTE_START } from '#shared/programs/terminals'
import { type ChangeDeps, createChange } from './change.ts'

/** A page that was asked to start a program begins with that at once, unless it is busy. */
const START_MS = 15_000
/** Agent programs take some seconds to end. */
const END_MS = 10_000
const START_POLL_MS = 100
/** How often it is looked whether the human has made way for a text. */
const LOOK_MS = 500
const TURN_LOOK_MS = 1000
/** A program that asks the human nothing gets ready within this time or never, however long he may take. */
const READY_MS = 30 * 60_000
/** A program that isn't trusted ends at once, but a text that was just being given to it may take 20 seconds to notice. */
const DISTRUST_MS = 30_000
/** A turn that was stopped may report no end, but its program keeps showing a free input line. */
const FREE_LOOKS = 3

const PROMPT_MAX = 100_000

const NO_TEXT = 'текст пустой'
const TOO_LONG = 'текст длиннее 100 000 знаков'
const CLOSED = 'терминал уже закрыт'
const NO_TERMINAL = 'в этой панели нет терминала'
const NOT_STARTED = 'программа в терминале не запустилась'
const STOPPED = 'остановлено'
const BUSY = 'терминал занят слишком долго — задачу не отправил'
const AWAITS_HUMAN = 'программа в терминале ждёт ответа человека'
const ASKED_BEFORE_START = 'перед запуском программы нужен ответ человека: доверяет ли он папке'
const DISTRUSTED = 'программа в терминале завершилась после вопроса, доверяет ли человек папке'

/** `closed`: there is no such pane any more. */
type Raised = { ok: true } | { ok: false; reason: string; closed?: true }
type Ensured = { ok: true; fresh: boolean } | Exclude<Raised, { ok: true }>

type Pressed = { ok: true } | { ok: false; reason: string; asksForTrust?: true }

type Keys = string | { text: string; enter: boolean }

/** The same as it comes from a keyboard. Line breaks within a text send nothing. */
function asTyped(keys: Keys): string {
  if (typeof keys === 'string') return keys
  const text = /[\r\n]/.test(keys.text) ? PASTE_START + keys.text + PASTE_END : keys.text
  return keys.enter ? `${text}\r` : text
}

export interface WaitOptions {
  /** Ends the wait; a text is not typed then, or stays without its Enter. */
  signal?: AbortSignal
  /**
   * How long the human may take to answer a question that stands in the way. Without it the reason comes at once: that is
   * for what he has just clicked.
   */
  wait?: number
  /** Hears once why the text has to wait for the human. */
  onWait?(reason: string): void
}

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

export interface PaneHandsEvents {
  /** Somebody is about to give the pane something: it must not fall asleep now. */
  wanted: [paneId: string]
  /** The user has given the pane's program a text through a page. */
  prompted: [paneId: string]
  /** The application has typed this text into the pane's program and sent it. */
  given: [paneId: string, text: string]
}

export interface PaneHandsDeps {
  shell: Pick<Shell, 'inPage'>
  terminals: Pick<
    Terminals,
    | 'has'
    | 'isLaunching'
    | 'isEnding'
    | 'stop'
    | 'notePane'
    | 'on'
    | 'output'
    | 'sendCommands'
    | 'sendText'
    | 'write'
    | 'watchers'
  >
  harness: Pick<Harness, 'prompts' | 'statusOf' | 'awaitsAnswer' | 'queuedIn'>
  runsIn: ChangeDeps['runsIn']
  clock?: Clock
}

/** The one way in which the application gives a text to a pane, or changes it, whether a window shows the pane or not. */
export function createPaneHands({ shell, terminals, harness, runsIn, clock = steadyClock }: PaneHandsDeps) {
  const { prompts } = harness
  const events = createEvents<PaneHandsEvents>('pane-hands')
  let renew = async (_paneId: string): Promise<boolean> => false

  const isUp = (paneId: string) => terminals.has(paneId) && !terminals.isEnding(paneId)

  async function until(holds: () => boolean, ms: number): Promise<boolean> {
    const end = clock.now() + ms
    while (!holds() && clock.now() < end) await pause(clock, START_POLL_MS)
    return holds()
  }

  /** Waits for the start of a program, however long its launch takes to prepare. */
  async function untilStarted(paneId: string, holds: () => boolean): Promise<void> {
    let isOver: boolean
    do isOver = await until(holds, START_MS)
    while (!isOver && terminals.isLaunching(paneId))
  }

  /** Has the main window start the pane's program when it has none, or wake it; its process comes a little later. */
  async function raise(paneId: string, draft?: string): Promise<Raised> {
    try {
      const { spawned } = await shell.inPage('ensurePane', { paneId, ...(draft && { draft }) })
      return spawned || terminals.has(paneId) ? { ok: true } : { ok: false, reason: NO_TERMINAL }
    } catch (error) {
      const reason = userMessage(error)
      return reason.includes('не найдена') ? { ok: false, reason: CLOSED, closed: true } : { ok: false, reason }
    }
  }

  /**
   * As `raise`, and waits for the process. `fresh`: the pane had none. `draft`: what the user had typed into the program
   * before and not sent; the new one gets it.
   */
  async function ensure(paneId: string, options: WaitOptions & { draft?(): string } = {}): Promise<Ensured> {
    const { signal, wait = 0, onWait, draft } = options
    events.emit('wanted', paneId)
    if (isUp(paneId)) return { ok: true, fresh: false }
    await until(() => !terminals.has(paneId), END_MS)

    let refused = false
    const forget = terminals.on('released', (released) => {
      refused ||= released === paneId
    })
    try {
      // A window that knows of the end keeps the keys. Those that it sent before have come when it answers.
      if (draft) await shell.inPage('list', {}).catch(() => {})
      const raised = await raise(paneId, draft?.())
      if (!raised.ok) return raised
      // The end of a launch that was called off says nothing about the one that has taken its place.
      const isRefused = () => refused && !terminals.isLaunching(paneId)
      const isOver = () => terminals.has(paneId) || isRefused() || signal?.aborted === true
      // The application may ask whether the user trusts the folder before it starts anything there.
      const isAsked = () => harness.awaitsAnswer(paneId)
      const isHeldUp = () => isOver() || isAsked()
      await untilStarted(paneId, isHeldUp)
      if (!isOver() && isAsked() && wait > 0) onWait?.(ASKED_BEFORE_START)
      const end = clock.now() + wait
      while (!isOver() && isAsked() && clock.now() < end) {
        await until(() => isOver() || !isAsked(), end - clock.now())
        await untilStarted(paneId, isHeldUp)
      }
      if (terminals.has(paneId)) return { ok: true, fresh: true }
      if (signal?.aborted) return { ok: false, reason: STOPPED }
      return { ok: false, reason: isAsked() ? ASKED_BEFORE_START : NOT_STARTED }
    } finally {
      forget()
    }
  }

  /**
   * Waits until the pane's agent neither works nor waits for the human, who has time to answer until `end`. Only his time
   * counts: a turn may take all night. Answers the end as it is then, or nothing when that has come.
   */
  async function turnOver(paneId: string, end: number, { signal, goesOn }: SubmitOptions, asked: () => Promise<void>) {
    let latest = end
    let isAsked = false
    let hasWorked = false
    for (let free = 0, last = clock.now(); !signal?.aborted; await pause(clock, TURN_LOOK_MS)) {
      const now = clock.now()
      if (!isAsked) latest += now - last
      last = now
      const waitsItself = goesOn?.() ?? false
      isAsked = !waitsItself && harness.awaitsAnswer(paneId)
      const isWorking = waitsItself || harness.statusOf(paneId) === 'working'
      hasWorked ||= isWorking
      const isFree = isWorking ? !waitsItself && prompts.promptReady(paneId) : !isAsked
      free = isFree ? free + 1 : 0
      // It may be about to go on, or to tell that a limit has stopped it.
      if (free >= (hasWorked ? FREE_LOOKS : 1)) return latest
      if (isAsked) await asked()
      if (now >= latest) return undefined
    }
    return latest
  }

  /** Types the text into the pane's program and presses Enter, or answers why not: never into a question or a draft. */
  async function submit(paneId: string, text: string, options: SubmitOptions = {}): Promise<Delivered> {
    const { signal, wait = 0, wake = true, afterTurn, behindDraft = false, skipWait } = options
    let end: number | undefined = clock.now() + wait
    let isTold = false
    const tell = (reason: string) => {
      if (!isTold) options.onWait?.(reason)
      isTold = true
    }
    /** When the program was last seen to ask whether the user trusts the folder. */
    let trustAskedAt = Number.NEGATIVE_INFINITY
    const noteTrust = async () => {
      if (await prompts.keysRefusal(paneId)) trustAskedAt = clock.now()
    }
    /** Where no shell outlives the program, it ends with a "no", and a new one would only ask the same again. */
    const isDistrusted = () => clock.now() - trustAskedAt < DISTRUST_MS && terminals.output.endOf(paneId) !== undefined
    const onAsked = () => {
      tell(AWAITS_HUMAN)
      return noteTrust()
    }
    // The application may ask before the start, and then the program something of its own.
    const start = () => ensure(paneId, { signal, wait, onWait: tell })
    if (wake) await renew(paneId)
    let ensured = wake ? await start() : undefined
    if (ensured?.ok === false) return { ok: false, reason: ensured.reason }
    // While the text waits, the user may turn an agent's pane into a terminal, which would run it.
    const forAgent = options.forAgent || !isShellPane(paneId)
    /** How long the program has been getting ready. A turn or a question in between doesn't count. */
    let unready = 0
    while (true) {
      if (afterTurn) end = await turnOver(paneId, end, options, onAsked)
      if (signal?.aborted) return { ok: false, reason: STOPPED }
      if (end === undefined) return { ok: false, reason: BUSY }
      // The user may have changed the network or the account meanwhile, or be starting the pane's program anew.
      const isRenewed = wake && afterTurn && (await renew(paneId))
      if (isDistrusted()) return { ok: false, reason: DISTRUSTED }
      if (isRenewed || (wake && !isUp(paneId))) ensured = await start()
      if (ensured?.ok === false) return { ok: false, reason: ensured.reason }
      // A question may have held up the program's start, which goes on from the answer.
      const isReady = skipWait && !ensured?.fresh && !isTold
      const begun = clock.now()
      const answer = await prompts.submit(paneId, text, { skipWait: isReady, forAgent, signal })
      if (answer.ok) events.emit('given', paneId, text)
      if (answer.ok) return answer
      if (isDistrusted()) return { ok: false, reason: DISTRUSTED }
      const { reason, until: way, typed } = answer
      const now = clock.now()
      unready = way === 'ready' ? unready + now - begun + LOOK_MS : 0
      const isLate = now >= end || unready >= READY_MS
      if (!way || (way === 'sent' && !behindDraft) || isLate) {
        return { ok: false, reason, ...(typed && { typed }) }
      }
      if (way !== 'ready') tell(reason)
      const asks = () => prompts.asksHuman(paneId) && !options.goesOn?.()
      const inTheWay = () => asks() || (behindDraft && prompts.hasDraft(paneId))
      do {
        // It may be the last of several questions.
        await noteTrust()
        await pause(clock, LOOK_MS)
      } while (inTheWay() && terminals.has(paneId) && !signal?.aborted && clock.now() < end)
    }
  }

  /**
   * Gives the pane raw keys, or a text with or without Enter, which go to whatever it shows. Only whether a folder is
   * trusted nobody answers but the user.
   */
  async function press(paneId: string, keys: Keys): Promise<Pressed> {
    const ensured = await ensure(paneId)
    if (!ensured.ok) return { ok: false, reason: ensured.reason }
    if (ensured.fresh) await prompts.waitForReady(paneId)
    const refusal = await prompts.keysRefusal(paneId)
    if (refusal) return { ok: false, reason: refusal, asksForTrust: true }
    const isShell = isShellPane(paneId) || (await prompts.agentEnded(paneId))
    const send = isShell ? terminals.sendCommands : terminals.sendText
    if (typeof keys === 'string') terminals.write(paneId, keys)
    else if (!send(paneId, keys.text, keys.enter)) return { ok: false, reason: CLOSED }
    else if (keys.enter) events.emit('given', paneId, keys.text)
    // What stays in the line waits for the human like his own text: the next one must not be joined to it.
    prompts.noteTyped(paneId, asTyped(keys))
    return { ok: true }
  }

  async function leftText(paneId: string): Promise<string> {
    const draft = prompts.begunText(paneId)
    return behindQueued(await harness.queuedIn(paneId), draft)
  }
  const { change, ending, relaunch } = createChange({ shell, terminals, leftText, runsIn, ensure })

  /** What pages have given panes and still waits. It outlives its page. */
  const submitted = new Set<{ paneId: string; text: string; delivery: Promise<Delivered> }>()

  const subsystem = {
    requests: {
      'pane:relaunch': relaunch,
      async 'pane:submit'(paneId, text, waits = false, forAgent = false) {
        if (!paneId) return { ok: false, reason: CLOSED }
        if (!text.trim()) return { ok: false, reason: NO_TEXT }
        if (text.length > PROMPT_MAX) return { ok: false, reason: TOO_LONG }
        const wait = waits ? Number.POSITIVE_INFINITY : 0
        const delivery = submit(paneId, text, { wait, behindDraft: waits, forAgent })
        const prompt = { paneId, text, delivery }
        submitted.add(prompt)
        const given = await delivery.finally(() => submitted.delete(prompt))
        if (given.ok || given.typed) events.emit('prompted', paneId)
        return given
      },
      'pane:submitted': (paneId, text) =>
        [...submitted].find((prompt) => prompt.paneId === paneId && prompt.text === text)?.delivery ?? null,
    },
  } satisfies Subsystem

  return {
    ...subsystem,
    on: events.on,
    /** Before a pane gets a text, `end` ends its program when another has to take it, and answers whether it did. */
    renewBy(end: (paneId: string) => Promise<boolean>) {
      renew = end
    },
    /** The sender will give the pane's new program a text: what the user has left there comes behind it. */
    expect: (paneId: string) => prompts.expectPrompt(paneId),
    raise,
    ensure,
    submit,
    press,
    change,
    ending,
    relaunch,
    runsIn,
  }
}

export type PaneHands = ReturnType<typeof createPaneHands>
