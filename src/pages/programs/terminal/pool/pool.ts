import type { Pane } from '#shared/window/state'
import type { BubbleRule } from './bubble.ts'

/** What a pooled terminal is drawn from. */
export interface PaneSlotProps {
  pane: Pane
  /** The folder of a pane without one of its own. */
  cwd: string
  workspaceId: string
  active: boolean
  visible: boolean
}

const sameProps = (a: PaneSlotProps, b: PaneSlotProps): boolean =>
  a.pane === b.pane &&
  a.cwd === b.cwd &&
  a.workspaceId === b.workspaceId &&
  a.active === b.active &&
  a.visible === b.visible

/** How the pool reaches the page. */
export interface TerminalPoolEnv {
  createHost(paneId: string): HTMLElement
  place(host: HTMLElement, slot: HTMLElement): void
  park(host: HTMLElement): void
  drop(host: HTMLElement): void
  defer(step: () => void): void
}

interface PoolSlot {
  id: number
  paneId: string
  element: HTMLElement
  priority: number
  props: PaneSlotProps
  onFocus: () => void
  bubble: readonly BubbleRule[]
}

export interface PoolItem {
  paneId: string
  host: HTMLElement
  props: PaneSlotProps
}

/** A pane that has a host. */
interface Pooled {
  host: HTMLElement
  slots: PoolSlot[]
  /** Of the last owner; a parked terminal is still drawn from them. */
  props: PaneSlotProps
  /** Grows with each claim and each last release, so that a deferred drop knows whether it is still wanted. */
  generation: number
}

/** Keeps one host element per pane and moves it to the place that claims the pane with the highest priority. */
export function createTerminalPool(env: TerminalPoolEnv) {
  const panes = new Map<string, Pooled>()
  const slots = new Map<number, PoolSlot>()
  const listeners = new Set<() => void>()
  let lastId = 0
  let snapshot: readonly PoolItem[] = []

  /** Of equal priorities the latest claim; slots stand in claim order. */
  const ownerOf = (pooled: Pooled | undefined): PoolSlot | undefined =>
    pooled?.slots.reduce<PoolSlot | undefined>(
      (best, slot) => (best && best.priority > slot.priority ? best : slot),
      undefined,
    )

  const place = (pooled: Pooled): void => {
    const owner = ownerOf(pooled)
    if (owner) env.place(pooled.host, owner.element)
    else env.park(pooled.host)
  }

  const notify = (): void => {
    snapshot = [...panes].map(([paneId, pooled]) => {
      pooled.props = ownerOf(pooled)?.props ?? pooled.props
      return { paneId, host: pooled.host, props: pooled.props }
    })
    for (const listener of listeners) listener()
  }

  return {
    claim(
      paneId: string,
      element: HTMLElement,
      priority: number,
      props: PaneSlotProps,
      onFocus: () => void,
      bubble: readonly BubbleRule[] = [],
    ): number {
      const slot = { id: ++lastId, paneId, element, priority, props, onFocus, bubble }
      const pooled = panes.get(paneId) ?? { host: env.createHost(paneId), slots: [], props, generation: 0 }
      panes.set(paneId, pooled)
      slots.set(slot.id, slot)
      pooled.slots.push(slot)
      pooled.generation++
      place(pooled)
      notify()
      return slot.id
    },

    /** Called after every render of every slot; tells others only of what really changed. */
    update(slotId: number, props: PaneSlotProps, onFocus: () => void, bubble: readonly BubbleRule[] = []): void {
      const slot = slots.get(slotId)
      if (!slot) return
      slot.onFocus = onFocus
      slot.bubble = bubble
      if (sameProps(slot.props, props)) return
      slot.props = props
      if (ownerOf(panes.get(slot.paneId)) === slot) notify()
    },

    release(slotId: number): void {
      const slot = slots.get(slotId)
      const pooled = slot && panes.get(slot.paneId)
      if (!pooled) return
      const owned = ownerOf(pooled) === slot
      slots.delete(slotId)
      pooled.slots = pooled.slots.filter((one) => one !== slot)
      if (pooled.slots.length > 0) {
        if (!owned) return
        place(pooled)
        notify()
        return
      }
      place(pooled)
      const generation = ++pooled.generation
      // A change of layout releases one place and claims another a moment later.
      env.defer(() => {
        if (pooled.generation !== generation || pooled.slots.length > 0) return
        panes.delete(slot.paneId)
        notify()
        env.drop(pooled.host)
      })
    },

    owner(paneId: string): Pick<PoolSlot, 'element' | 'onFocus' | 'bubble'> | undefined {
      return ownerOf(panes.get(paneId))
    },

    items: (): readonly PoolItem[] => snapshot,

    subscribe(listener: () => void): () => void {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}
