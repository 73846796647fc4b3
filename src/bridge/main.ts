import { decodeValue, encodeValue } from './codec.ts'
import type { BridgeTransport, MainFrame, PageFrame, Question } from './frames.ts'
import type { Member } from './members.ts'
import { bridgeTable } from './table/index.ts'

type Callback = (...payloads: unknown[]) => void

interface Listener {
  payloads: number
  callback: Callback
}

/** Puts the object `yelto` on the page; the page reaches the main process through its members only. */
export function installBridge(transport: BridgeTransport): void {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const listeners = new Map<string, Set<Listener>>()
  /** For the channels of `kept` events: what came while nobody listened. */
  const unheard = new Map<string, unknown[][]>()
  let lastId = 0

  const tell = (channel: string, args: unknown[]) =>
    transport.post(encodeValue(['m', 0, channel, args] satisfies PageFrame))

  const request = (channel: string, args: unknown[]) =>
    new Promise((resolve, reject) => {
      const id = ++lastId
      const text = encodeValue(['r', id, channel, args] satisfies PageFrame)
      waiting.set(id, { resolve, reject })
      transport.post(text)
    })

  const ask = (channel: string): unknown => {
    try {
      return decodeValue(transport.ask(encodeValue([channel, []] satisfies Question)))
    } catch {
      // The page starts without the answer and learns it from the next event.
      return null
    }
  }

  const subscribe = (member: Extract<Member, { kind: 'event' }>, callback: Callback) => {
    const { channel, values: payloads = 1, watch } = member
    const here = listeners.get(channel) ?? new Set<Listener>()
    listeners.set(channel, here)
    const listener = { payloads, callback }
    here.add(listener)
    if (watch && here.size === 1) tell(watch, [true])
    for (const args of unheard.get(channel)?.splice(0) ?? []) announce(channel, args)
    return () => {
      if (here.delete(listener) && watch && here.size === 0) tell(watch, [false])
    }
  }

  const settle = (id: number, ok: boolean, value: unknown) => {
    const request = waiting.get(id)
    waiting.delete(id)
    if (ok) request?.resolve(value)
    else request?.reject(new Error(String(value)))
  }

  const announce = (channel: string, args: unknown[]) => {
    if (!listeners.get(channel)?.size) unheard.get(channel)?.push(args)
    for (const { payloads, callback } of [...(listeners.get(channel) ?? [])]) {
      try {
        // Several values travel as one list.
        callback(...(payloads > 1 ? (args[0] as unknown[]) : args.slice(0, payloads)))
      } catch (error) {
        // One view's fault must not keep the event from the others.
        reportError(error)
      }
    }
  }

  /** What has come and is not handed on yet. */
  const frames: MainFrame[] = []
  /** Somebody has got his answer, and goes on with it only after the present script. */
  let isAnswered = false
  const turns = new MessageChannel()

  // Many frames may come in one script. An event behind an answer is newer, and waits until the answer is taken up: else
  // an old list would replace what it has told.
  const handOn = () => {
    for (let frame = frames[0]; frame && !(isAnswered && frame[0] === 'e'); frame = frames[0]) {
      frames.shift()
      if (frame[0] === 'e') announce(frame[1], frame[2])
      else {
        settle(frame[1], frame[2], frame[3])
        // Not a timer: those of hidden windows rest.
        if (!isAnswered) turns.port2.postMessage(null)
        isAnswered = true
      }
    }
  }
  const nextTurn = () => {
    isAnswered = false
    handOn()
  }
  turns.port1.onmessage = nextTurn
  // What a page is told last may be what it has to save, and it may have no other turn.
  transport.onLeave(() => {
    while (frames.length > 0) nextTurn()
  })

  transport.onFrame((text, beside) => {
    frames.push(decodeValue(text, beside) as MainFrame)
    handOn()
  })

  const build = (key: string, member: Member): unknown => {
    switch (member.kind) {
      case 'request':
        return (...given: unknown[]) => request(member.channel, member.args.pack(given))
      case 'message':
        return (...given: unknown[]) => tell(member.channel, member.args.pack(given))
      case 'event':
        if (member.kept) unheard.set(member.channel, [])
        return (callback: Callback) => subscribe(member, callback)
      case 'ask':
        return ask(member.channel)
      case 'value':
        return transport.values[key as keyof typeof transport.values]
      case 'local':
        return (file: File) => transport.pathOf(file)
    }
  }

  const members = Object.entries<Member>(bridgeTable).map(([key, member]) => [key, build(key, member)])
  globalThis.yelto = Object.freeze(Object.fromEntries(members))
}
