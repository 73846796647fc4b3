import { type DragEvent, useMemo, useRef, useState } from 'react'
import type { Side } from '#pages/model/layout'
import { requestTransfer } from '#pages/programs/conversations'
import type { Pane } from '#shared/window/state'
import { currentPaneDrag, hasPaneDrag, type PaneRef, paneAcceptsDrop, readPaneDrag } from './payload.ts'

/** An edge takes a quarter of its target, but never less than a hand can hit nor more than the eye expects. */
const BAND_SHARE = 4
const MIN_BAND = 36
const MAX_BAND = 140

const bandOf = (size: number): number => Math.min(MAX_BAND, Math.max(MIN_BAND, size / BAND_SHARE))

type Box = Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>

/** The side of a target that the pointer means; none in its middle. */
export function dropSideAt({ left, top, width, height }: Box, x: number, y: number): Side | undefined {
  if (!(width > 0 && height > 0)) return undefined
  const bandW = bandOf(width)
  const bandH = bandOf(height)
  const depths: [Side, number][] = [
    ['left', (x - left) / bandW],
    ['right', (left + width - x) / bandW],
    ['top', (y - top) / bandH],
    ['bottom', (top + height - y) / bandH],
  ]
  const [side, depth] = depths.reduce((least, next) => (next[1] < least[1] ? next : least))
  return depth < 1 ? side : undefined
}

export interface DropHandlers {
  onDragEnter(event: DragEvent): void
  onDragOver(event: DragEvent): void
  onDragLeave(event: DragEvent): void
  onDrop(event: DragEvent): void
}

interface Hover {
  over: boolean
  side?: Side
}

const AWAY: Hover = { over: false }

/**
 * A pane as the target of pane drags: at its edges, with `move`, it takes a neighbour; in its middle it asks to
 * carry the conversation over.
 */
export function usePaneDropTarget(
  workspaceId: string,
  pane: Pane | undefined,
  move?: (source: PaneRef, side: Side) => void,
): Hover & { props: DropHandlers } {
  const [hover, setHover] = useState(AWAY)
  // Entering an inner element comes before leaving the outer one, so the two have to be counted.
  const depth = useRef(0)
  const input = useRef({ pane, move })
  input.current = { pane, move }

  const props = useMemo((): DropHandlers => {
    const accepts = ({ dataTransfer }: DragEvent): boolean => {
      const target = input.current.pane
      return !!target && hasPaneDrag(dataTransfer) && paneAcceptsDrop(target, currentPaneDrag())
    }
    const sideOf = ({ currentTarget, clientX, clientY }: DragEvent): Side | undefined => {
      const source = currentPaneDrag()
      if (!input.current.move || source?.workspaceId !== workspaceId) return undefined
      return dropSideAt(currentTarget.getBoundingClientRect(), clientX, clientY)
    }
    const leave = (): void => {
      depth.current = 0
      setHover(AWAY)
    }
    return {
      onDragEnter(event) {
        if (!accepts(event)) return
        event.preventDefault()
        depth.current++
      },
      onDragOver(event) {
        if (!accepts(event)) return
        event.preventDefault()
        const side = sideOf(event)
        event.dataTransfer.dropEffect = side ? 'move' : 'copy'
        setHover((last) => (last.over && last.side === side ? last : { over: true, side }))
      },
      onDragLeave(event) {
        if (accepts(event) && --depth.current <= 0) leave()
      },
      onDrop(event) {
        const target = input.current.pane
        if (!target || !accepts(event)) return
        event.preventDefault()
        event.stopPropagation()
        const side = sideOf(event)
        leave()
        const source = readPaneDrag(event.dataTransfer)
        if (!source || source.paneId === target.id) return
        if (side && source.workspaceId === workspaceId) input.current.move?.(source, side)
        else requestTransfer({ from: source, to: { paneId: target.id } })
      },
    }
  }, [workspaceId])

  return { ...hover, props }
}
