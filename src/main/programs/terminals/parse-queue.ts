import { nextParseStep } from '#shared/programs/terminals'

/** One turn of the event loop parses this long: a key and its echo pass through three or four turns. */
const TURN_MS = 1

/**
 * Shares the event loop between the queues of all panes: a millisecond a turn, one small step of each busy
 * queue after the other. A pane that floods slows neither the others' screens nor their keystrokes.
 */
export class ParseTurns {
  private readonly busy = new Set<ParseQueue>()
  private planned = false

  add(queue: ParseQueue): void {
    this.busy.add(queue)
    this.plan()
  }

  private plan() {
    if (this.planned || this.busy.size === 0) return
    this.planned = true
    setImmediate(() => this.run())
  }

  private run() {
    const end = performance.now() + TURN_MS
    try {
      // A queue that is not done goes back to the end of the set, where this loop comes to it again.
      for (const queue of this.busy) {
        this.busy.delete(queue)
        if (queue.step()) this.busy.add(queue)
        if (performance.now() >= end) break
      }
    } finally {
      this.planned = false
      this.plan()
    }
  }
}

type Job = { text: string; parsed: () => void } | (() => void)

/** What waits for the emulator of one pane: output, and actions that need all output before them parsed. */
export class ParseQueue {
  private readonly jobs: Job[] = []
  /** how much of the first job's text is parsed */
  private offset = 0
  /** characters that wait */
  waiting = 0

  constructor(
    private readonly turns: ParseTurns,
    private readonly parse: (text: string) => void,
  ) {}

  push(text: string, parsed: () => void): void {
    this.waiting += text.length
    this.add({ text, parsed })
  }

  /** Runs the action once everything pushed so far is parsed, or when the queue is closed. */
  afterAll(action: () => void): void {
    this.add(action)
  }

  /** Parses nothing more; actions that wait run at once, so that nobody waits for ever. */
  close(): void {
    this.waiting = 0
    for (const job of this.jobs.splice(0)) if (typeof job === 'function') job()
  }

  /** Does one small piece of work; false when nothing is left. */
  step(): boolean {
    const job = this.jobs[0]
    if (!job) return false
    if (typeof job === 'function') {
      this.jobs.shift()
      try {
        job()
      } catch (error) {
        // Whoever waits behind it has no part in that, and the snapshots of all panes wait for each other.
        console.error('[mirror]', error)
      }
      return this.jobs.length > 0
    }
    const piece = nextParseStep(job.text, this.offset)
    this.offset += piece.length
    this.waiting -= piece.length
    const done = this.offset >= job.text.length
    if (done) {
      this.jobs.shift()
      this.offset = 0
    }
    this.parse(piece)
    if (done) job.parsed()
    return this.jobs.length > 0
  }

  private add(job: Job) {
    this.jobs.push(job)
    this.turns.add(this)
  }
}
