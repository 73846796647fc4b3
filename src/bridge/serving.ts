import { flag } from '#shared/base'
import { type Arguments, list } from './arguments.ts'
import type { Member } from './members.ts'
import { bridgeTable } from './table/index.ts'
import type { EventChannel } from './types.ts'

// What the main process reads from the table.

const argumentsByChannel = new Map<string, Arguments>()
const notForAuxiliary = new Set<string>()

for (const row of Object.values<Member>(bridgeTable)) {
  if (row.kind === 'request' || row.kind === 'message') argumentsByChannel.set(row.channel, row.args)
  if (row.kind === 'ask') argumentsByChannel.set(row.channel, list())
  if (row.kind === 'event' && row.watch) argumentsByChannel.set(row.watch, list({ listens: flag }))
  if (row.kind === 'event' && row.skipsAuxiliary) notForAuxiliary.add(row.channel)
}

/** Wraps a handler: the wrapper takes a page's raw arguments and converts them by the row's forms. */
export function withForms<Sender>(channel: string, handler: (...args: never[]) => unknown) {
  const args = argumentsByChannel.get(channel)
  if (!args) throw new Error(`The bridge has no row for the channel "${channel}"`)
  const call = handler as (...args: unknown[]) => unknown
  return (sent: unknown[], sender: Sender): unknown => call(...args.check(sent), sender)
}

/** Whether a broadcast leaves out the notice window and the screenshot overlays. */
export const skipsAuxiliary = (channel: EventChannel): boolean => notForAuxiliary.has(channel)
