import { type PhoneInputEvent, REPEATABLE } from '#shared/phone'

/** Two inputs as one, or undefined when they have to stay apart. */
export function mergeInput(previous: PhoneInputEvent, next: PhoneInputEvent): PhoneInputEvent | undefined {
  if (previous.t === 'scroll' && next.t === 'scroll') {
    return { ...next, dx: previous.dx + next.dx, dy: previous.dy + next.dy }
  }
  if (previous.t === 'text' && next.t === 'text') return { t: 'text', text: previous.text + next.text }
  if (previous.t === 'key' && next.t === 'key' && previous.key === next.key && REPEATABLE.has(next.key)) {
    return { ...next, n: (previous.n ?? 1) + (next.n ?? 1) }
  }
}
