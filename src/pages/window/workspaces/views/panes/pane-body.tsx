import { type ComponentType, type FocusEvent, type SyntheticEvent, useEffect, useRef } from 'react'
import { enterHome, yieldingBar } from '#pages/kit/keyboard'
import { ErrorBoundary } from '#pages/kit/ui'
import { isNative, kindOf, useWorkspaceVisible } from '#pages/model/panes'
import { type PaneBodyProps, usePage } from '#pages/model/parts'
import { type BubbleRule, TerminalSlot } from '#pages/programs/terminal'
import { type FixedKind, isTerminalKind } from '#shared/window/state'
import { isField, noteField, resumeField } from './last-fields.ts'

/** How a place takes part in a terminal that it shows. */
export interface PaneBodyPlace {
  /** Of several places that show one terminal, the one with the highest number gets it. */
  priority?: number
  /** What the frame hears of events in its terminal, which is drawn elsewhere. */
  bubble?: BubbleRule[]
}

/** The first of the places that can still take the keyboard: a button may be gone, or disabled while its work is done. */
const placeFor = (body: Element | null, ...last: (HTMLElement | undefined)[]): HTMLElement | null | undefined =>
  last.find((place) => place?.isConnected && !place.matches(':disabled')) ??
  body?.querySelector<HTMLElement>('[data-takes-letters]')

function write(place: HTMLElement | null | undefined, letter: string): void {
  place?.focus({ preventScroll: true })
  // Only a field gets the letter with the focus.
  if (!place || isField(place)) return
  place.dispatchEvent(new KeyboardEvent('keydown', { key: letter, bubbles: true, cancelable: true }))
}

/** The keyboard comes back to where it was in the pane. Terminals and web pages see to that themselves. */
function useLastFocus({ pane, active }: PaneBodyProps) {
  const body = useRef<HTMLDivElement>(null)
  const last = useRef<HTMLElement>(undefined)
  const lastField = useRef<HTMLElement>(undefined)
  const takes = active && !isTerminalKind(pane.agent) && !isNative(pane)
  const shown = useWorkspaceVisible()
  useEffect(() => {
    if (takes && shown && body.current && !last.current) return resumeField(pane.id, body.current)
  }, [takes, shown, pane.id])
  useEffect(() => {
    if (!takes || !shown) return
    const own = body.current
    return enterHome({
      paneId: pane.id,
      body: own,
      focus(letter) {
        const place = placeFor(own, last.current, lastField.current)
        if (letter && place?.matches('button, [data-takes-letters]')) write(placeFor(own, lastField.current), letter)
        else place?.focus({ preventScroll: true })
      },
      write: (letter) => write(placeFor(own, lastField.current), letter),
    })
  }, [takes, shown, pane.id])
  const onFocus = ({ target }: FocusEvent<HTMLElement>) => {
    // Also heard of the pane's menus and dialogs, which lie elsewhere and go.
    if (!body.current?.contains(target)) return
    // A press on such a bar does its work, and the keyboard goes back to where it was.
    if (body.current.contains(yieldingBar(target))) return
    last.current = target
    if (!isField(target)) return
    lastField.current = target
    noteField(pane.id, target)
  }
  const onSelect = ({ target }: SyntheticEvent<HTMLElement>) => noteField(pane.id, target as HTMLElement)
  return { ref: body, onFocus, onSelect }
}

export function PaneBody({ priority, bubble, ...props }: PaneBodyProps & PaneBodyPlace) {
  const { pane, root, workspaceId, active, onFocus } = props
  const { paneBodies } = usePage()
  // A pane that a newer version made may have none here.
  const Body: ComponentType<PaneBodyProps> | undefined = paneBodies[pane.agent as FixedKind]
  return (
    <div className="pane-body" {...useLastFocus(props)}>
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
