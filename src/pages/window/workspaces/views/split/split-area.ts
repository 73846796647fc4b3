import type { RefObject } from 'react'
import { reduceMotion } from '#pages/kit/ui'
import {
  type AreaBounds,
  boundsOf,
  computeRects,
  GRID_GAP,
  markDiscreteRelayout,
  minSplitCellPx,
  type PaneRect,
  type Rect,
  rememberAreaBounds,
  resizeSplit,
  type SplitResizer,
  updateSplitSizes,
  usable,
} from '#pages/model/layout'
import { useStore } from '#pages/model/workspaces'
import type { LayoutNode } from '#shared/window/state'
import { EASE, ENTER_MS, EXIT_MS, playMove } from '../motion/flip.ts'

/** Fired on the area after its panes and bars have been placed. */
export const LAYOUT_EVENT = 'yelto:layout'

/** No child of a split gets smaller than this by a drag, however small the font. */
const MIN_PANE = 36

export interface SplitInput {
  workspaceId: string
  tree: LayoutNode
  maximized: string | undefined
  /** Panes shown by native views: they jump instead of moving. */
  native: readonly string[]
  /** Takes the sizes of a drag when the tree isn't the workspace's own. */
  onSizes?(splitId: string, sizes: number[]): void
}

export function putBox({ style }: HTMLElement, { x, y, w, h }: Rect): void {
  style.left = `${x}px`
  style.top = `${y}px`
  style.width = `${w}px`
  style.height = `${h}px`
}

/**
 * The places of the cells and bars of one split view. Works on the elements themselves: a drag costs no drawing
 * of components, and the store hears of it once, at its end.
 */
export class SplitArea {
  readonly cells = new Map<string, HTMLElement>()
  readonly bars = new Map<string, HTMLElement>()
  private resizers = new Map<string, SplitResizer>()
  private rects: ReadonlyMap<string, PaneRect> | undefined
  private size: AreaBounds | undefined
  private shown: Pick<SplitInput, 'tree' | 'maximized'> | undefined
  private dragging = false
  private dragTree: LayoutNode | undefined
  private pending = new Map<string, number[]>()

  private input!: SplitInput
  /** Panes with a native view, also those that are just leaving. */
  private native: ReadonlySet<string> = new Set()

  constructor(private readonly root: RefObject<HTMLElement | null>) {}

  /** The tree, the maximised pane or the workspace is another one. */
  show(input: SplitInput): void {
    this.native = new Set([...(this.input?.native ?? []), ...input.native])
    this.input = input
    // The drag's sizes belong to a tree that is gone: another window or an agent changed it meanwhile.
    if (!input.onSizes && this.shown && this.shown.tree !== input.tree) this.dropDrag()
    if (!this.dragging) this.dragTree = undefined
    this.measure()
    const { tree, maximized } = input
    const relayout = !this.dragging && (tree !== this.shown?.tree || maximized !== this.shown?.maximized)
    this.shown = { tree, maximized }
    if (relayout) markDiscreteRelayout()
    this.place(relayout && this.rects !== undefined && !reduceMotion())
  }

  /** The area has another size. */
  refit(): void {
    this.measure()
    this.place(false)
  }

  /** The bars where they stand now. */
  get placedBars(): SplitResizer[] {
    return [...this.resizers.values()]
  }

  /** Takes a bar at a position along its axis; gives what moves it, or nothing when it can't move. */
  takeBar(id: string, start: number): ((position: number) => void) | undefined {
    const bar = this.resizers.get(id)
    if (!bar || bar.flexSpace <= 0) return undefined
    const { splitId, index, axis, sizes } = bar
    const space = Math.max(bar.flexSpace, 1)
    const least = minSplitCellPx(axis, MIN_PANE) / space
    this.dragging = true
    // Always from the sizes at the start, so that the way back gives them back.
    return (position) => {
      if (this.dragging) this.resize(splitId, resizeSplit(sizes, index, (position - start) / space, least))
    }
  }

  releaseBars(): void {
    if (!this.dragging) return
    this.dragging = false
    const { setSplitSizes, persist } = useStore.getState()
    // With sizes on their way to the store, the drag's tree stays until the new one comes back.
    if (this.pending.size === 0) this.dragTree = undefined
    for (const [splitId, sizes] of this.pending) {
      setSplitSizes(this.input.workspaceId, splitId, sizes, { persist: false })
    }
    this.pending.clear()
    persist()
  }

  private dropDrag(): void {
    this.dragging = false
    this.pending.clear()
  }

  private resize(splitId: string, sizes: number[]): void {
    if (this.input.onSizes) {
      this.input.onSizes(splitId, sizes)
      return
    }
    this.pending.set(splitId, sizes)
    this.dragTree = updateSplitSizes(this.dragTree ?? this.input.tree, splitId, sizes)
    this.place(false)
  }

  private measure(): void {
    const size = boundsOf(this.root.current)
    this.size = usable(size) ? size : undefined
    if (this.size) rememberAreaBounds(this.input.workspaceId, this.size)
  }

  private place(animate: boolean): void {
    if (!this.size) return
    const { width, height } = this.size
    const { tree, maximized } = this.input
    const { panes, resizers } = computeRects(this.dragTree ?? tree, width, height, GRID_GAP)
    this.resizers = new Map(resizers.map((bar) => [bar.id, bar]))
    const before = this.rects ?? new Map<string, PaneRect>()
    const rects = new Map<string, PaneRect>()
    for (const { paneId, ...box } of panes) {
      const cell = this.cells.get(paneId)
      if (!cell) continue
      const whole = paneId === maximized
      const rect = whole ? { paneId, x: 0, y: 0, w: width, h: height } : { paneId, ...box }
      rects.set(paneId, rect)
      putBox(cell, rect)
      if (whole) cell.style.width = cell.style.height = '100%'
      if (animate) this.animate(cell, before.get(paneId), rect)
    }
    if (animate) for (const [id, rect] of before) if (!rects.has(id)) this.fadeOut(rect)
    this.rects = rects
    for (const bar of resizers) {
      const element = this.bars.get(bar.id)
      if (!element) continue
      putBox(element, bar)
      const share = bar.sizes.slice(0, bar.index + 1).reduce((sum, size) => sum + size, 0)
      element.ariaValueNow = String(Math.round(share * 100))
    }
    this.root.current?.dispatchEvent(new Event(LAYOUT_EVENT))
  }

  private animate(cell: HTMLElement, from: PaneRect | undefined, to: PaneRect): void {
    if (this.native.has(to.paneId)) return
    if (from) playMove(cell, from, to)
    else {
      cell.animate?.(
        [
          { opacity: 0, transform: 'scale(0.97)' },
          { opacity: 1, transform: 'scale(1)' },
        ],
        { duration: ENTER_MS, easing: EASE },
      )
    }
  }

  /** The pane itself is gone at once; an empty box says where it was. */
  private fadeOut(rect: PaneRect): void {
    if (this.native.has(rect.paneId)) return
    const ghost = document.createElement('div')
    ghost.className = 'split-ghost'
    putBox(ghost, rect)
    this.root.current?.prepend(ghost)
    const animation = ghost.animate?.(
      [
        { opacity: 1, transform: 'scale(1)' },
        { opacity: 0, transform: 'scale(0.97)' },
      ],
      { duration: EXIT_MS, easing: 'ease-in' },
    )
    if (!animation) ghost.remove()
    else animation.onfinish = animation.oncancel = () => ghost.remove()
  }
}
