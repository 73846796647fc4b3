import { LOCAL_FILE_MOST_BYTES, QUEUE_SERVICE } from '#shared/base'
import type { PageAnswer, PageRequest } from './origin.ts'

/** No page waits longer for an answer. */
const ANSWER_MS = 250_000
/** Keystrokes share the pipe with a film, and wait while a part of it passes. */
const PART_BYTES = 512 * 1024

/** Nothing of the service's runs as if it were ours. The browser calls a `fetch` of the page "XHR". */
const KINDS = ['XHR', 'Image', 'Media']

/** At most `most` bytes from `first` on; what follows is not waited for. */
async function readBytes({ body }: Response, first: number, most: number): Promise<Buffer> {
  const parts: Uint8Array[] = []
  let [skip, room] = [first, most]
  for await (const chunk of body ?? []) {
    const part = chunk.subarray(skip, skip + room)
    skip = Math.max(0, skip - chunk.length)
    room -= part.length
    parts.push(part)
    if (room === 0) break
  }
  return Buffer.concat(parts)
}

async function ask({ url, headers }: PageRequest, signal: AbortSignal): Promise<PageAnswer | undefined> {
  const { pathname, search } = new URL(url)
  // Set part by part: a path that is merely appended could name another host.
  const service = new URL(`http://${QUEUE_SERVICE.address}`)
  service.pathname = pathname.slice(QUEUE_SERVICE.path.length)
  service.search = search
  const { 'X-Tellum-Token': token, Range = '' } = headers
  const wanted = /^bytes=(\d+)-(\d*)$/.exec(Range)
  const first = Number(wanted?.[1] ?? 0)
  const last = Math.min(Number(wanted?.[2] || Number.POSITIVE_INFINITY), first + PART_BYTES - 1)
  const response = await fetch(service, {
    headers: {
      'Accept-Encoding': 'identity',
      ...(token && { 'X-Tellum-Token': token }),
      ...(wanted && { Range: `bytes=${first}-${last}` }),
    },
    // The token is for this service alone.
    redirect: 'error',
    signal,
  })
  const type = response.headers.get('content-type') ?? 'application/octet-stream'
  const size = response.headers.get('content-length')
  if (!wanted || !response.ok) {
    if (Number(size) > LOCAL_FILE_MOST_BYTES) return
    return { status: response.status, type, body: await readBytes(response, 0, LOCAL_FILE_MOST_BYTES) }
  }
  // A service that knows no ranges sends the whole film each time.
  const isPart = response.status === 206
  const body = await readBytes(response, isPart ? 0 : first, last - first + 1)
  const range = isPart && response.headers.get('content-range')
  const headersOfPart = { 'content-range': range || `bytes ${first}-${first + body.length - 1}/${size ?? '*'}` }
  return { status: 206, type, body, headers: headersOfPart }
}

/**
 * Asks the service of the agents' queue in the page's place: for a page of a secure origin the browser would first want
 * the service's consent, and the user's.
 */
export async function askQueueService(request: PageRequest): Promise<PageAnswer | undefined> {
  if (!KINDS.includes(request.kind)) return
  const ended = new AbortController()
  const timer = setTimeout(() => ended.abort(), ANSWER_MS)
  try {
    return await ask(request, ended.signal)
  } catch {
    // Not running, mostly. The address is not for the log: that of a picture holds the token.
    return { status: 502, type: 'application/json', body: JSON.stringify({ error: 'Пульт не отвечает' }) }
  } finally {
    clearTimeout(timer)
    ended.abort()
  }
}
