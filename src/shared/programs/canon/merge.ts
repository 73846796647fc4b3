import type { CanonMessage } from './types.ts'

/** The stored list went on past the last message that it shares with the fresh one. */
export interface Divergence {
  /** the first stored message after the last shared one */
  atIndex: number
  baseTail: number
  incomingTail: number
}

export interface Merged {
  /** not renumbered */
  messages: CanonMessage[]
  added: number
  diverged: Divergence | null
}

/** Puts the new messages of a fresh read among the stored ones. Of a message that both hold, the stored copy wins. */
export function mergeCanonical(base: readonly CanonMessage[], incoming: readonly CanonMessage[]): Merged {
  const stored = new Map(base.map((message) => [message.id, message]))
  const fresh = new Set(incoming.map(({ id }) => id))
  const taken = new Map<string, CanonMessage>()

  for (let inBase = 0, inIncoming = 0; inBase < base.length || inIncoming < incoming.length; ) {
    const old = base[inBase]
    const read = incoming[inIncoming]
    if (old && taken.has(old.id)) inBase++
    else if (read && taken.has(read.id)) inIncoming++
    else if (read && (!old || fresh.has(old.id))) taken.set(read.id, stored.get(read.id) ?? read)
    else if (old) taken.set(old.id, old)
  }

  const added = taken.size - stored.size
  const atIndex = base.findLastIndex(({ id }) => fresh.has(id)) + 1
  const baseTail = base.length - atIndex
  const diverged = atIndex > 0 && baseTail > 0 ? { atIndex, baseTail, incomingTail: added } : null
  return { messages: [...taken.values()], added, diverged }
}
