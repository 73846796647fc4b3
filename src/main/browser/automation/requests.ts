import type { PageProtocol } from '#desktop'
import type { PageLogWriter } from './types.ts'

const UNDER_WAY = 500

/** Notes the page's failed requests. Answers what ends that. */
export function followRequests(protocol: PageProtocol, log: PageLogWriter): () => void {
  const asked = new Map<string, { method: string; url: string }>()
  const fail = (requestId: string, status: number, error: string) => {
    const request = asked.get(requestId)
    if (request) log.network({ ...request, status, error })
    asked.delete(requestId)
  }
  const stops = [
    protocol.on('Network.requestWillBeSent', ({ requestId, request: { method, url } }) => {
      asked.set(requestId, { method, url })
      // Streams and lost answers must not pile up.
      if (asked.size > UNDER_WAY) asked.delete(asked.keys().next().value!)
    }),
    protocol.on('Network.responseReceived', ({ requestId, response: { status } }) => {
      if (status >= 400) fail(requestId, status, '')
    }),
    protocol.on('Network.loadingFinished', ({ requestId }) => asked.delete(requestId)),
    protocol.on('Network.loadingFailed', ({ requestId, errorText, canceled }) =>
      canceled ? asked.delete(requestId) : fail(requestId, 0, errorText),
    ),
  ]
  const limits = { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 0 }
  protocol.send('Network.enable', limits).catch(() => {}) // the page has gone
  return () => {
    for (const stop of stops) stop()
    protocol.send('Network.disable').catch(() => {}) // the page has gone
  }
}
