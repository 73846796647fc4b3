import {
  type AdapterContext,
  type DiscoverOptions,
  SESSION_STORES,
  type SessionAdapter,
  type SessionRef,
} from '#main/programs/sessions'
import { withDeadline } from '#shared/base'

const CLI_DISCOVER_TTL_MS = 30_000
/** The sessions of the other programs are not kept waiting for longer. */
const FIRST_LIST_GRACE_MS = 500

interface Slot {
  answer?: { value: SessionRef[]; at: number }
  pending?: Promise<SessionRef[]>
  /** the program's first listing was not waited for */
  released?: true
}

/** Lists a program's sessions. What is slow to list is kept for a while, and served old while it is listed anew. */
export function createDiscovery(listsStale: () => void) {
  const slots = new Map<string, Slot>()

  function refresh(slot: Slot, list: () => Promise<SessionRef[]>): Promise<SessionRef[]> {
    slot.pending ??= list()
      .then((value) => {
        slot.answer = { value, at: performance.now() }
        return value
      })
      .finally(() => {
        slot.pending = undefined
      })
    return slot.pending
  }

  return async (adapter: SessionAdapter, ctx: AdapterContext, options: DiscoverOptions): Promise<SessionRef[]> => {
    const { provider } = adapter.caps
    const list = () => adapter.discover(ctx, options)
    if (!SESSION_STORES[provider].slowListing) return list()

    const key = JSON.stringify([provider, ctx.home, ctx.cmd, ctx.cwd, !!options.all, options.limit])
    const slot = slots.get(key) ?? {}
    slots.set(key, slot)
    if (slot.answer) {
      // When this fails the old answer stays, and the next list tries again.
      if (performance.now() - slot.answer.at >= CLI_DISCOVER_TTL_MS) refresh(slot, list).catch(() => {})
      return slot.answer.value
    }
    const listing = refresh(slot, list)
    if (slot.released) return listing
    slot.released = true
    return withDeadline(listing, FIRST_LIST_GRACE_MS, () => {
      listing.then(listsStale, listsStale)
      return []
    })
  }
}
