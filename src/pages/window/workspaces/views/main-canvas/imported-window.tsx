import { memo, useCallback, useMemo, useRef } from 'react'
import { Icon } from '#pages/kit/icons'
import { record } from '#pages/kit/system'
import { tip } from '#pages/kit/ui'
import { hasOwnBar, isNative } from '#pages/model/panes'
import { gotoPane, noteAgentPane, usePane, useStore } from '#pages/model/workspaces'
import type { PaneGeom } from '#shared/window/state'
import { useFloatingWindow } from '../canvas/floating-window.tsx'
import { unlessCloses } from '../panes/own-press.ts'
import { PaneCard } from '../panes/pane-card.tsx'
import { CloseButton } from '../panes/pane-head.tsx'
import type { AreaDrop } from './area-drop.ts'
import { focusOnCanvas } from './focus.ts'

interface ImportedWindowProps {
  workspaceId: string
  paneId: string
  geom: PaneGeom
  active: boolean
  /** The z of the window in front. */
  topZ: number
  areaDrop: AreaDrop
  /** In a cell, which it fills. */
  split?: boolean
  /** Chosen by auto mode. */
  auto?: boolean
}

/** The terminal goes to the main canvas while its workspace shows it too. */
const MAIN_CANVAS_PRIORITY = 1

/** A pane of some workspace on the main canvas. */
export const ImportedWindow = memo(function ImportedWindow({
  workspaceId,
  paneId,
  geom,
  active,
  topZ,
  areaDrop,
  split = false,
  auto = false,
}: ImportedWindowProps) {
  const pane = usePane(workspaceId, paneId)
  const workspaceName = useStore(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId)?.name ?? '')
  const root = useStore(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId)?.root ?? '')
  const element = useRef<HTMLElement>(null)

  const covered = geom.z < topZ
  const focus = useCallback(() => {
    const { bringMainItemToFront, markPaneUsed } = useStore.getState()
    if (covered) bringMainItemToFront(paneId)
    markPaneUsed(paneId)
    noteAgentPane(workspaceId, pane)
    focusOnCanvas(paneId)
  }, [workspaceId, paneId, pane, covered])
  const bubble = useMemo(
    () => [
      { closest: '[data-pane-id]', handlers: { onPointerDown: focus } },
      { closest: '.terminals-area', handlers: areaDrop },
    ],
    [focus, areaDrop],
  )
  const { startMove, onArrow, handles } = useFloatingWindow(element, {
    geom,
    fills: split,
    native: !!pane && isNative(pane),
    onFocus: focus,
    onCommit: (next) => useStore.getState().setMainItemGeom(paneId, next),
    onEnd() {
      useStore.getState().persist()
      record('main_item_geom_changed')
    },
  })
  if (!pane) return null

  const openWorkspace = (): void => gotoPane(workspaceId, paneId)
  const openLabel = `Открыть воркспейс «${workspaceName}»`
  const ownBar = hasOwnBar(pane)
  const stays = ownBar ? 'панель остаётся в воркспейсе' : 'терминал и процесс остаются в воркспейсе'
  const untilUsed = 'Убрать с холста, пока снова не воспользуетесь панелью'
  return (
    <PaneCard
      ref={element}
      workspaceId={workspaceId}
      pane={pane}
      root={root}
      active={active}
      mirror
      marks={[!split && 'pane-window']}
      onFocus={focus}
      listeners={{ onPointerDown: unlessCloses(focus) }}
      onGripPress={focus}
      onArrow={split ? undefined : onArrow}
      onBarPointerDown={split ? undefined : startMove}
      note={
        (auto || pane.agent === 'files') && (
          <button type="button" className="pane-note pane-origin" onClick={openWorkspace} {...tip(openLabel)}>
            <Icon name="folder" size={12} />
            <span>{workspaceName}</span>
          </button>
        )
      }
      entries={() => [
        { label: ownBar ? openLabel : 'Открыть воркспейс', tooltip: openLabel, icon: 'folder', run: openWorkspace },
      ]}
      tools={
        <CloseButton
          label="Убрать с холста"
          hint={auto ? `${untilUsed}${ownBar ? '' : ' (процесс остаётся в воркспейсе)'}` : `Убрать с холста (${stays})`}
          onClick={() => {
            const { hideFromMainCanvasAuto, removeFromMainCanvas } = useStore.getState()
            if (auto) hideFromMainCanvasAuto(paneId)
            else removeFromMainCanvas(paneId)
          }}
        />
      }
      terminal={{ priority: MAIN_CANVAS_PRIORITY, bubble }}
    >
      {handles}
    </PaneCard>
  )
})
