import type { Clock } from '#main/base/timing'
import { type Harness, PROGRAM_LOST } from '#main/programs/harness'
import type { Terminals } from '#main/programs/terminals'
import {
  type AgentCompletion,
  type AgentStatusEvent,
  type AttentionItem,
  type HarnessId,
  harnessOf,
  reportsTurns,
} from '#shared/programs/harness'
import { plainText } from '#shared/programs/markdown'
import type { PtyExitEvent } from '#shared/programs/terminals'
import type { Pane } from '#shared/window/state'
import type { Call, Calls } from './calls.ts'

/** What is answered at once, as by a rule of the program, calls nobody. */
const QUESTION_SETTLES_MS = 400
/** A question that is gone and there again so soon, with no key pressed, was only drawn anew. */
const GONE_SETTLES_MS = 2000
/** A question that is told again after so long is a reminder; before, it is the same one with more to say. */
const REMINDER_MS = 10_000
/** The answer may be told after the end of its turn, and why a turn failed after the failure. */
const END_SETTLES_MS = 1500
/** Once it is known that no answer will come, the agent may still go on by itself. */
const SILENCE_SETTLES_MS = 400
/** What is offered so soon after the agent has stopped is about that stop, of which the user knows. */
const SAME_STOP_MS = 30_000
/** The end of a program right after other news of its pane adds nothing. */
const MIN_GAP_MS = 1500
/** As many lines as a card shows at once, and where to look for them. */
const LAST_WORDS = 3
const LAST_LINES = 40

const FAILED = 'Работа агента прервалась ошибкой.'

interface PaneTurn {
  /** The agent is at work, or asks something in the middle of it. */
  isOpen?: boolean
  /** The pane got something to do since its last turn ended: a program may also be busy with its own start. */
  isPrompted?: boolean
  /** What the user was last called for; nothing once the agent goes on. */
  told?: 'question' | 'end'
  toldAt?: number
  toldText?: string
  /** The last answer that the user was called for. */
  answer?: string
  /** The user has answered the question or sent something to do since he was called. */
  isSeenTo?: boolean
  /** The question has left the pane, or the agent has begun something by itself. */
  goes?: { cancel(): void }
  /** The whole pane ended by itself, and nobody has started it again. */
  hasDied?: boolean
  /** The call that waits for more to be known. */
  later?: { cancel(): void }
  /** That call is for the end of a turn whose answer may still come. */
  isUntold?: boolean
}

export interface PaneCallsDeps {
  clock: Clock
  harness: Pick<Harness, 'on' | 'attention' | 'statusOf' | 'statusEventOf' | 'awaitsAnswer' | 'showsWork'>
  terminals: Pick<Terminals, 'on'> & { mirror: Pick<Terminals['mirror'], 'afterParsed' | 'lastLines'> }
  paneOf(paneId: string): Pane | undefined
  calls: Pick<Calls, 'call' | 'remind' | 'settle'>
}

/** The event's answer, if it ends a turn of that program: nothing read from a screen stands for a program that reports. */
function completionForNotice(
  { event, status, completion }: AgentStatusEvent,
  program: HarnessId | undefined,
): AgentCompletion | undefined {
  if (event !== 'AgentTurnComplete' || status !== 'idle' || !program) return undefined
  if (!completion?.id || !completion.text.trim()) return undefined
  return completion.agent === (reportsTurns(program) ? program : 'generic') ? completion : undefined
}

