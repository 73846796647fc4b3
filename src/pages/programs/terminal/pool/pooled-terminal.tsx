import { memo, type SyntheticEvent, useMemo } from 'react'
import { ErrorBoundary } from '#pages/kit/ui'
import { WorkspaceVisibility } from '#pages/model/panes'
import { usePaneAlphaKey } from '#pages/model/settings'
import { TerminalPane } from '../pane/terminal-pane.tsx'
import { BUBBLE_EVENTS, type BubbleEvent, bubble } from './bubble.ts'
import { terminalPool } from './hosts.ts'
import type { PaneSlotProps } from './pool.ts'

function forward(paneId: string, name: BubbleEvent, event: SyntheticEvent): void {
  const owner = terminalPool.owner(paneId)
  if (owner) bubble(owner.bubble, owner.element, name, event)
}

/** One live terminal; it re-renders only when the props of its owner's claim have changed. */
export const PooledTerminal = memo(function PooledTerminal({
  paneId,
  props,
}: {
  paneId: string
  props: PaneSlotProps
}) {
  const { visible, ...pane } = props
  const handlers = useMemo(
    () =>
      Object.fromEntries(BUBBLE_EVENTS.map((name) => [name, (event: SyntheticEvent) => forward(paneId, name, event)])),
    [paneId],
  )
  return (
    <WorkspaceVisibility value={visible}>
      <div className="terminal-pool-bridge" {...handlers}>
        <ErrorBoundary>
          <TerminalPane key={usePaneAlphaKey()} {...pane} onFocus={() => terminalPool.owner(paneId)?.onFocus()} />
        </ErrorBoundary>
      </div>
    </WorkspaceVisibility>
  )
})
