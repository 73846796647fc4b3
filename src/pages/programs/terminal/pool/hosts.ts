import { viewportOf } from '../support/widget-inside.ts'
import { createTerminalPool } from './pool.ts'

/** The page framework may spread a release and the claim that follows over two passes. */
const DROP_DELAY_MS = 50

let park: HTMLElement | undefined

/** Where terminals wait that no slot shows: unseen, but with a real size, so that they stay measurable. */
function parkRoot(): HTMLElement {
  if (!park?.isConnected) {
    park = document.createElement('div')
    park.className = 'terminal-pool-park'
    park.ariaHidden = 'true'
    document.body.append(park)
  }
  return park
}

type Movable = HTMLElement & { moveBefore?(node: Node, before: Node | null): void }

/** Moves without a reload of frames and other state inside, where the browser can. */
function attach(host: HTMLElement, target: Movable): void {
  if (target.moveBefore && host.isConnected && target.isConnected) {
    try {
      target.moveBefore(host, null)
      return
    } catch {
      // Not between these two places: a plain move will do.
    }
  }
  target.append(host)
}

/** Positions that a place had no room for; a change of layout goes on from there to the next place at once. */
const owedScroll = new WeakMap<HTMLElement, number>()

function scrolledTo(viewport: Element, scrollTop: number): boolean {
  if (viewport.scrollTop !== scrollTop) viewport.scrollTop = scrollTop
  return viewport.scrollTop === scrollTop
}

/** Moves a terminal's host; scroll position and keyboard focus stay. */
function moveHost(host: HTMLElement, target: HTMLElement): void {
  if (host.parentElement === target) return
  const viewport = viewportOf(host)
  const scrollTop = owedScroll.get(host) ?? viewport?.scrollTop ?? 0
  const { activeElement } = document
  const focused = activeElement instanceof HTMLElement && host.contains(activeElement) ? activeElement : undefined

  attach(host, target)

  if (viewport && scrollTop !== 0 && !scrolledTo(viewport, scrollTop)) {
    owedScroll.set(host, scrollTop)
    queueMicrotask(() => {
      if (owedScroll.delete(host) && viewport.clientHeight > 0) scrolledTo(viewport, scrollTop)
    })
  }
  if (focused && !host.contains(document.activeElement)) focused.focus({ preventScroll: true })
}

function createHost(paneId: string): HTMLElement {
  const host = document.createElement('div')
  host.className = 'terminal-pool-host'
  host.dataset.terminalPane = paneId
  return host
}

/** The window's terminals. */
export const terminalPool = createTerminalPool({
  createHost,
  place: moveHost,
  park: (host) => moveHost(host, parkRoot()),
  drop: (host) => host.remove(),
  defer: (step) => setTimeout(step, DROP_DELAY_MS),
})
