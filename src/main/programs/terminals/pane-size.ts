import type { Events } from '#shared/base'
import type { PtyBackend } from './backend.ts'
import type { PaneSize, TerminalEvents } from './events.ts'
import type { ScrollbackMirror } from './mirror.ts'
import type { PaneOutput } from './pane-output.ts'

export interface PaneSizeDeps {
  backend(): PtyBackend
  mirror: ScrollbackMirror
  output: PaneOutput
  events: Events<TerminalEvents>
}

/** Gives a pane's program the size that its view has measured. */
export function resizePane({ backend, mirror, output, events }: PaneSizeDeps, paneId: string, size: PaneSize): void {
  const { cols, rows } = size
  events.emit('measured', paneId, { cols, rows })
  const redraws = output.kindOf(paneId) === 'claude' && backend().has(paneId)
  mirror.resize(paneId, cols, rows, redraws)
  backend().resize(paneId, cols, rows)
}
