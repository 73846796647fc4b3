let capturing = false

/** While the user records a combination, it runs nothing. */
export function setHotkeyCapture(active: boolean): void {
  capturing = active
}

export const hotkeyCaptureActive = (): boolean => capturing

/** Keeps the event from all other listeners, and the browser from doing anything of its own. */
export function consume(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}
