interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

/** Where a toast stands in the window. */
export interface ToastPlace {
  left: number
  /** From the lower edge. */
  bottom: number
  width: number
}

const WIDTH = 340
/** Of the tallest toast, with its shadow. */
const HEIGHT = 136
const EDGE = 16
/** In a narrower sidebar a toast could not be read. */
const READABLE = 180

/** Below this height are the sidebar's account and the bar with which an ended pane is restarted. */
const FOOT = 64

const boxesOf = (selector: string): Box[] =>
  [...document.querySelectorAll(selector)].map((element) => element.getBoundingClientRect())

const meets = (place: ToastPlace, box: Box): boolean =>
  place.left < box.right &&
  place.left + place.width > box.left &&
  innerHeight - place.bottom > box.top &&
  innerHeight - place.bottom - HEIGHT < box.bottom

/**
 * Beside what the user works with: in the sidebar, or else in a corner away from the active pane. None may be free, and
 * a dialog has the whole window.
 */
export function freePlace(): ToastPlace | undefined {
  if (document.querySelector('[aria-modal="true"]')) return
  const [sidebar] = boxesOf('.sidebar')
  const inSidebar = sidebar && { left: sidebar.left + 8, bottom: FOOT, width: sidebar.right - sidebar.left - 16 }
  if (inSidebar && inSidebar.width >= READABLE) return inSidebar
  const active = [...boxesOf('[data-pane-id].active'), ...boxesOf('.ptt')]
  const corners = [FOOT, innerHeight - HEIGHT - FOOT].flatMap((bottom) =>
    [innerWidth - WIDTH - EDGE, EDGE].map((left) => ({ left, bottom, width: WIDTH })),
  )
  return corners.find((place) => !active.some((box) => meets(place, box)))
}
