import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import type { Unsubscribe } from '#shared/base'
import { decodeMessage, encodeMessage, HEAD_BYTES, lengthOfMessage } from './cbor.ts'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

/** The protocol's types describe binary fields as base64 strings; in CBOR they travel as bytes. */
type WithBytes<Params> = { [Field in keyof Params]: Field extends 'body' ? Uint8Array : Params[Field] }
type ParamsOf<List> = { [I in keyof List]: WithBytes<List[I]> }

/** The connection to one page, or with the browser itself. */
export interface Session {
  send<M extends keyof Commands>(
    method: M,
    ...params: ParamsOf<Commands[M]['paramsType']>
  ): Promise<Commands[M]['returnType']>
  on<E extends keyof Events>(event: E, listener: (...params: Events[E]) => void): Unsubscribe
}

/** Sends a command and waits for no answer. */
export type Tell = <M extends keyof Commands>(method: M, ...params: ParamsOf<Commands[M]['paramsType']>) => void

export interface DevTools extends Session {
  session(id: string): Session
  /** Forgets a page that is gone; its pending calls are rejected. */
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

type Listener = (params: unknown) => void

interface Waiting {
  resolve(value: never): void
  reject(error: Error): void
  sessionId: string
}

/** Longer than any picture of a page. A foreign one that writes as much to its console must not fill our memory. */
const MOST_BYTES = 128 * 1024 * 1024
/** The name of its session stands at the end of a message. */
const TAIL_BYTES = 200
const SESSION_AT_END = /sessionId.{1,5}?([\dA-F]{32})/s

/**
 * Speaks the DevTools protocol over the two pipes of a browser that was told to speak CBOR. `onMessage` is for
 * foreign pages: it hears how much each of them sends, and a message that is too long is only reported to it.
 */
export function connectDevTools(
  toBrowser: Writable,
  fromBrowser: Readable,
  onMessage?: (sessionId: string, bytes: number) => void,
): DevTools {
  const waiting = new Map<number, Waiting>()
  const listeners = new Map<string, Map<string, readonly Listener[]>>()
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
      for (const listener of heard) listener(message.params)
    }
  }

  /** The bytes that are not parsed yet, and how many the next message needs. */
  let parts: Buffer[] = []
  let come = 0
  let needed = HEAD_BYTES
  fromBrowser.on('data', (bytes: Buffer) => {
    parts.push(bytes)
    come += bytes.length
    const isTooLong = onMessage !== undefined && needed > MOST_BYTES
    if (isTooLong) parts = parts.slice(-2).map((part) => (part === bytes ? part : part.subarray(-TAIL_BYTES)))
    if (come < needed) return
    let rest = parts.length > 1 ? Buffer.concat(parts) : parts[0]!
    if (isTooLong) {
      const end = rest.length - (come - needed)
      const [, sessionId = ''] = SESSION_AT_END.exec(rest.toString('latin1', Math.max(0, end - TAIL_BYTES), end)) ?? []
      onMessage?.(sessionId, needed)
      rest = rest.subarray(end)
      needed = HEAD_BYTES
    }
    while (rest.length >= HEAD_BYTES) {
      needed = lengthOfMessage(rest)
      if (rest.length < needed) break
      const message = decodeMessage(rest.subarray(0, needed)) as Message
      onMessage?.(message.sessionId ?? '', needed)
      take(message)
      rest = rest.subarray(needed)
      needed = HEAD_BYTES
    }
    parts = [rest]
    come = rest.length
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
    send: (method, ...[params = {}]) =>
      new Promise((resolve, reject) => {
        if (!open) {
          reject(new Error('the browser is gone'))
          return
        }
        const id = ++lastId
        waiting.set(id, { resolve, reject, sessionId })
        toBrowser.write(encodeMessage({ id, method, params, sessionId: sessionId || undefined }))
      }),
    on(event, listener) {
      const events = listeners.get(sessionId) ?? new Map<string, readonly Listener[]>()
      listeners.set(sessionId, events)
      const own: Listener = (params) => (listener as Listener)(params)
      events.set(event, [...(events.get(event) ?? []), own])
      return () => void events.set(event, events.get(event)?.filter((other) => other !== own) ?? [])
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
