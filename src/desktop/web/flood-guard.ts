const PERIOD_MS = 1000
/** A page in use sends a picture, an acknowledgement and some reports for each frame: far less than either of these. */
const MOST_MESSAGES = 5000
const MOST_BYTES = 128 * 1024 * 1024

/** Counts what each page sends, and tells once of one that keeps the main process busy with it. */
export function createFloodGuard(onFlood: (sessionId: string) => void) {
  let since = performance.now()
  let sent = new Map<string, { messages: number; bytes: number }>()

  return (sessionId: string, bytes: number): void => {
    if (performance.now() - since > PERIOD_MS) {
      since = performance.now()
      sent = new Map()
    }
    const page = sent.get(sessionId) ?? { messages: 0, bytes: 0 }
    sent.set(sessionId, page)
    const isFlooding = () => page.messages > MOST_MESSAGES || page.bytes > MOST_BYTES
    const wasFlooding = isFlooding()
    page.messages++
    page.bytes += bytes
    if (sessionId && !wasFlooding && isFlooding()) onFlood(sessionId)
  }
}
