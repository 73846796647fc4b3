import { type DragEvent, useMemo, useRef, useState } from 'react'
import type { DropPlace, Side } from '#pages/model/layout'
import { findPane } from '#pages/model/records'
import { useStore } from '#pages/model/workspaces'
import { requestTransfer } from '#pages/programs/conversations'
import { harnessOf } from '#shared/programs/harness'
import { isTerminalKind, type Pane } from '#shared/window/state'
import { showLanding, useLanding } from './landing.ts'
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

/** What letting go does: the pane takes a place of the layout, or its conversation is copied into the target. */
type Aim = DropPlace | 'transfer'

/** A plain terminal leads no conversation, and only a terminal can take one. What another window drags is not known yet. */
function carriesConversation(source: PaneRef | undefined, target: Pane): boolean {
  const pane = source && findPane(useStore.getState().workspaces, source.paneId)?.pane
  return isTerminalKind(target.agent) && (!pane || harnessOf(pane) !== undefined)
}

/**
 * A pane as the target of pane drags. With `move`, a pane of the same workspace can be let go at its edges, and in its middle
 * when there is no conversation to carry over. `over`: the target would get a conversation.
 */
export function usePaneDropTarget(
  workspaceId: string,
  pane: Pane | undefined,
  move?: (source: PaneRef, place: DropPlace) => void,
): { over: boolean; props: DropHandlers } {
  const [over, setOver] = useState(false)
  // Entering an inner element comes before leaving the outer one, so the two have to be counted.
  const depth = useRef(0)
  const input = useRef({ pane, move })
  input.current = { pane, move }

  const props = useMemo((): DropHandlers => {
    /** Nothing for what the target doesn't take, wherever on it the pointer is. */
    function aimOf({ dataTransfer, currentTarget, clientX, clientY }: DragEvent): Aim | undefined {
      const target = input.current.pane
      const source = currentPaneDrag()
      if (!target || !hasPaneDrag(dataTransfer) || !paneAcceptsDrop(target, source)) return undefined
      const moves = input.current.move !== undefined && source?.workspaceId === workspaceId
      const side = moves && dropSideAt(currentTarget.getBoundingClientRect(), clientX, clientY)
      if (side) return side
      if (carriesConversation(source, target)) return 'transfer'
      return moves ? 'middle' : undefined
    }
    const leave = (): void => {
      depth.current = 0
      setOver(false)
      if (useLanding.getState().landing?.target === input.current.pane?.id) showLanding(undefined)
    }
    return {
      onDragEnter(event) {
        if (!aimOf(event)) return
        event.preventDefault()
        depth.current++
      },
      onDragOver(event) {
        const aim = aimOf(event)
        const source = currentPaneDrag()
        if (!aim) return
        event.preventDefault()
        const copies = aim === 'transfer'
        event.dataTransfer.dropEffect = copies ? 'copy' : 'move'
        setOver(copies)
        const target = input.current.pane?.id
        showLanding(copies || !source || !target ? undefined : { ...source, target, place: aim })
      },
      onDragLeave(event) {
        if (aimOf(event) && --depth.current <= 0) leave()
      },
      onDrop(event) {
        const target = input.current.pane
        const aim = aimOf(event)
        if (!target || !aim) return
        event.preventDefault()
        event.stopPropagation()
        leave()
        const source = readPaneDrag(event.dataTransfer)
        if (!source || source.paneId === target.id) return
        if (aim === 'transfer') requestTransfer({ from: source, to: { paneId: target.id } })
        else input.current.move?.(source, aim)
      },
    }
  }, [workspaceId])

  return { over, props }
}
