import type { Readable, Writable } from 'node:stream'

/** The conversation with one page, or with the browser itself. */
export interface Session {
  send<Result = unknown>(method: string, params?: object): Promise<Result>
  on<Params>(method: string, listener: (params: Params) => void): void
}

export interface DevTools extends Session {
  session(id: string): Session
  /** Forgets a page that is gone; what it still owed is refused. */
  drop(sessionId: string): void
}

interface Message {
  id?: number
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
  sessionId?: string
}

interface Waiting {
  resolve(value: never): void
  reject(error: Error): void
  sessionId: string
}

/** Speaks the DevTools protocol over two pipes: JSON texts, each ended by a zero byte. */
export function connectDevTools(toBrowser: Writable, fromBrowser: Readable): DevTools {
  const waiting = new Map<number, Waiting>()
  const listeners = new Map<string, Map<string, ((params: never) => void)[]>>()
  let lastId = 0
  let open = true

  const take = (message: Message) => {
    if (message.id !== undefined) {
      const call = waiting.get(message.id)
      waiting.delete(message.id)
      if (message.error) call?.reject(new Error(message.error.message))
      else call?.resolve(message.result as never)
    } else if (message.method) {
      const heard = listeners.get(message.sessionId ?? '')?.get(message.method) ?? []
      for (const listener of [...heard]) listener(message.params as never)
    }
  }

  let rest: Buffer[] = []
  fromBrowser.on('data', (bytes: Buffer) => {
    let start = 0
    for (let end = bytes.indexOf(0); end >= 0; end = bytes.indexOf(0, start)) {
      const text = bytes.subarray(start, end)
      const message = JSON.parse((rest.length > 0 ? Buffer.concat([...rest, text]) : text).toString())
      rest = []
      start = end + 1
      take(message)
    }
    if (start < bytes.length) rest.push(bytes.subarray(start))
  })

  const refuse = (belongs: (call: Waiting) => boolean) => {
    for (const [id, call] of waiting) {
      if (!belongs(call)) continue
      waiting.delete(id)
      call.reject(new Error('the page is gone'))
    }
  }
  const end = () => {
    open = false
    refuse(() => true)
  }
  fromBrowser.on('close', end)
  // A browser that dies breaks both pipes; its exit is reported by the process itself.
  fromBrowser.on('error', end)
  toBrowser.on('error', end)

  const session = (sessionId: string): Session => ({
    send: (method, params = {}) =>
      new Promise((resolve, reject) => {
        if (!open) {
          reject(new Error('the browser is gone'))
          return
        }
        const id = ++lastId
        waiting.set(id, { resolve, reject, sessionId })
        toBrowser.write(`${JSON.stringify({ id, method, params, sessionId: sessionId || undefined })}\0`)
      }),
    on(method, listener) {
      const methods = listeners.get(sessionId) ?? new Map()
      listeners.set(sessionId, methods)
      methods.set(method, [...(methods.get(method) ?? []), listener])
    },
  })

  return {
    ...session(''),
    session,
    drop(sessionId) {
      listeners.delete(sessionId)
      refuse((call) => call.sessionId === sessionId)
    },
  }
}
