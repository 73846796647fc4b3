import { type IncomingMessage, request } from 'node:http'
import { readMessages } from '#main/base/processes'
import { parseJson } from '#main/base/timing'
import { objectOrEmpty, onlyObjects, wellFormedJson } from '#shared/base'
import { type Fields, firstText } from '../fields.ts'

/** For all but a prompt and the event stream, which last as long as they must. The first one opens the project. */
const REQUEST_TIMEOUT_MS = 60_000

/** Far more than a turn leaves that gets no answer. All those of a long conversation would be hundreds of megabytes. */
const LAST_MESSAGES = 100

/** The server has answered, and the answer is no. The cause is the status of its answer. */
export class Refusal extends Error {}

export interface EventStream {
  /** Says whether the server has ended the stream or the connection broke. */
  closed: Promise<'ended' | 'broken'>
}

const jsonOf = async (response: IncomingMessage): Promise<unknown> =>
  parseJson(Buffer.concat(await response.toArray())).catch(() => undefined)
/** What is no JSON has none of the fields that the caller looks for. */
const bodyOf = (response: IncomingMessage): Promise<Fields> => jsonOf(response).then(objectOrEmpty)

export type Client = ReturnType<typeof createClient>

/** Node's plain client, because `fetch` gives up after five minutes and may be led through a proxy. */
export function createClient(address: string, password: string, directory: string) {
  function open(method: string, path: string, body?: object, signal?: AbortSignal) {
    const url = `${address}${path}${path.includes('?') ? '&' : '?'}directory=${encodeURIComponent(directory)}`
    const headers = body && { 'content-type': 'application/json' }
    return new Promise<IncomingMessage>((resolve, reject) => {
      request(url, { method, headers, auth: `opencode:${password}`, agent: false, signal }, resolve)
        .on('error', (cause) => reject(new Error('Сервер OpenCode не отвечает', { cause })))
        .end(body && wellFormedJson(JSON.stringify(body)))
    }).then(async (response) => {
      const { statusCode = 0 } = response
      if (statusCode < 300) return response
      const { data, message } = await bodyOf(response)
      const reason = firstText(objectOrEmpty(data).message, message) ?? `OpenCode ответил кодом ${statusCode}`
      throw new Refusal(reason, { cause: statusCode })
    })
  }

  const ask = (method: string, path: string, body?: object) =>
    open(method, path, body, AbortSignal.timeout(REQUEST_TIMEOUT_MS))
  const call = (method: string, path: string, body?: object) => ask(method, path, body).then(bodyOf)
  const session = (id: string) => `/session/${encodeURIComponent(id)}`

  return {
    createSession: (body: object) => call('POST', '/session', body),
    getSession: (id: string) => call('GET', session(id)),
    updateSession: (id: string, body: object) => call('PATCH', session(id), body),
    /** The newest ones, the last of them at the end. */
    lastMessages: (id: string) =>
      ask('GET', `${session(id)}/message?limit=${LAST_MESSAGES}`)
        .then(jsonOf)
        .then(onlyObjects),
    removeMessage: (id: string, messageId: string) =>
      call('DELETE', `${session(id)}/message/${encodeURIComponent(messageId)}`),
    abort: (id: string) => call('POST', `${session(id)}/abort`),
    /** Answered when the turn is over. */
    prompt: (id: string, body: object) => open('POST', `${session(id)}/message`, body).then(bodyOf),
    /** Also answered when it is done. */
    summarize: (id: string, model: object) => open('POST', `${session(id)}/summarize`, model).then(bodyOf),
    answer: (kind: 'permission' | 'question', id: string, action: 'reply' | 'reject', body?: object) =>
      call('POST', `/${kind}/${encodeURIComponent(id)}/${action}`, body),

    /** Done once the server sends; the stream lasts until the server ends. */
    async subscribe(onEvent: (event: Fields) => void): Promise<EventStream> {
      const opening = new AbortController()
      const timer = setTimeout(() => opening.abort(), REQUEST_TIMEOUT_MS)
      const response = await open('GET', '/event', undefined, opening.signal).finally(() => clearTimeout(timer))
      const allRead = readMessages(response, onEvent, 'data:')
      const over = new Promise((resolve) => response.once('close', resolve))
      return { closed: over.then(allRead).then(() => (response.complete ? 'ended' : 'broken')) }
    },
  }
}
