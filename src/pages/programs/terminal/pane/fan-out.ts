import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import type { PtyDataEvent, PtyExitEvent } from '#shared/programs/terminals'

// One subscription for the whole page, shared out by pane: the main process sends each event once a window.

type Listener<Event> = (event: Event) => void

class ByPane<Event extends { paneId: string }> {
  private readonly listeners = new Map<string, Set<Listener<Event>>>()

  add(paneId: string, listener: Listener<Event>): () => void {
    const own = this.listeners.get(paneId) ?? new Set()
    this.listeners.set(paneId, own.add(listener))
    return () => {
      own.delete(listener)
      if (own.size === 0 && this.listeners.get(paneId) === own) this.listeners.delete(paneId)
    }
  }

  /** False when nobody listens for the pane. */
  send(event: Event): boolean {
    const own = this.listeners.get(event.paneId)
    if (!own) return false
    for (const listener of own) listener(event)
    return true
  }
}

const dataListeners = new ByPane<PtyDataEvent>()
const exitListeners = new ByPane<PtyExitEvent>()
const unmountedExitListeners = new Set<Listener<PtyExitEvent>>()

let followsData = false
let followsExits = false

function followExits(): void {
  if (followsExits) return
  followsExits = true
  yelto.onPtyExit((event) => {
    if (exitListeners.send(event)) return
    for (const listener of unmountedExitListeners) listener(event)
  })
}

export function onPaneData(paneId: string, listener: Listener<PtyDataEvent>): () => void {
  if (!followsData) {
    followsData = true
    yelto.onPtyData((event) => dataListeners.send(event))
  }
  return dataListeners.add(paneId, listener)
}

export function onPaneExit(paneId: string, listener: Listener<PtyExitEvent>): () => void {
  followExits()
  return exitListeners.add(paneId, listener)
}

/** Exits of panes that no view of this window shows. */
function onUnmountedPaneExit(listener: Listener<PtyExitEvent>): () => void {
  followExits()
  unmountedExitListeners.add(listener)
  return () => unmountedExitListeners.delete(listener)
}

/** So that a pane shows how its program ended when it comes into view; the returned function ends it. */
export const rememberUnmountedExits = (): (() => void) =>
  onUnmountedPaneExit(({ paneId, ...end }) => usePaneRuntimeStore.getState().noteExit(paneId, end))

/** How many views show each pane: a view built anew may come before the old one has gone. */
const watchers = new Map<string, number>()

/** Asks the main process for the pane's output, once however many views want it. */
export function watchPane(paneId: string): void {
  const count = watchers.get(paneId) ?? 0
  watchers.set(paneId, count + 1)
  if (count === 0) yelto.ptyWatch(paneId)
}

export function unwatchPane(paneId: string): void {
  const count = watchers.get(paneId)
  if (count === undefined) return
  if (count > 1) {
    watchers.set(paneId, count - 1)
    return
  }
  watchers.delete(paneId)
  yelto.ptyUnwatch(paneId)
}
