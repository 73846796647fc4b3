import { type AreaBounds, usable } from './metrics.ts'

/** What surrounds the layout area in a window whose area can't be measured: sidebar and margins, title bar. */
const AROUND_W = 274
const AROUND_H = 54
const LEAST_W = 320
const LEAST_H = 240

/** The last real size of each workspace's area: a hidden workspace measures 0 × 0 but is laid out all the same. */
const lastBounds = new Map<string, AreaBounds>()

export const boundsOf = (element: Element | null | undefined): AreaBounds | undefined =>
  element ? { width: element.clientWidth, height: element.clientHeight } : undefined

export function rememberAreaBounds(workspaceId: string, b: AreaBounds): void {
  if (usable(b)) lastBounds.set(workspaceId, b)
}

function firstVisible(selector: string, accepts: (element: HTMLElement) => boolean = () => true) {
  if (typeof document === 'undefined') return undefined
  for (const element of document.querySelectorAll<HTMLElement>(selector)) {
    const b = accepts(element) ? boundsOf(element) : undefined
    if (usable(b)) return b
  }
  return undefined
}

/** The size on screen of a workspace's area, or of the main canvas when no workspace is named. */
export function canvasPlacementBounds(workspaceId?: string): AreaBounds | undefined {
  if (!workspaceId) return firstVisible('[data-main-canvas]')
  const b = firstVisible(
    '[data-canvas-workspace], [data-workspace-area]',
    ({ dataset }) => dataset.canvasWorkspace === workspaceId || dataset.workspaceArea === workspaceId,
  )
  if (b) rememberAreaBounds(workspaceId, b)
  return b
}

function estimate(): AreaBounds | undefined {
  if (typeof window === 'undefined') return undefined
  const { innerWidth: width, innerHeight: height } = window
  if (!(width > 0 && height > 0 && Number.isFinite(width) && Number.isFinite(height))) return undefined
  return { width: Math.max(LEAST_W, width - AROUND_W), height: Math.max(LEAST_H, height - AROUND_H) }
}

/** The size to lay a workspace out for: on screen, else its last one, else that of any area, else a guess. */
export const areaBounds = (workspaceId?: string): AreaBounds | undefined =>
  (workspaceId ? (canvasPlacementBounds(workspaceId) ?? lastBounds.get(workspaceId)) : undefined) ??
  firstVisible('.terminals-area') ??
  estimate()
