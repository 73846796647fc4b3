import type { Terminal } from '@xterm/xterm'
import { renderServiceOf, writeBufferOf } from '../support/widget-inside.ts'

// All terminals of a page share its one thread. Left to themselves each would parse in long slices of its own, and the
// echo of a key would wait for those of all others.

/** After so long the page gets to keys, messages and pictures. */
const TURN_MS = 5
/** By so much a terminal's next write comes later than one of the terminal with the keyboard. */
const HANDICAP_MS = { shown: 20, hidden: 200 }
/** An echo is drawn within this time, or the page draws nothing at present. */
const PICTURE_MS = 20

type Write = Parameters<Terminal['write']>

interface Queue {
  writes: Write[]
  /** The widget still parses the last write that it got. */
  busy: boolean
  parsedAt: number
  handicap(): number
  parseNext(): void
}

/** Those that have output to parse. */
const waiting = new Set<Queue>()
let turns: MessageChannel | undefined
let planned = false
let drawsEcho = false

function planTurn(): void {
  if (planned || drawsEcho) return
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
    const due = queue.parsedAt + queue.handicap()
    if (queue.busy || due >= earliest) continue
    next = queue
    earliest = due
  }
  return next
}

function takeTurn(): void {
  planned = false
  if (drawsEcho) return
  const end = performance.now() + TURN_MS
  try {
    for (let next = nextQueue(); next && performance.now() < end; next = nextQueue()) next.parseNext()
  } finally {
    // Also when one terminal's output made a listener fail.
    if (nextQueue()) planTurn()
  }
}

/** No turn before the next picture. */
function drawEcho(): void {
  if (drawsEcho) return
  drawsEcho = true
  const goOn = (): void => {
    drawsEcho = false
    planTurn()
  }
  requestAnimationFrame(goOn)
  setTimeout(goOn, PICTURE_MS)
}

/**
 * From now on the terminal parses what is written into it when its turn comes; `onParsed` hears how much that was.
 * Returns what drops the rest.
 */
export function parseInTurns(term: Terminal, onParsed: (length: number) => void): () => void {
  const write = term.write.bind(term)
  const buffer = writeBufferOf(term)

  const pass = ([data, done]: Write): void => {
    queue.busy = true
    write(data, () => {
      queue.busy = false
      queue.parsedAt = performance.now()
      if (waiting.has(queue)) planTurn()
      onParsed(data.length)
      done?.()
    })
  }
  const queue: Queue = {
    writes: [],
    busy: false,
    parsedAt: 0,
    handicap() {
      if (document.activeElement === term.textarea) return 0
      return renderServiceOf(term)?._isPaused ? HANDICAP_MS.hidden : HANDICAP_MS.shown
    },
    parseNext() {
      const next = queue.writes.shift()
      if (queue.writes.length === 0) waiting.delete(queue)
      if (!next) return
      if (buffer) buffer._didUserInput = true
      pass(next)
    },
  }

  term.write = (...next) => {
    if (buffer?._didUserInput && !queue.busy && queue.writes.length === 0) {
      pass(next)
      if (waiting.size > 0) drawEcho()
      return
    }
    queue.writes.push(next)
    waiting.add(queue)
    if (!queue.busy) planTurn()
  }
  return () => {
    queue.writes = []
    waiting.delete(queue)
  }
}
