import type { Subsystem } from '#main/base/subsystem'
import { awakeClock, type Clock, systemClock } from '#main/base/timing'
import { type Harness, isShellPane } from '#main/programs/harness'
import type { Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import { createEvents } from '#shared/base'
import { behindQueued, type Delivered, PASTE_END, PASTE_START } from '#shared/programs/terminals'
import { type ChangeDeps, createChange } from './change.ts'
import { CLOSED, createStart } from './start.ts'
import { Submission, type SubmitOptions } from './submission.ts'

const PROMPT_MAX = 100_000

const NO_TEXT = 'текст пустой'
const TOO_LONG = 'текст длиннее 100 000 знаков'

type Pressed = { ok: true } | { ok: false; reason: string; asksForTrust?: true }

type Keys = string | { text: string; enter: boolean }

/** The same as it comes from a keyboard. Line breaks within a text send nothing. */
function asTyped(keys: Keys): string {
  if (typeof keys === 'string') return keys
  const text = /[\r\n]/.test(keys.text) ? PASTE_START + keys.text + PASTE_END : keys.text
  return keys.enter ? `${text}\r` : text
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

/** Whoever has to answer a question first has his full time for that, also after the machine has slept. */
const clockOfHuman = (): Clock => ({ ...systemClock, now: awakeClock() })

/** The one way in which the application gives a text to a pane, or changes it, whether a window shows the pane or not. */
export function createPaneHands({ shell, terminals, harness, runsIn, clock = clockOfHuman() }: PaneHandsDeps) {
  const { prompts } = harness
  const events = createEvents<PaneHandsEvents>('pane-hands')
  let renew = async (_paneId: string): Promise<boolean> => false
  const wanted = (paneId: string) => events.emit('wanted', paneId)
  const { isUp, raise, ensure } = createStart({ shell, terminals, harness, clock, wanted })

  const forSubmission = { terminals, harness, clock, isUp, ensure, renew: (paneId: string) => renew(paneId) }

  /** Types the text into the pane's program and presses Enter, or answers why not: never into a question or a draft. */
  async function submit(paneId: string, text: string, options: SubmitOptions = {}): Promise<Delivered> {
    const given = await new Submission(forSubmission, paneId, text, options).deliver()
    if (given.ok) events.emit('given', paneId, text)
    return given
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
