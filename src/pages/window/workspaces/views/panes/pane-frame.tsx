import { type DragEvent, memo, useCallback, useMemo } from 'react'
import { Icon } from '#pages/kit/icons'
import { tip } from '#pages/kit/ui'
import type { DropPlace } from '#pages/model/layout'
import { kindOf } from '#pages/model/panes'
import { usePane, useStore } from '#pages/model/workspaces'
import { usePaneDropTarget } from '../drag/drop-target.ts'
import { endPaneDrag, type PaneRef, writePaneDrag } from '../drag/payload.ts'
import { closePane, mainCanvasItem, movePaneTo, splitItems } from './actions.ts'
import { dragUnlessOwnPress, unlessCloses } from './own-press.ts'
import { PaneCard, PaneStatusWord } from './pane-card.tsx'
import { CloseButton, PaneFolder } from './pane-head.tsx'
import { usePanePlace } from './use-pane-place.ts'

interface PaneFrameProps {
  workspaceId: string
  paneId: string
}

/** The card of a pane in a split. */
export const PaneFrame = memo(function PaneFrame({ workspaceId, paneId }: PaneFrameProps) {
  const pane = usePane(workspaceId, paneId)
  const { root, active, maximized, canMaximize } = usePanePlace(workspaceId, paneId)

  const focus = useCallback(() => useStore.getState().setActivePane(workspaceId, paneId), [workspaceId, paneId])
  const move = useCallback(
    (source: PaneRef, place: DropPlace) => useStore.getState().movePane(workspaceId, source.paneId, paneId, place),
    [workspaceId, paneId],
  )
  const { over, props: drop } = usePaneDropTarget(workspaceId, pane, move)
  const bubble = useMemo(
    () => [{ closest: '[data-pane-id]', handlers: { onMouseDown: focus, ...drop } }],
    [focus, drop],
  )
  if (!pane) return <div className="pane-frame" data-pane-id={paneId} />

  const toggleSize = (): void => useStore.getState().toggleMaximizedPane(workspaceId, paneId)

  const look = maximized
    ? { className: 'ui-button ui-plain pane-restore', ...tip('Вернуть раскладку: показать соседние панели') }
    : {
        className: 'ui-icon-button pane-maximize',
        'aria-label': 'Развернуть панель',
        ...tip('Развернуть на весь воркспейс (соседние панели спрячутся, ничего не закрывается)'),
      }
  // One element in both states: the focus would go with the other.
  const size = (maximized || canMaximize) && (
    <button type="button" onClick={toggleSize} {...look}>
      <Icon name={maximized ? 'restore' : 'maximize'} />
      {maximized && 'Вернуть раскладку'}
    </button>
  )

  function onHeadDragStart(event: DragEvent) {
    const stays = !pane || kindOf(pane).fixed || pane.agent === 'files'
    if (stays) event.preventDefault()
    else writePaneDrag(event.dataTransfer, { workspaceId, paneId })
  }

  return (
    <PaneCard
      workspaceId={workspaceId}
      pane={pane}
      root={root}
      active={active}
      marks={[maximized && 'max', over && 'drop']}
      onFocus={focus}
      listeners={{ onMouseDown: unlessCloses(focus), ...drop }}
      onArrow={(to) => movePaneTo(workspaceId, paneId, to)}
      bar={{ ...dragUnlessOwnPress(), onDragStart: onHeadDragStart, onDragEnd: endPaneDrag }}
      note={
        <>
          <PaneStatusWord pane={pane} />
          {pane.agent === 'files' && <PaneFolder pane={pane} root={root} />}
        </>
      }
      entries={() => [mainCanvasItem(workspaceId, paneId), ...(maximized ? [] : splitItems(workspaceId, paneId))]}
      adds
      tools={
        <>
          {size}
          <CloseButton label="Закрыть панель" onClick={() => closePane(workspaceId, paneId)} />
        </>
      }
      terminal={{ bubble }}
    />
  )
})
