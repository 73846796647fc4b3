import type { MessagePort, Worker } from 'node:worker_threads'
import { messageOf } from '#shared/base'

/** What one thread does for another. Arguments and answers are copied on the way. */
// biome-ignore lint/suspicious/noExplicitAny: any function fits; the types of the two sides say what it takes.
type Service = Record<string, (...args: any[]) => unknown>

type Message =
  | { id: number; call: string; args: unknown[] }
  | { id: number; answer: unknown }
  | { id: number; failure: { message: string; code?: string } }

interface Caller {
  resolve(answer: unknown): void
  reject(error: Error): void
}

/** Lets two threads call each other. Of an error, its message and its code arrive. */
export function connectThreads<Theirs extends { [Name in keyof Theirs]: Service[string] }>(
  port: MessagePort | Worker,
  ours: Service,
) {
  const callers = new Map<number, Caller>()
  let last = 0
  const send = (message: Message) => port.postMessage(message)

  async function serve(id: number, call: string, args: unknown[]) {
    try {
      send({ id, answer: await ours[call]!(...args) })
    } catch (error) {
      send({ id, failure: { message: messageOf(error), code: (error as { code?: string }).code } })
    }
  }

  port.on('message', (message: Message) => {
    if ('call' in message) {
      void serve(message.id, message.call, message.args)
      return
    }
    const caller = callers.get(message.id)
    callers.delete(message.id)
    if ('answer' in message) caller?.resolve(message.answer)
    else caller?.reject(Object.assign(new Error(message.failure.message), { code: message.failure.code }))
  })

  return {
    call: <Name extends keyof Theirs & string>(name: Name, ...args: Parameters<Theirs[Name]>) =>
      new Promise<Awaited<ReturnType<Theirs[Name]>>>((resolve, reject) => {
        const id = ++last
        callers.set(id, { resolve: resolve as Caller['resolve'], reject })
        send({ id, call: name, args })
      }),
    /** The other thread has ended. */
    lose(error: Error) {
      for (const { reject } of callers.values()) reject(error)
      callers.clear()
    },
  }
}
