import type { FromExtension, ToExtension } from './messages.ts'

type Handler = (input: unknown) => unknown
type Listener = (event: unknown) => unknown

/**
 * The two halves of the bridge hear each other by events of these names. The page's own scripts could send such events
 * too: they reach no more than they do through `yeltoPlugin`.
 */
export interface BridgeNames {
  toMain: string
  toPage: string
}

/** Makes `yeltoPlugin`, before the page's own scripts run. It stands in their world. */
export function exposeExtensionApi(names: BridgeNames, requests: Record<string, readonly string[]>) {
  if (window !== window.top) return
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const handlers = new Map<string, Handler>()
  const chunkListeners = new Set<Listener>()
  const workspaceListeners = new Set<Listener>()
  let lastAsk = 0

  const post = (message: FromExtension) =>
    void dispatchEvent(new CustomEvent(names.toMain, { detail: JSON.stringify(message) }))

  const ask = (method: string, args: unknown[]) =>
    new Promise((resolve, reject) => {
      const id = ++lastAsk
      waiting.set(id, { resolve, reject })
      post({ ask: id, method, args })
    })

  function listen(listeners: Set<Listener>, callback: Listener) {
    const own: Listener = (event) => callback(event)
    listeners.add(own)
    return () => void listeners.delete(own)
  }

  async function run({ requestId, kind, id, input }: Extract<ToExtension, { invoke: unknown }>['invoke']) {
    try {
      const handler = handlers.get(`${kind}:${id}`)
      if (!handler) throw new Error('not registered')
      post({ requestId, value: (await handler(input)) ?? null })
    } catch (error) {
      // The error's text stays here, in the page's own console.
      console.error(error)
      post({ requestId, error: 'Ошибка обработчика расширения' })
    }
  }

  addEventListener(names.toPage, (event) => {
    const message = JSON.parse((event as CustomEvent<string>).detail) as ToExtension
    if ('invoke' in message) void run(message.invoke)
    else if ('chunk' in message) for (const listener of chunkListeners) listener(message.chunk)
    else if ('workspace' in message) for (const listener of workspaceListeners) listener(message.workspace)
    else {
      const { answer, value, error } = message
      const asked = waiting.get(answer)
      waiting.delete(answer)
      if (error === undefined) asked?.resolve(value)
      else asked?.reject(new Error(error))
    }
  })

  const api: Record<string, Record<string, unknown>> = {}
  for (const [group, members] of Object.entries(requests)) {
    const member = (name: string) => [name, (...args: unknown[]) => ask(`${group}.${name}`, args)]
    api[group] = Object.fromEntries(members.map(member))
  }
  const register = (kind: string) => (id: string, handler: Handler) => void handlers.set(`${kind}:${id}`, handler)
  const local = {
    http: { onChunk: (callback: Listener) => listen(chunkListeners, callback) },
    workspace: {
      onChanged(callback: Listener) {
        // Without the permission no events come, and that is no error.
        ask('workspace.subscribe', []).catch(() => {})
        return listen(workspaceListeners, callback)
      },
    },
    commands: { register: register('command') },
    agentTools: { register: register('tool') },
  }
  for (const [group, members] of Object.entries(local)) api[group] = Object.freeze({ ...api[group], ...members })
  for (const members of Object.values(api)) Object.freeze(members)
  const yeltoPlugin = { ...api, info: () => ask('info', []), ready: () => post({ ready: true }) }
  Object.defineProperty(window, 'yeltoPlugin', { value: Object.freeze(yeltoPlugin), enumerable: true })
}

/**
 * The half in a world of its own, which no script of the page can touch. It alone can send, and sends no more than the
 * limits allow: a page that calls in a loop keeps only itself busy.
 */
export function relayExtensionCalls(
  names: BridgeNames,
  limits: { open: number; request: number; result: number },
  send: (text: string) => void,
) {
  const tell = (message: ToExtension) =>
    void dispatchEvent(new CustomEvent(names.toPage, { detail: JSON.stringify(message) }))
  if (window !== window.top) return tell
  const invoked = new Set<string>()
  let open = 0
  let isReady = false

  addEventListener(names.toMain, (event) => {
    const text = (event as CustomEvent<unknown>).detail
    if (typeof text !== 'string') return
    const message = JSON.parse(text) as FromExtension
    if ('ask' in message) {
      if (open >= limits.open || text.length > limits.request) {
        return tell({ answer: message.ask, error: 'Недопустимый запрос SDK' })
      }
      open++
      send(text)
    } else if ('ready' in message) {
      if (!isReady) send(text)
      isReady = true
    } else if (invoked.delete(message.requestId)) {
      const { requestId } = message
      send(text.length > limits.result ? JSON.stringify({ requestId, error: 'too long' }) : text)
    }
  })

  return (message: ToExtension) => {
    if ('answer' in message) open--
    if ('invoke' in message) invoked.add(message.invoke.requestId)
    tell(message)
  }
}
