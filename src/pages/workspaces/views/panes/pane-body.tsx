import { ErrorBoundary } from '#pages/kit/ui'
import { kindOf, paneBody } from '#pages/model/panes'
import { type PaneBodyProps, usePage } from '#pages/model/parts'
import { type BubbleRule, TerminalSlot } from '#pages/terminal'
import { isTerminalKind } from '#shared/state'

/** How a place takes part in a terminal that it shows. */
export interface PaneBodyPlace {
  /** Of several places that show one terminal, the one with the highest number gets it. */
  priority?: number
  /** What the frame hears of events in its terminal, which is drawn elsewhere. */
  bubble?: BubbleRule[]
}

export function PaneBody({ priority, bubble, ...props }: PaneBodyProps & PaneBodyPlace) {
  const { pane, root, workspaceId, active, onFocus } = props
  const Body = paneBody(usePage(), pane.agent)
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
