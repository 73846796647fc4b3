import type { UpdaterEvent } from '#shared/window/shell'
import type { Arguments } from './arguments.ts'
import type { bridgeTable } from './table/index.ts'

// Everything here is derived from the table's rows.

type Table = typeof bridgeTable
type Row = Table[keyof Table]

type GivenOf<R> = R extends { args: Arguments<infer Given, unknown> } ? Given : never
type CheckedOf<R> = R extends { args: Arguments<unknown, infer Checked> } ? Checked : never
type AnswerOf<R> = R extends { kind: 'request'; answer?: [infer Answer] } ? Answer : never
type PayloadOf<R> = R extends { kind: 'event'; payload?: [infer Payload] } ? Payload : never
type WatchOf<R> = R extends { watch?: infer Watch } ? Extract<Watch, string> : never
type TypeOf<R> = R extends { type?: [infer Type] } ? Type : never

type Call<Args, Result> = Args extends unknown[] ? (...args: Args) => Result : never
type Callback<Payload> = [Payload] extends [null]
  ? () => void
  : [Payload] extends [readonly [infer First, infer Second]]
    ? (first: First, second: Second) => void
    : (payload: Payload) => void

type MemberOf<R extends { kind: Row['kind'] }> = {
  request: Call<GivenOf<R>, Promise<AnswerOf<R>>>
  message: Call<GivenOf<R>, void>
  event: (callback: Callback<PayloadOf<R>>) => () => void
  ask: TypeOf<R> | null
  value: TypeOf<R>
  local: TypeOf<R>
}[R['kind']]

type ValueKey = { [Key in keyof Table]: Table[Key]['kind'] extends 'value' | 'ask' ? Key : never }[keyof Table]

/** The page's object, whole: when a page starts it gets answers for what an older application doesn't have. */
export type Yelto = { readonly [Key in Exclude<keyof Table, ValueKey>]: MemberOf<Table[Key]> } & {
  readonly [Key in ValueKey]?: MemberOf<Table[Key]>
}

declare global {
  var yelto: Yelto
}

type RowsOf<Rows, Kind> = Extract<Rows, { kind: Kind; channel: string }>
type Handler<R, Sender, Result> = CheckedOf<R> extends [...infer Args] ? (...args: [...Args, Sender]) => Result : never

export type HandlersOf<Rows, Sender> = {
  [R in RowsOf<Rows, 'request'> as R['channel']]?: Handler<R, Sender, AnswerOf<R> | Promise<AnswerOf<R>>>
} & {
  [R in RowsOf<Rows, 'message'> as R['channel']]?: Handler<R, Sender, unknown>
} & {
  [R in RowsOf<Rows, 'ask'> as R['channel']]?: (sender: Sender) => TypeOf<R>
} & {
  [R in RowsOf<Rows, 'event'> as WatchOf<R>]?: (listens: boolean, sender: Sender) => void
}

/** Handlers by channel. Each gets its row's arguments in their forms, and after them the page that sent them. */
export type Handlers<Sender> = HandlersOf<Row, Sender>

export type PayloadsOf<Rows> = { [R in RowsOf<Rows, 'event'> as R['channel']]: PayloadOf<R> }

type Payloads = PayloadsOf<Row> & {
  /** Sent to the main window, although the page's object has no subscription for it. */
  'updater:event': UpdaterEvent
}

export type EventChannel = keyof Payloads

export type Payload<Channel extends EventChannel> = Payloads[Channel]

/** Sends an event to one page. */
export type Send = <Channel extends EventChannel>(channel: Channel, payload: Payload<Channel>) => void

/** Sends an event to every page but `except`. */
export type Broadcast<Page> = <Channel extends EventChannel>(
  channel: Channel,
  payload: Payload<Channel>,
  except?: Page,
) => void
