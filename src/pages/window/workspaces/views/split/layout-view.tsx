import {
  type KeyboardEvent,
  memo,
  type PointerEvent,
  type ReactNode,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { collectPaneIds, collectResizers, type ResizerId } from '#pages/model/layout'
import { isNative } from '#pages/model/panes'
import type { LayoutNode, Workspace } from '#shared/window/state'
import { usePointerDrag } from '../motion/drag.ts'
import { PaneFrame } from '../panes/pane-frame.tsx'
import { LandingMark } from './landing-mark.tsx'
import { SplitArea } from './split-area.ts'
import { SplitCorners } from './split-corners.tsx'
import './split.css'

export interface LayoutViewProps {
  node: LayoutNode
  /** The panes shown, also when they come from several workspaces. */
  workspace: Workspace
  /** The content of a cell; the same function as long as it draws the same. */
  renderPane?(paneId: string): ReactNode
  /** With this callback the tree is the host's: every step of a drag arrives here, and its end only saves. */
  onSplitSizes?(splitId: string, sizes: number[]): void
}

/** A press of an arrow key moves a bar so far. */
const KEY_STEP = 16

/**
 * A split tree on one flat level: a change of the tree moves boxes and never makes a pane anew.
 */
export function LayoutView({ node, workspace, renderPane, onSplitSizes }: LayoutViewProps) {
  const { id: workspaceId, panes } = workspace
  const root = useRef<HTMLDivElement>(null)
  const [area] = useState(() => new SplitArea(root))
  // In the order of their names: a pane that moves within the tree keeps its element's place on the page.
  const ids = useMemo(() => collectPaneIds(node).sort(), [node])
  const bars = useMemo(() => collectResizers(node), [node])
  const maximized = ids.find((id) => id === workspace.maximizedPaneId)
  const nativeIds = panes
    .filter(isNative)
    .map(({ id }) => id)
    .join(' ')
  const native = useMemo(() => nativeIds.split(' ').filter(Boolean), [nativeIds])

  const onSizes = useRef(onSplitSizes)
  useLayoutEffect(() => {
    onSizes.current = onSplitSizes
  })

  const owned = onSplitSizes !== undefined
  useLayoutEffect(() => {
    area.show({
      workspaceId,
      tree: node,
      maximized,
      native,
      onSizes: owned ? (splitId, sizes) => onSizes.current?.(splitId, sizes) : undefined,
    })
  }, [area, workspaceId, node, maximized, native, owned])

  useLayoutEffect(() => {
    if (!root.current) return
    const sizes = new ResizeObserver(() => area.refit())
    sizes.observe(root.current)
    return () => sizes.disconnect()
  }, [area])

  return (
    <div ref={root} className={maximized ? 'split-area has-max' : 'split-area'}>
      {ids.map((paneId) => (
        <Cell
          key={paneId}
          area={area}
          paneId={paneId}
          workspaceId={workspaceId}
          maximized={paneId === maximized}
          renderPane={renderPane}
        />
      ))}
      {bars.map(({ id, axis }) => (
        <Bar key={id} area={area} id={id} axis={axis} />
      ))}
      <SplitCorners area={area} root={root} />
      <LandingMark area={root} workspaceId={workspaceId} tree={node} />
    </div>
  )
}

/** Puts an element where the area finds it. */
function usePlaced(elements: Map<string, HTMLElement>, id: string) {
  return useCallback(
    (element: HTMLElement | null) => {
      if (!element) return
      elements.set(id, element)
      return () => {
        if (elements.get(id) === element) elements.delete(id)
      }
    },
    [elements, id],
  )
}

interface CellProps {
  area: SplitArea
  paneId: string
  workspaceId: string
  maximized: boolean
  renderPane: LayoutViewProps['renderPane']
}

const Cell = memo(function Cell({ area, paneId, workspaceId, maximized, renderPane }: CellProps) {
  return (
    <div ref={usePlaced(area.cells, paneId)} className={maximized ? 'split-cell split-max' : 'split-cell'}>
      {renderPane ? renderPane(paneId) : <PaneFrame paneId={paneId} workspaceId={workspaceId} />}
    </div>
  )
})

interface BarProps extends ResizerId {
  area: SplitArea
}

const Bar = memo(function Bar({ area, id, axis }: BarProps) {
  const drag = usePointerDrag()
  const upright = axis === 'x'

  function onPointerDown(event: PointerEvent) {
    event.preventDefault()
    const move = area.takeBar(id, upright ? event.clientX : event.clientY)
    if (!move) return
    drag({
      cursor: upright ? 'col-resize' : 'row-resize',
      onMove: ({ clientX, clientY }) => move(upright ? clientX : clientY),
      onEnd: () => area.releaseBars(),
    })
  }

  function onKeyDown(event: KeyboardEvent) {
    const [back, forth] = upright ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown']
    if (event.key !== back && event.key !== forth) return
    event.preventDefault()
    area.takeBar(id, 0)?.(event.key === forth ? KEY_STEP : -KEY_STEP)
    area.releaseBars()
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be moved
    <div
      ref={usePlaced(area.bars, id)}
      className={`split-bar split-bar-${axis}`}
      role="separator"
      tabIndex={0}
      aria-label="Граница панелей: стрелки двигают"
      // The area writes the true share together with the place.
      aria-valuenow={50}
      aria-orientation={upright ? 'vertical' : 'horizontal'}
      onPointerDown={onPointerDown}
      onKeyDown={onKeyDown}
    />
  )
})
