import type { Terminal } from '@xterm/xterm'
import { type RenderService, renderServiceOf } from '../support/widget-inside.ts'

const guarded = new WeakSet<RenderService>()

type Corner = Parameters<RenderService['handleSelectionChanged']>[0]

/**
 * Stands for no selection. Without corners the widget's renderer for elements keeps the last ones, and shows them again
 * as selected at the next resize.
 */
const NOWHERE: Corner = [0, 0]

/** A mere click leaves a selection behind that begins where it ends. */
const isEmpty = (start: Corner, end: Corner): boolean => !start || !end || (start[0] === end[0] && start[1] === end[1])

/**
 * The widget redraws a selection at once even while it is off screen, and all rows when there was none and is none.
 * False when this version of the widget can't be kept from it.
 */
export function guardSelectionRedraw(term: Terminal): boolean {
  const service = renderServiceOf(term)
  if (!service) return false
  if (guarded.has(service)) return true
  const redraw = service.handleSelectionChanged.bind(service)
  const guard: RenderService['handleSelectionChanged'] = (start = NOWHERE, end = NOWHERE, columnSelectMode) => {
    const before = service._selectionState
    if (isEmpty(start, end) && isEmpty(before.start, before.end)) return
    if (!service._isPaused) {
      redraw(start, end, columnSelectMode)
      return
    }
    Object.assign(before, { start, end, columnSelectMode })
    service._needsFullRefresh = true
    service._needsSelectionRefresh = true
  }
  if (!Reflect.set(service, 'handleSelectionChanged', guard)) return false
  guarded.add(service)
  return true
}
