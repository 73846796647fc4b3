import { Icon } from '#pages/kit/icons'
import { isPopoutWindow } from '#pages/kit/system'
import { Button, tip } from '#pages/kit/ui'
import { kindOf } from '#pages/model/panes'
import { useStore } from '#pages/model/workspaces'
import { navigateToTarget, type Target } from './navigate.ts'

/** Where a step was done; nothing once that is gone. */
export function TargetChip({ target }: { target: Target }) {
  const workspaces = useStore((state) => state.workspaces)
  const pane = workspaces.flatMap(({ panes }) => panes).find(({ id }) => id === target.paneId)
  const workspace = workspaces.find(({ id }) => id === target.workspaceId)
  const label = pane?.title || workspace?.name
  if (!label) return null
  const popout = isPopoutWindow()
  const { icon, color } = pane?.title ? kindOf(pane) : ({ icon: 'grid', color: 'var(--accent)' } as const)
  return (
    <Button
      kind="quiet"
      size="small"
      className="yelt-target"
      disabled={popout}
      onClick={(event) => {
        event.stopPropagation()
        navigateToTarget(target)
      }}
      {...tip(popout ? label : `Показать: ${label}`)}
    >
      <span style={{ color }}>
        <Icon name={icon} size={12} />
      </span>
      <span className="yelt-target-label">{label}</span>
      {!popout && <Icon name="arrow-right" size={12} />}
    </Button>
  )
}
