import { kindOf } from '#pages/model/panes'
import { parsedOrNothing } from '#shared/base'
import type { Pane } from '#shared/window/state'
import { showLanding } from './landing.ts'

export interface PaneRef {
  workspaceId: string
  paneId: string
}

export const PANE_MIME = 'application/x-yelto-pane'
export const PANES_MIME = 'application/x-yelto-panes'

/** While a drag hovers, a page sees its types but not its data: this tells which pane is on its way. */
let current: PaneRef | undefined

export const currentPaneDrag = (): PaneRef | undefined => current

export function writePaneDrag(data: DataTransfer, { workspaceId, paneId }: PaneRef): void {
  current = { workspaceId, paneId }
  data.effectAllowed = 'copyMove'
  data.setData(PANE_MIME, JSON.stringify(current))
}

export function endPaneDrag(): void {
  current = undefined
  showLanding(undefined)
}

export function writePanesDrag(data: DataTransfer, panes: readonly PaneRef[]): void {
  data.effectAllowed = 'copy'
  data.setData(PANES_MIME, JSON.stringify(panes))
}

type Drag = DataTransfer | null | undefined

export const hasPaneDrag = (data: Drag): boolean => !!data?.types.includes(PANE_MIME)

export const hasCanvasPaneDrag = (data: Drag): boolean => hasPaneDrag(data) || !!data?.types.includes(PANES_MIME)

/** Any page or program may offer data under our type. */
const parse = (text: string | undefined): unknown => parsedOrNothing(text ?? '')

function asPaneRef(value: unknown): PaneRef | undefined {
  const { workspaceId, paneId } = (value ?? {}) as Partial<Record<string, unknown>>
  const named = typeof workspaceId === 'string' && typeof paneId === 'string' && workspaceId && paneId
  return named ? { workspaceId, paneId } : undefined
}

export const readPaneDrag = (data: Drag): PaneRef | undefined => asPaneRef(parse(data?.getData(PANE_MIME)))

/** The panes that a drag brings to the main canvas. */
export function readCanvasPaneDrag(data: Drag): PaneRef[] {
  if (!data?.types.includes(PANES_MIME)) {
    const one = readPaneDrag(data)
    return one ? [one] : []
  }
  const list = parse(data.getData(PANES_MIME))
  const panes = new Map<string, PaneRef>()
  for (const entry of Array.isArray(list) ? list : []) {
    const pane = asPaneRef(entry)
    if (pane && !panes.has(pane.paneId)) panes.set(pane.paneId, pane)
  }
  return [...panes.values()]
}

export const paneAcceptsDrop = (target: Pane, source?: PaneRef): boolean =>
  !kindOf(target).fixed && source?.paneId !== target.id
