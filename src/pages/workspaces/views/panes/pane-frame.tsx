import { type DragEvent, memo, useCallback, useMemo } from 'react'
import { Button, IconButton, tip } from '#pages/shell/ui'
import type { Side } from '../../layout/index.ts'
import { usePane, useStore } from '../../store/index.ts'
import { around } from '../around.ts'
import { usePaneDropTarget } from '../drag/drop-target.ts'
import { endPaneDrag, type PaneRef, writePaneDrag } from '../drag/payload.ts'
import { PANE_KINDS, paneBody } from '../pane-kinds.ts'
import { closePane, mainCanvasItem, movePaneTo, paneEntries, splitItems } from './actions.ts'
import { AddPaneButton } from './add-pane-button.tsx'
import { PaneBody } from './pane-body.tsx'
import { PaneGrip } from './pane-grip.tsx'
import { CloseButton, PaneFolder, PaneHead } from './pane-head.tsx'
import { usePanePlace } from './use-pane-place.ts'
import './panes.css'

const STATUS_WORDS = { working: 'работает', waiting: 'ждёт вас' } as const

/** Drags that begin on these belong to them. */
const OWN_PRESS = 'button, input, textarea'

interface PaneFrameProps {
  workspaceId: string
  paneId: string
}

/** The card of a pane in a split. */
export const PaneFrame = memo(function PaneFrame({ workspaceId, paneId }: PaneFrameProps) {
  const pane = usePane(workspaceId, paneId)
  const { root, active, maximized, canMaximize } = usePanePlace(workspaceId, paneId)
  const status = around.usePaneStatus(paneId)
  const touched = around.usePaneTouched(paneId)

  const focus = useCallback(() => useStore.getState().setActivePane(workspaceId, paneId), [workspaceId, paneId])
  const move = useCallback(
    (source: PaneRef, side: Side) => useStore.getState().movePane(workspaceId, source.paneId, paneId, side),
    [workspaceId, paneId],
  )
  const { over, side, props: drop } = usePaneDropTarget(workspaceId, pane, move)
  const bubble = useMemo(
    () => [{ closest: '[data-pane-id]', handlers: { onMouseDown: focus, ...drop } }],
    [focus, drop],
  )
  if (!pane) return <div className="pane-frame" data-pane-id={paneId} />

  const kind = PANE_KINDS[pane.agent]
  const ownBar = kind.ownBar && paneBody(pane.agent) !== undefined
  const toggleSize = (): void => useStore.getState().toggleMaximizedPane(workspaceId, paneId)
  const entries = () => [mainCanvasItem(workspaceId, paneId), ...(maximized ? [] : splitItems(workspaceId, paneId))]
  const onArrow = (to: Side): void => movePaneTo(workspaceId, paneId, to)

  const size = maximized ? (
    <Button
      className="pane-restore"
      icon="restore"
      onClick={toggleSize}
      {...tip('Вернуть раскладку: показать соседние панели')}
    >
      Вернуть раскладку
    </Button>
  ) : (
    canMaximize && (
      <IconButton
        className="pane-maximize"
        icon="maximize"
        label="Развернуть на весь воркспейс (соседние панели спрячутся, ничего не закрывается)"
        aria-label="Развернуть панель"
        onClick={toggleSize}
      />
    )
  )
  const close = <CloseButton label="Закрыть панель" onClick={() => closePane(workspaceId, paneId)} />

  function onHeadDragStart(event: DragEvent) {
    const own = event.target instanceof Element && event.target.closest(OWN_PRESS)
    if (own || kind.fixed || pane?.agent === 'files') event.preventDefault()
    else writePaneDrag(event.dataTransfer, { workspaceId, paneId })
  }

  const marks = [
    'pane-frame',
    active && 'active',
    status && `status-${status}`,
    maximized && 'max',
    over && (side ? `drop-${side}` : 'drop'),
    touched && 'yelt-touch',
  ]
  return (
    <section
      className={marks.filter(Boolean).join(' ')}
      data-pane-id={paneId}
      aria-label={pane.title}
      onMouseDown={focus}
      {...drop}
    >
      {!ownBar && (
        <PaneHead
          workspaceId={workspaceId}
          pane={pane}
          status={status}
          onArrow={onArrow}
          note={
            <>
              {status && status !== 'idle' && <span className={`pane-status ${status}`}>{STATUS_WORDS[status]}</span>}
              {pane.agent === 'files' && <PaneFolder pane={pane} root={root} />}
            </>
          }
          menu={() => paneEntries(workspaceId, pane, entries())}
          draggable
          onDragStart={onHeadDragStart}
          onDragEnd={endPaneDrag}
        >
          <AddPaneButton workspaceId={workspaceId} />
          {size}
          {close}
        </PaneHead>
      )}
      <PaneBody
        pane={pane}
        workspaceId={workspaceId}
        root={root}
        active={active}
        onFocus={focus}
        bubble={bubble}
        lead={ownBar && <PaneGrip workspaceId={workspaceId} pane={pane} status={status} onArrow={onArrow} />}
        trail={
          ownBar && (
            <>
              {size}
              {close}
            </>
          )
        }
        paneMenu={ownBar ? entries() : undefined}
      />
    </section>
  )
})
