import { type ArgumentMapping, list } from './arguments.ts'

/** Answered by the main process. */
export const request = <const C extends string>(channel: C, args: ArgumentMapping = list()) =>
  ({ kind: 'request', channel, args }) as const

/** Never answered. */
export const message = <const C extends string>(channel: C, args: ArgumentMapping = list()) =>
  ({ kind: 'message', channel, args }) as const

/**
 * A subscription whose callback gets so many values. The main process is told on the channel `watch`, where there
 * is one, whether the page has any listener.
 */
export const event = <const C extends string, const W extends string = never>(
  channel: C,
  payloads: 0 | 1 | 2 = 1,
  watch?: W,
) => ({ kind: 'event', channel, payloads, watch }) as const

/** Asked once while the page waits; the member is the answer. */
export const ask = <const C extends string>(channel: C) => ({ kind: 'ask', channel }) as const

/** Known without a question. */
export const value = { kind: 'value' } as const

/** A function that never reaches the main process. */
export const local = { kind: 'local' } as const

export type Member =
  | ReturnType<typeof request | typeof message | typeof ask>
  | ReturnType<typeof event<string, string>>
  | typeof value
  | typeof local
