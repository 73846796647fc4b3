import { type Arguments, list } from './arguments.ts'

// The kinds of row. `answers` and `carries` only name a type.

interface RequestRow<Channel, Args, Answer> {
  readonly kind: 'request'
  readonly channel: Channel
  readonly args: Args
  /** Exists in types only. */
  readonly answer?: [Answer]
}

interface EventOptions<Watch> {
  /** How many values a callback gets; one unless said otherwise. The payload of two is a pair. */
  values?: 0 | 2
  /** A broadcast leaves out the notice window and the screenshot overlays. */
  skipsAuxiliary?: true
  /** What comes while nobody listens is kept for the next listener: a window's script may load after its document. */
  kept?: true
  /** The channel on which the main process is told whether the page has any listener. */
  watch?: Watch
}

interface EventRow<Channel, Watch, Payload> extends EventOptions<Watch> {
  readonly kind: 'event'
  readonly channel: Channel
  /** Exists in types only. */
  readonly payload?: [Payload]
}

/** A member that is a value or a function of the page's own. Its type exists in types only. */
interface Holds<Type> {
  readonly type?: [Type]
}

const none = list()

/** A call whose promise the main process resolves. */
export const request = <const Channel extends string, Args extends Arguments = typeof none>(
  channel: Channel,
  args?: Args,
) => ({
  answers: <Answer>(): RequestRow<Channel, Args, Answer> => ({
    kind: 'request',
    channel,
    args: (args ?? none) as Args,
  }),
})

/** A one-way call without an answer. */
export const message = <const Channel extends string, Args extends Arguments = typeof none>(
  channel: Channel,
  args?: Args,
) => ({ kind: 'message', channel, args: (args ?? none) as Args }) as const

/** A subscription to what the main process sends. */
export const event = <const Channel extends string, const Watch extends string = never>(
  channel: Channel,
  options?: EventOptions<Watch>,
) => ({
  carries: <Payload>(): EventRow<Channel, Watch, Payload> => ({ kind: 'event', channel, ...options }),
})

/** An event that only says that something happened: it is sent with null, and its callbacks get nothing. */
export const signal = <const Channel extends string>(channel: Channel) => event(channel, { values: 0 }).carries<null>()

/** One synchronous request at the page's load; the member is the answer, or null when there was none. */
export const ask = <const Channel extends string>(channel: Channel) => ({
  answers: <Answer>(): { kind: 'ask'; channel: Channel } & Holds<Answer> => ({ kind: 'ask', channel }),
})

/** A constant that comes with the bridge script. */
export const value = <Type>(): { kind: 'value' } & Holds<Type> => ({ kind: 'value' })

/** A function that never reaches the main process. */
export const local = <Type>(): { kind: 'local' } & Holds<Type> => ({ kind: 'local' })

/** Any row, as the code that runs on both sides sees it. */
export type Member =
  | { kind: 'request'; channel: string; args: Arguments }
  | { kind: 'message'; channel: string; args: Arguments }
  | ({ kind: 'event'; channel: string } & EventOptions<string>)
  | { kind: 'ask'; channel: string }
  | { kind: 'value' }
  | { kind: 'local' }
