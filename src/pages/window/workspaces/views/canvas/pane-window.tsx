import { memo, useCallback, useMemo, useRef } from 'react'
import { IconButton } from '#pages/kit/ui'
import type { AreaBounds } from '#pages/model/layout'
import { hasOwnBar, isNative } from '#pages/model/panes'
import { usePane, useStore } from '#pages/model/workspaces'
import { usePaneDropTarget } from '../drag/drop-target.ts'
import { closePane, mainCanvasItem } from '../panes/actions.ts'
import { unlessCloses } from '../panes/own-press.ts'
import { PaneCard } from '../panes/pane-card.tsx'
import { CloseButton, PaneFolder } from '../panes/pane-head.tsx'
import { usePanePlace } from '../panes/use-pane-place.ts'
import { useFloatingWindow } from './floating-window.tsx'
import { FALLBACK_GEOM, shownGeom } from './shown-geom.ts'

interface PaneWindowProps {
  workspaceId: string
  paneId: string
  bounds: AreaBounds | undefined
}

export const PaneWindow = memo(function PaneWindow({ workspaceId, paneId, bounds }: PaneWindowProps) {
  const pane = usePane(workspaceId, paneId)
  const { root, active, maximized, canMaximize } = usePanePlace(workspaceId, paneId)
  const element = useRef<HTMLElement>(null)

  const focus = useCallback(() => useStore.getState().setActivePane(workspaceId, paneId), [workspaceId, paneId])
  const { over, props: drop } = usePaneDropTarget(workspaceId, pane)
  const bubble = useMemo(
    () => [{ closest: '[data-pane-id]', handlers: { onPointerDown: focus, ...drop } }],
    [focus, drop],
  )
  const { startMove, onArrow, handles } = useFloatingWindow(element, {
    geom: shownGeom(pane?.geom ?? FALLBACK_GEOM, bounds),
    fills: maximized,
    native: !!pane && isNative(pane),
    onFocus: focus,
    onCommit: (geom) => useStore.getState().setPaneGeom(workspaceId, paneId, geom),
    onEnd: () => useStore.getState().persist(),
  })
  if (!pane) return null

  const sizeHint = maximized
    ? 'Вернуть окно к прежнему размеру'
    : hasOwnBar(pane)
      ? 'Развернуть на весь холст'
      : 'Развернуть на весь холст (остальные окна остаются под ним)'
  return (
    <PaneCard
      ref={element}
      workspaceId={workspaceId}
      pane={pane}
      root={root}
      active={active}
      marks={['pane-window', maximized && 'max', over && 'drop']}
      onFocus={focus}
      listeners={{ onPointerDown: unlessCloses(focus), ...drop }}
      onGripPress={focus}
      onArrow={onArrow}
      onBarPointerDown={startMove}
      note={pane.agent === 'files' && <PaneFolder pane={pane} root={root} />}
      entries={() => [mainCanvasItem(workspaceId, paneId)]}
      adds
      tools={
        <>
          {canMaximize && (
            <IconButton
              className="pane-maximize"
              icon={maximized ? 'restore' : 'maximize'}
              label={sizeHint}
              aria-label={maximized ? 'Вернуть размер' : 'Развернуть панель'}
              pressed={maximized}
              onClick={() => useStore.getState().toggleMaximizedPane(workspaceId, paneId)}
            />
          )}
          <CloseButton label="Закрыть панель" onClick={() => closePane(workspaceId, paneId)} />
        </>
      }
      terminal={{ bubble }}
    >
      {handles}
    </PaneCard>
  )
})