/** Calls the user for the agents and programs in panes, once for each question and for each end. */
export function callForPanes({ clock, harness, terminals, paneOf, calls }: PaneCallsDeps): void {
  const turns = new Map<string, PaneTurn>()
  const turnOf = (paneId: string): PaneTurn => {
    const known = turns.get(paneId)
    if (known) return known
    const turn = {}
    turns.set(paneId, turn)
    return turn
  }

  function forget(paneId: string): PaneTurn {
    const turn = turnOf(paneId)
    turn.later?.cancel()
    turn.goes?.cancel()
    turns.delete(paneId)
    return turn
  }

  function tell(paneId: string, told: PaneTurn['told'], call: Omit<Call, 'from' | 'lasts'>) {
    const turn = turnOf(paneId)
    turn.later?.cancel()
    turn.goes?.cancel()
    const news = { told, toldAt: clock.now(), toldText: call.text }
    Object.assign(turn, { later: undefined, goes: undefined, isSeenTo: false, ...news })
    if (told === 'end') Object.assign(turn, { isOpen: false, isPrompted: false })
    calls.call({ ...call, from: { paneId }, lasts: call.reason !== 'idle' })
  }

  function tellLater(paneId: string, ms: number, act: () => void) {
    const turn = turnOf(paneId)
    turn.later?.cancel()
    turn.isUntold = false
    turn.later = clock.after(ms, () => {
      turn.later = undefined
      act()
    })
  }

  function tellWithoutAnswer(paneId: string, ms: number) {
    tellLater(paneId, ms, () => {
      if (!harness.showsWork(paneId)) return tell(paneId, 'end', { reason: 'idle', text: '' })
      // The user's own hooks still run at the end of the turn, and may have the agent go on.
      tellWithoutAnswer(paneId, END_SETTLES_MS)
      turnOf(paneId).isUntold = true
    })
  }

  function typed(paneId: string, isSent: boolean) {
    const turn = turnOf(paneId)
    if (isSent) turn.isPrompted = true
    // Who goes on needs no call for the end of the turn before.
    if (isSent && !harness.awaitsAnswer(paneId)) {
      turn.later?.cancel()
      turn.later = undefined
    }
    // An unsent line under a finished turn answers nothing yet.
    if (turn.told !== 'question' && !isSent) return
    Object.assign(turn, { told: undefined, isSeenTo: true })
  }

  /** What the user was called for is over. */
  function goesOn(paneId: string) {
    const turn = turnOf(paneId)
    const settle = () => {
      turn.goes?.cancel()
      Object.assign(turn, { goes: undefined, told: undefined, toldText: undefined, isSeenTo: false })
      calls.settle(paneId)
    }
    if (turn.isSeenTo) settle()
    else if (turn.toldText !== undefined) turn.goes ??= clock.after(GONE_SETTLES_MS, settle)
  }

  function tellWaiting(paneId: string) {
    const item = harness.attention.attentionWaits('pane', paneId)
    if (!item) return
    const reason = harness.statusEventOf(paneId)?.error ? 'error' : 'waiting'
    const text =
      harness.awaitsAnswer(paneId) || item.text.startsWith(item.title) ? item.text : `${item.title}. ${item.text}`
    const turn = turnOf(paneId)
    if (turn.told === 'question' && turn.toldText === text) {
      turn.goes?.cancel()
      Object.assign(turn, { goes: undefined, isOpen: reason === 'waiting' })
      return
    }
    tell(paneId, 'question', { reason, text, inDialog: item.inDialog })
  }

  harness.on('attention', ({ kind, refId: paneId }: AttentionItem, isNews) => {
    if (kind !== 'pane') return
    const turn = turnOf(paneId)
    const { told, toldAt = 0, later, goes } = turn
    if (told === 'question' && !goes && !isNews) {
      if (Math.abs(clock.now() - toldAt) < REMINDER_MS) return
      turn.toldAt = clock.now()
      return calls.remind(paneId)
    }
    if (goes) {
      // Whether it is the same question again shows once it has settled.
      goes.cancel()
      turn.goes = undefined
      goesOn(paneId)
    }
    const isOffer = harness.statusOf(paneId) !== 'waiting'
    const isSameStop = told === 'end' && Math.abs(clock.now() - toldAt) < SAME_STOP_MS
    if (isOffer && (isSameStop || !(isNews || later))) return
    tellLater(paneId, harness.awaitsAnswer(paneId) ? QUESTION_SETTLES_MS : END_SETTLES_MS, () => tellWaiting(paneId))
  })

  harness.on('goesOn', (kind, paneId) => {
    const status = harness.statusOf(paneId)
    // Of an agent that asks or rests, its next status tells it. One at work may only have waited for the user's VPN.
    if (kind !== 'pane' || (status && status !== 'working')) return
    // A pane without an agent program, such as a phone's, draws no question anew.
    if (!status) turnOf(paneId).isSeenTo = true
    goesOn(paneId)
  })

  harness.on('status', (record, program) => {
    const { paneId, status } = record
    const turn = turnOf(paneId)
    if (status === 'waiting') return
    if (status === 'working') {
      turn.later?.cancel()
      Object.assign(turn, { later: undefined, isOpen: true })
      if (turn.told === 'end') turn.told = undefined
      goesOn(paneId)
      return
    }
    if (turn.told === 'question' || turn.isSeenTo) goesOn(paneId)
    else {
      turn.goes?.cancel()
      turn.goes = undefined
    }
    const completion = completionForNotice(record, program)
    if (completion) {
      if (turn.told === 'end' || turn.answer === completion.id) return
      Object.assign(turn, { answer: completion.id, isOpen: false })
      const call = () => tell(paneId, 'end', { reason: 'idle', text: plainText(completion.text) })
      // Claude Code's answer is only told once nothing has followed it. Others may begin the next prompt at once.
      if (program === 'claude') call()
      else tellLater(paneId, END_SETTLES_MS, call)
    } else if (turn.isOpen && turn.isPrompted && reportsTurns(program)) {
      turn.isOpen = false
      tellWithoutAnswer(paneId, END_SETTLES_MS)
      turn.isUntold = true
    }
  })

  harness.on('unanswered', (paneId, end) => {
    if (end === 'failed') Object.assign(turnOf(paneId), { isOpen: false, isPrompted: false })
    if (end === 'lost') return tell(paneId, 'end', { reason: 'error', text: PROGRAM_LOST })
    if (end === 'failed' && !harness.attention.attentionWaits('pane', paneId)) {
      return tellLater(paneId, END_SETTLES_MS, () => tell(paneId, 'end', { reason: 'error', text: FAILED }))
    }
    const turn = turnOf(paneId)
    if (end === 'silent' && turn.later && turn.isUntold) tellWithoutAnswer(paneId, SILENCE_SETTLES_MS)
    if (end !== 'stopped') return
    turn.later?.cancel()
    Object.assign(turn, { later: undefined, isOpen: false, isPrompted: false })
  })

  terminals.on('input', (paneId, data, typesText) => {
    // Other keys only move through the choices of a question; Escape refuses it.
    if (typesText || data === '\x1b') typed(paneId, /[\r\n]/.test(data))
  })
  terminals.on('submitted', (paneId) => typed(paneId, true))
  terminals.on('suspended', (paneId) => {
    const { toldText } = forget(paneId)
    turns.set(paneId, { toldText })
  })
  terminals.on('spawned', ({ options: { paneId } }) => {
    if (!turns.get(paneId)?.hasDied) return
    turns.delete(paneId)
    calls.settle(paneId)
  })

  terminals.on('exited', ({ paneId, asked }: PtyExitEvent) => {
    const { isOpen, toldAt = Number.NEGATIVE_INFINITY } = forget(paneId)
    if (asked) return calls.settle(paneId)
    turns.set(paneId, { hasDied: true })
    const from = { paneId }
    // Of a program that reports its turns the exit is no news, unless it breaks one off.
    if (reportsTurns(harnessOf(paneOf(paneId)))) {
      if (isOpen) calls.call({ reason: 'error', text: PROGRAM_LOST, from, lasts: true })
      return
    }
    // The system's clock may have been set back since.
    if (Math.abs(clock.now() - toldAt) < MIN_GAP_MS) return
    terminals.mirror.afterParsed(paneId, () => {
      const lines = terminals.mirror.lastLines(paneId, LAST_LINES).filter((line) => line.trim())
      calls.call({ reason: 'exit', text: lines.slice(-LAST_WORDS).join('\n'), from })
    })
  })
  terminals.on('removed', calls.settle)
  terminals.on('gone', (paneId) => void forget(paneId))
}
