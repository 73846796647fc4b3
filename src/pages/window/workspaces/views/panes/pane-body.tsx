import type { ComponentType } from 'react'
import { ErrorBoundary } from '#pages/kit/ui'
import { kindOf } from '#pages/model/panes'
import { type PaneBodyProps, usePage } from '#pages/model/parts'
import { type BubbleRule, TerminalSlot } from '#pages/programs/terminal'
import { type FixedKind, isTerminalKind } from '#shared/window/state'

/** How a place takes part in a terminal that it shows. */
export interface PaneBodyPlace {
  /** Of several places that show one terminal, the one with the highest number gets it. */
  priority?: number
  /** What the frame hears of events in its terminal, which is drawn elsewhere. */
  bubble?: BubbleRule[]
}

export function PaneBody({ priority, bubble, ...props }: PaneBodyProps & PaneBodyPlace) {
  const { pane, root, workspaceId, active, onFocus } = props
  const { paneBodies } = usePage()
  // A pane that a newer version made may have none here.
  const Body: ComponentType<PaneBodyProps> | undefined = paneBodies[pane.agent as FixedKind]
  return (
    <div className="pane-body">
      <ErrorBoundary>
        {isTerminalKind(pane.agent) ? (
          <TerminalSlot
            pane={pane}
            cwd={root}
            workspaceId={workspaceId}
            active={active}
            onFocus={onFocus}
            priority={priority}
            bubble={bubble}
          />
        ) : Body ? (
          <Body {...props} root={pane.cwd ?? root} />
        ) : (
          <p className="pane-absent">Панель «{kindOf(pane).label}» в этой версии не открывается.</p>
        )}
      </ErrorBoundary>
    </div>
  )
}
