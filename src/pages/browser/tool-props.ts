import type { BrowserPaneState } from '#shared/browser'

/** Of a view that the pane's "⋯" menu opens. */
export interface PaneToolProps {
  state: BrowserPaneState
  /** The project's folder; empty for a workspace without one. */
  root: string
  onClose(): void
}
