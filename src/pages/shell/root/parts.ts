import { ErrorBoundary, gotoPane } from '#pages/workspaces/chrome'
import { initAttention, MainCanvasView } from '#pages/workspaces/views'
import type { PagePart } from './page-part.ts'

/** Everything that the page consists of, a row for each subsystem: what has no row has no place in the page. */
export const PARTS: readonly PagePart[] = [
  // Workspaces
  {
    screens: { canvas: MainCanvasView },
    watchers: [initAttention],
    views: { ErrorBoundary, gotoPane },
  },
]
