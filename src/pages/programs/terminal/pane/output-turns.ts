import type { Terminal } from '@xterm/xterm'
import { nextParseStep } from '#shared/programs/terminals'
import { forgetWrites, renderServiceOf, writeBufferOf } from '../support/widget-inside.ts'

// All terminals of a page share its one thread. Left to themselves each would parse in long slices of its own, and the
// echo of a key would wait for those of all others.

/** A turn parses this long; then the page handles keys and messages, and draws. */
const TURN_MS = 2
/** By so much a terminal's next write comes later than one of the terminal with the keyboard. */
const HANDICAP_MS = { shown: 20, hidden: 200 }
/** After a key the other terminals wait until its echo is drawn, but no longer than this: some keys have none. */
const ECHO_MS = 20
/** The user counts as typing for so long after a key. */
const TYPING_MS = 500
/**
 * While the user types, the other terminals rest so long after each turn. That still parses megabytes a second, and
 * through the flow control it keeps the daemon and the main process free for the keys too.
 */
const REST_MS = 10

type Write = Parameters<Terminal['write']>

interface Queue {
  writes: Write[]
  /** The widget still parses the last step that it got. */
  busy: boolean
  parsedAt: number
  handicap(): number
  parseStep(): void
}

/** The queues of terminals that have output to parse. */
const waiting = new Set<Queue>()
let turns: MessageChannel | undefined
let planned = false
/** The terminal that got the last key. */
let typed: { queue: Queue; at: number; parsed: number } | undefined
/** Meanwhile no terminal parses but that one. */
let pause: { reason: 'echo' | 'rest'; timer: ReturnType<typeof setTimeout> } | undefined

const isTyping = (): boolean => typed !== undefined && performance.now() - typed.at < TYPING_MS

function planTurn(): void {
  if (planned || !nextQueue()) return
  planned = true
  if (!turns) {
    // Timers that set each other wait for 4 ms; messages don't.
    turns = new MessageChannel()
    turns.port1.onmessage = takeTurn
  }
  turns.port2.postMessage(undefined)
}

function nextQueue(): Queue | undefined {
  let next: Queue | undefined
  let earliest = Number.POSITIVE_INFINITY
  for (const queue of waiting) {
    if (queue.busy || (pause && queue !== typed?.queue)) continue
    const due = queue.parsedAt + queue.handicap()
    if (due >= earliest) continue
    next = queue
    earliest = due
  }
  return next
}

function takeTurn(): void {
  const end = performance.now() + TURN_MS
  try {
    for (let next = nextQueue(); next && performance.now() < end; next = nextQueue()) next.parseStep()
  } finally {
    // The other terminals go on when one terminal's output made a listener fail.
    planned = false
    if (!pause && waiting.size > 0 && isTyping()) pauseOthers('rest', REST_MS)
    planTurn()
  }
}

function pauseOthers(reason: 'echo' | 'rest', ms: number): void {
  clearTimeout(pause?.timer)
  pause = { reason, timer: setTimeout(endPause, ms) }
}

function endPause(): void {
  clearTimeout(pause?.timer)
  pause = undefined
  planTurn()
}

/** The output of one terminal on its way to the parser. */
export interface OutputTurns {
  /** Characters that were written so far, and how many of them are parsed. */
  readonly progress: { readonly written: number; readonly parsed: number }
  /** The user pressed a key in the terminal. */
  noteKey(): void
  /** The terminal drew a frame. */
  noteDrawn(): void
  /** The user is typing in another terminal. */
  besideTyping(): boolean
  /** Drops what is not parsed yet. */
  dispose(): void
}

/** From now on the terminal parses what is written into it in small steps, each when its turn comes. */
export function parseInTurns(term: Terminal): OutputTurns {
  const write = term.write.bind(term)
  const buffer = writeBufferOf(term)
  const progress = { written: 0, parsed: 0 }
  /** So much of the first write is parsed. */
  let offset = 0

  const queue: Queue = {
    writes: [],
    busy: false,
    parsedAt: 0,
    handicap() {
      if (document.activeElement === term.textarea) return 0
      return renderServiceOf(term)?._isPaused ? HANDICAP_MS.hidden : HANDICAP_MS.shown
    },
    parseStep() {
      const [data, done] = queue.writes[0]!
      const step = typeof data === 'string' ? nextParseStep(data, offset) : data
      offset += step.length
      const whole = offset === data.length
      if (whole) {
        offset = 0
        queue.writes.shift()
        if (queue.writes.length === 0) waiting.delete(queue)
      }
      if (buffer) buffer._didUserInput = true
      queue.busy = true
      const parsed = () => {
        queue.busy = false
        queue.parsedAt = performance.now()
        progress.parsed += step.length
        planTurn()
        if (whole) done?.()
      }
      try {
        write(step, parsed)
      } catch (error) {
        if (!buffer) throw error
        console.error('[terminal] вывод не разобран:', error)
        forgetWrites(buffer)
        // The sequence ends here. Whoever waits for this output to be drawn goes on.
        buffer._didUserInput = true
        write('\x18', () => queue.busy && parsed())
      }
    },
  }

  term.write = (...next) => {
    const followsInput = buffer?._didUserInput && !queue.busy && queue.writes.length === 0
    progress.written += next[0].length
    queue.writes.push(next)
    waiting.add(queue)
    if (followsInput) queue.parseStep()
    else planTurn()
  }
  return {
    progress,
    noteKey() {
      typed = { queue, at: performance.now(), parsed: progress.parsed }
      // Keys that follow each other fast must not hold the others up for good.
      if (pause?.reason !== 'echo') pauseOthers('echo', ECHO_MS)
    },
    noteDrawn() {
      if (pause?.reason === 'echo' && typed?.queue === queue && progress.parsed > typed.parsed) endPause()
    },
    besideTyping: () => typed?.queue !== queue && isTyping(),
    dispose() {
      if (typed?.queue === queue) typed = undefined
      queue.writes = []
      waiting.delete(queue)
    },
  }
}
