import type { ComponentProps, PointerEvent, ReactNode, Ref } from 'react'
import { isForPane, YIELDS_KEYBOARD } from '#pages/kit/keyboard'
import type { MenuItem } from '#pages/kit/ui'
import type { Side } from '#pages/model/layout'
import { useTouchedPane } from '#pages/model/pane-runtime'
import { hasOwnBar } from '#pages/model/panes'
import { type PaneBodyProps, usePage } from '#pages/model/parts'
import { usePaneStatus } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { PaneAddButton } from '#pages/programs/harness'
import { isTerminalKind, type Pane } from '#shared/window/state'
import { paneEntries } from './actions.ts'
import { isOwnPress } from './own-press.ts'
import { PaneBody, type PaneBodyPlace } from './pane-body.tsx'
import { PaneGrip } from './pane-grip.tsx'
import { PaneHead } from './pane-head.tsx'
import './panes.css'

interface PaneCardProps extends Pick<PaneBodyProps, 'workspaceId' | 'pane' | 'root' | 'active' | 'mirror'> {
  ref?: Ref<HTMLElement>
  /** Classes for the state of the place that shows the pane. */
  marks: readonly (string | false | undefined)[]
  onFocus(): void
  /** What the frame itself listens to. */
  listeners: ComponentProps<'section'>
  onGripPress?(): void
  onArrow?(side: Side, resize: boolean): void
  /** A press beside the controls of the pane's bar. */
  onBarPointerDown?(event: PointerEvent): void
  /** The bar as something to be dragged; for panes whose bar is ours. */
  bar?: ComponentProps<'header'>
  note?: ReactNode
  /** The place's own entries in the pane's menu. */
  entries(): readonly MenuItem[]
  /** Whether further panes can be added from here. */
  adds?: boolean
  tools: ReactNode
  terminal: PaneBodyPlace
  children?: ReactNode
}

/** A pane with its bar, the same wherever it is shown. */
export function PaneCard({
  ref,
  marks,
  onFocus,
  listeners,
  onGripPress,
  onArrow,
  onBarPointerDown,
  bar,
  note,
  entries,
  adds = false,
  tools,
  terminal,
  children,
  ...shown
}: PaneCardProps) {
  const { workspaceId, pane, active } = shown
  const status = usePaneStatus(pane.id)
  const touched = useTouchedPane(({ paneId }) => paneId === pane.id)
  const page = usePage()
  const ownBar = hasOwnBar(pane)
  const classes = [
    'pane-frame',
    isTerminalKind(pane.agent) && 'holds-terminal',
    active && 'active',
    status && `status-${status}`,
    touched && 'touched',
    ...marks,
  ]
  return (
    <section
      ref={ref}
      className={classes.filter(Boolean).join(' ')}
      data-pane-id={pane.id}
      aria-label={pane.title}
      {...YIELDS_KEYBOARD}
      // Keys may have led to the bar of another pane than the active one.
      onKeyDown={({ nativeEvent }) => !active && isForPane(nativeEvent) && onFocus()}
      {...listeners}
    >
      {!ownBar && (
        <PaneHead
          workspaceId={workspaceId}
          pane={pane}
          status={status}
          note={note}
          menu={() => paneEntries(page, workspaceId, pane, entries())}
          onGripPress={onGripPress}
          onArrow={onArrow}
          onPointerDown={(event) => !isOwnPress(event) && onBarPointerDown?.(event)}
          {...bar}
        >
          {adds && <AddBeside workspaceId={workspaceId} />}
          {tools}
        </PaneHead>
      )}
      <PaneBody
        {...shown}
        {...terminal}
        onFocus={onFocus}
        lead={
          ownBar && (
            <PaneGrip workspaceId={workspaceId} pane={pane} status={status} onPress={onGripPress} onArrow={onArrow} />
          )
        }
        trail={ownBar && tools}
        paneMenu={ownBar ? entries() : undefined}
        onBarPointerDown={onBarPointerDown}
      />
      {children}
    </section>
  )
}

function AddBeside({ workspaceId }: { workspaceId: string }) {
  const workspace = useStore(({ workspaces }) => workspaces.find(({ id }) => id === workspaceId))
  return workspace && <PaneAddButton workspace={workspace} className="pane-add" />
}

const STATUS_WORDS = { working: 'работает', waiting: 'ждёт вас' } as const

/** What the pane's agent does, in a word; nothing while it rests. */
export function PaneStatusWord({ pane }: { pane: Pane }) {
  const status = usePaneStatus(pane.id)
  return status && status !== 'idle' && <span className={`pane-status ${status}`}>{STATUS_WORDS[status]}</span>
}
