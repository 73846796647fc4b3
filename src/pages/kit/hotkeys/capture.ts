let capturing = false

/** While the user records a combination, it runs nothing. */
export function setHotkeyCapture(active: boolean): void {
  capturing = active
}

export const hotkeyCaptureActive = (): boolean => capturing

/** Nobody else gets the event, and the browser does nothing of its own. */
export function consume(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}
