import type { Signatures } from './signatures/index.ts'
import type { bridgeTable } from './table/index.ts'

type Table = typeof bridgeTable
type Key = keyof Table

type Typed<K extends Key, Otherwise> = K extends keyof Signatures ? Signatures[K] : Otherwise
type Call<K extends Key> = Extract<Typed<K, (...args: unknown[]) => unknown>, (...args: never[]) => unknown>
type Payloads<K extends Key> = Extract<Typed<K, unknown[]>, unknown[]>

type MemberType<K extends Key> = Table[K]['kind'] extends 'request'
  ? (...args: Parameters<Call<K>>) => Promise<ReturnType<Call<K>>>
  : Table[K]['kind'] extends 'message'
    ? (...args: Parameters<Call<K>>) => void
    : Table[K]['kind'] extends 'event'
      ? (callback: (...payloads: Payloads<K>) => void) => () => void
      : Typed<K, unknown>

/** The page's object. Any member may be missing: what the main process does not serve is left off. */
export type Yelto = { readonly [K in Key]?: MemberType<K> }

declare global {
  var yelto: Yelto
}

type Answer<K extends Key> = Table[K]['kind'] extends 'request' ? ReturnType<Call<K>> : Typed<K, unknown>

type Answers = {
  [K in Key as Table[K] extends { kind: 'request' | 'ask'; channel: infer C extends string } ? C : never]: Answer<K>
} & {
  [K in Key as Table[K] extends { kind: 'message'; channel: infer C extends string } ? C : never]: unknown
} & {
  [K in Key as Table[K] extends { kind: 'event'; watch: infer C } ? Extract<C, string> : never]: unknown
}

/** Handlers by channel: no other channels than the members', and the answers that pages count on. */
export type Handlers<Sender> = {
  [C in keyof Answers]?: (args: unknown[], sender: Sender) => Answers[C] | Promise<Answers[C]>
}
