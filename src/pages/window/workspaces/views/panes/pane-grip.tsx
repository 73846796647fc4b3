import type { KeyboardEvent } from 'react'
import { Icon } from '#pages/kit/icons'
import { isPopoutWindow, knows } from '#pages/kit/system'
import { tip } from '#pages/kit/ui'
import type { Side } from '#pages/model/layout'
import { kindOf } from '#pages/model/panes'
import { type AgentStatus, harnessOf } from '#shared/programs/harness'
import type { Pane } from '#shared/window/state'
import { endPaneDrag, writePaneDrag } from '../drag/payload.ts'

const STATUS_TITLES: Record<AgentStatus, string> = {
  working: 'Агент работает',
  waiting: 'Агент ждёт ответа/разрешения',
  idle: 'Агент закончил — можно смотреть результат',
}

const dragHint = (pane: Pane): string =>
  [
    harnessOf(pane) && knows('sessionTransfer') && 'Перетащите на другой терминал — там откроется копия этой беседы.',
    // A window of its own has no sidebar.
    !isPopoutWindow() && 'Перетащите на «Главный холст» в сайдбаре — панель встанет на холст.',
  ]
    .filter(Boolean)
    .join('\n')

const ARROWS: Partial<Record<string, Side>> = {
  ArrowLeft: 'left',
  ArrowRight: 'right',
  ArrowUp: 'top',
  ArrowDown: 'bottom',
}

interface PaneGripProps {
  workspaceId: string
  pane: Pane
  status: AgentStatus | undefined
  /** Takes the press, which then goes no further. */
  onPress?(): void
  /** The keyboard's way to move the pane; with Shift, to resize it. */
  onArrow?(side: Side, resize: boolean): void
}

/** A pane's status and program, and the handle by which it is dragged. */
export function PaneGrip({ workspaceId, pane, status, onPress, onArrow }: PaneGripProps) {
  const { label, icon, color, fixed } = kindOf(pane)
  const text = [status && STATUS_TITLES[status], (!fixed && dragHint(pane)) || label].filter(Boolean).join('\n')

  function onKeyDown(event: KeyboardEvent) {
    const side = ARROWS[event.key]
    if (!side || !onArrow) return
    event.preventDefault()
    onArrow(side, event.shiftKey)
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: browsers start no drag on a button
    <span
      className="pane-grip"
      role="button"
      tabIndex={0}
      aria-label={`${label}${status ? `: ${STATUS_TITLES[status]}` : ''}. Стрелки перемещают панель`}
      draggable={!fixed}
      {...tip(text)}
      onPointerDown={(event) => {
        if (!onPress) return
        event.stopPropagation()
        onPress()
      }}
      onDragStart={(event) => {
        event.stopPropagation()
        writePaneDrag(event.dataTransfer, { workspaceId, paneId: pane.id })
      }}
      onDragEnd={endPaneDrag}
      onKeyDown={onKeyDown}
    >
      {status && <span className={`pane-dot ${status}`} />}
      <Icon name={icon} size={13} style={{ color }} />
    </span>
  )
}
