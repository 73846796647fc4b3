import { memo, type PointerEvent, useCallback, useMemo, useRef } from 'react'
import { IconButton } from '#pages/shell/ui'
import type { AreaBounds } from '../../layout/index.ts'
import { usePane, useStore } from '../../store/index.ts'
import { around } from '../around.ts'
import { usePaneDropTarget } from '../drag/drop-target.ts'
import { isNative, PANE_KINDS, paneBody } from '../pane-kinds.ts'
import { closePane, mainCanvasItem, paneEntries } from '../panes/actions.ts'
import { AddPaneButton } from '../panes/add-pane-button.tsx'
import { PaneBody } from '../panes/pane-body.tsx'
import { PaneGrip } from '../panes/pane-grip.tsx'
import { CloseButton, PaneFolder, PaneHead } from '../panes/pane-head.tsx'
import { usePanePlace } from '../panes/use-pane-place.ts'
import { useFloatingWindow } from './floating-window.tsx'
import { FALLBACK_GEOM, shownGeom } from './shown-geom.ts'
import '../panes/panes.css'

/** Presses on these do what they say and move no window. */
const OWN_PRESS = 'button, input'

export const pressMovesWindow = ({ target }: PointerEvent): boolean =>
  target instanceof Element && !target.closest(OWN_PRESS)

interface PaneWindowProps {
  workspaceId: string
  paneId: string
  bounds: AreaBounds | undefined
}

export const PaneWindow = memo(function PaneWindow({ workspaceId, paneId, bounds }: PaneWindowProps) {
  const pane = usePane(workspaceId, paneId)
  const { root, active, maximized, canMaximize } = usePanePlace(workspaceId, paneId)
  const status = around.usePaneStatus(paneId)
  const touched = around.usePaneTouched(paneId)
  const element = useRef<HTMLElement>(null)

  const focus = useCallback(() => {
    useStore.getState().bringToFront(workspaceId, paneId)
    useStore.getState().setActivePane(workspaceId, paneId)
  }, [workspaceId, paneId])
  const { over, props: drop } = usePaneDropTarget(workspaceId, pane)
  const bubble = useMemo(
    () => [{ closest: '[data-pane-id]', handlers: { onPointerDown: focus, ...drop } }],
    [focus, drop],
  )
  const { startMove, onArrow, handles } = useFloatingWindow(element, {
    paneId,
    geom: shownGeom(pane?.geom ?? FALLBACK_GEOM, bounds),
    fills: maximized,
    native: !!pane && isNative(pane),
    onFocus: focus,
    onCommit: (geom) => useStore.getState().setPaneGeom(workspaceId, paneId, geom),
    onEnd: () => useStore.getState().persist(),
  })
  if (!pane) return null

  const ownBar = PANE_KINDS[pane.agent].ownBar && paneBody(pane.agent) !== undefined
  const sizeHint = maximized
    ? 'Вернуть окно к прежнему размеру'
    : ownBar
      ? 'Развернуть на весь холст'
      : 'Развернуть на весь холст (остальные окна остаются под ним)'
  const tools = (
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
  )

  const marks = [
    'pane-frame pane-window',
    active && 'active',
    status && `status-${status}`,
    maximized && 'max',
    over && 'drop',
    touched && 'yelt-touch',
  ]
  return (
    <section
      ref={element}
      className={marks.filter(Boolean).join(' ')}
      data-pane-id={paneId}
      aria-label={pane.title}
      onPointerDown={focus}
      {...drop}
    >
      {!ownBar && (
        <PaneHead
          workspaceId={workspaceId}
          pane={pane}
          status={status}
          note={pane.agent === 'files' && <PaneFolder pane={pane} root={root} />}
          menu={() => paneEntries(workspaceId, pane, [mainCanvasItem(workspaceId, paneId)])}
          onGripPress={focus}
          onArrow={onArrow}
          onPointerDown={(event) => pressMovesWindow(event) && startMove(event)}
        >
          <AddPaneButton workspaceId={workspaceId} />
          {tools}
        </PaneHead>
      )}
      <PaneBody
        pane={pane}
        workspaceId={workspaceId}
        root={root}
        active={active}
        onFocus={focus}
        bubble={bubble}
        lead={
          ownBar && <PaneGrip workspaceId={workspaceId} pane={pane} status={status} onPress={focus} onArrow={onArrow} />
        }
        trail={ownBar && tools}
        paneMenu={ownBar ? [mainCanvasItem(workspaceId, paneId)] : undefined}
        onBarPointerDown={startMove}
      />
      {handles}
    </section>
  )
})
