let capturing = false

/** While the user records a combination, it runs nothing. */
export function setHotkeyCapture(active: boolean): void {
  capturing = active
}

export const hotkeyCaptureActive = (): boolean => capturing
