import type { ComponentProps } from 'react'
import { Icon } from '#pages/kit/icons'
import { kindOf } from '#pages/model/panes'
import type { Pane, Workspace } from '#shared/window/state'
import './marks.css'

/** The sign of the pane's kind, in its colour. */
export function PaneGlyph({ pane, ...rest }: { pane: Pane } & ComponentProps<'span'>) {
  const { icon, color } = kindOf(pane)
  return (
    <span className="pane-mark" style={{ color }} {...rest}>
      <Icon name={icon} />
    </span>
  )
}

export const WorkspaceDot = ({ workspace }: { workspace: Workspace }) => (
  <span className="workspace-mark" style={{ background: workspace.color }} />
)
