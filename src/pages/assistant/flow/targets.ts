import type { Point } from './curve.ts'

/** For so long in all a packet waits for a target that is not on screen; then it flies on without one. */
export const TARGET_WAIT_MS = 2500

/** A smaller box is one that is folded away. */
const MIN_SIDE = 8

/** A terminal keeps its hidden field at its cursor; higher or lower than this it is only parked. */
const FIELD_INSET = { top: 24, bottom: 2 }
/** Where agents draw their input, above the pane's bottom. */
const USUAL_INPUT = { px: 46, share: 0.2 }

export function visible(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect()
  return width >= MIN_SIDE && height >= MIN_SIDE && (element.checkVisibility?.() ?? true)
}

export const center = ({ left, top, width, height }: DOMRect): Point => ({ x: left + width / 2, y: top + height / 2 })

/** A pane may be in the page more than once, as in its hidden workspace and on the main canvas. */
export const paneElement = (paneId: string): HTMLElement | undefined =>
  [...document.querySelectorAll<HTMLElement>(`[data-pane-id="${CSS.escape(paneId)}"]`)].find(visible)

/** The height at which a terminal pane takes input; `rect` is the pane's box. */
export function inputLine(pane: Element, rect: DOMRect): number {
  const field = pane.querySelector('.xterm-helper-textarea')?.getBoundingClientRect()
  if (field?.height && field.top >= rect.top + FIELD_INSET.top && field.bottom <= rect.bottom - FIELD_INSET.bottom) {
    return center(field).y
  }
  return rect.bottom - Math.min(USUAL_INPUT.px, rect.height * USUAL_INPUT.share)
}
