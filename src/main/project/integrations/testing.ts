import { createServer, type IncomingHttpHeaders, type RequestListener } from 'node:http'
import { closeServer, listenOn } from '#main/base/http/testing'
import type { Transport } from './request.ts'

export interface Asked {
  method: string
  path: string
  headers: IncomingHttpHeaders
  body: Record<string, unknown>
}

interface Reply {
  status?: number
  headers?: Record<string, string>
  body?: unknown
  /** Closes the connection without an answer, as a network does. */
  drops?: boolean
}

/** Plays a provider: `answer` tells what it says to each request. */
function playTracker(answer: (asked: Asked) => Reply) {
  const asked: Asked[] = []
  const listener: RequestListener = async (request, response) => {
    const text = (await request.setEncoding('utf8').toArray()).join('')
    const { method = '', url: path = '', headers } = request
    const question = { method, path, headers, body: text ? JSON.parse(text) : {} }
    asked.push(question)
    const { status = 200, headers: more, body = [], drops } = answer(question)
    if (drops) return response.destroy()
    response.writeHead(status, { 'content-type': 'application/json', ...more })
    response.end(typeof body === 'string' ? body : JSON.stringify(body))
  }
  return { asked, listener }
}

/** `playTracker` on a port of its own. Its `transport` takes any host's HTTPS address there. */
export async function startTracker(answer: (asked: Asked) => Reply) {
  const { asked, listener } = playTracker(answer)
  const server = createServer(listener)
  const port = await listenOn(server)
  const transport: Transport = (url, init) => {
    const { pathname, search } = new URL(url)
    return fetch(`http://127.0.0.1:${port}${pathname}${search}`, init)
  }
  return { asked, transport, close: () => closeServer(server) }
}
