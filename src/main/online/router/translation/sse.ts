/** Longer than any piece of an answer; a service that never ends its line would otherwise fill the memory. */
const MAX_LINE = 16 * 1024 * 1024

interface SseEvents {
  data(payload: string): void
  comment(): void
  done(): void
}

/** Reads server-sent events from pieces that may be cut anywhere. */
export class SseParser {
  readonly #events: SseEvents
  #pending = ''
  /** A "\r" at the end of a piece may be the first half of a line end. */
  #held = ''
  #data: string[] = []

  constructor(events: SseEvents) {
    this.#events = events
  }

  push(text: string): void {
    const all = this.#held + text
    this.#held = all.endsWith('\r') ? '\r' : ''
    const whole = this.#held ? all.slice(0, -1) : all
    const [first = '', ...more] = (whole.includes('\r') ? whole.replace(/\r\n?/g, '\n') : whole).split('\n')
    this.#pending += first
    for (const line of more) {
      this.#line(this.#pending)
      this.#pending = line
    }
    if (this.#pending.length > MAX_LINE) throw new Error('слишком длинная строка ответа')
  }

  /** The body is over, so what is left is a whole line and a whole event. */
  flush(): void {
    this.#line(this.#pending)
    this.#pending = ''
    this.#dispatch()
  }

  #line(line: string): void {
    const [, field, value = ''] = /^([^:]*)(?:: ?(.*))?$/s.exec(line) ?? []
    if (line === '') this.#dispatch()
    else if (field === '') this.#events.comment()
    else if (field === 'data') this.#data.push(value)
  }

  #dispatch(): void {
    if (this.#data.length === 0) return
    const payload = this.#data.join('\n')
    this.#data = []
    if (payload.trim() === '[DONE]') this.#events.done()
    else this.#events.data(payload)
  }
}
