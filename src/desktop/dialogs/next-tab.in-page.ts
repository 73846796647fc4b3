/**
 * In the page below a question: the user presses Tab, and nothing there has a use for it, as a terminal has. False when the
 * event `end` comes first. Must not refer to anything outside itself.
 */
export function nextTab(end: string): Promise<boolean> {
  return new Promise((resolve) => {
    const finish = (pressed: boolean) => {
      removeEventListener('keydown', onKey)
      removeEventListener(end, onEnd)
      resolve(pressed)
    }
    const onEnd = () => finish(false)
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Tab' || event.defaultPrevented) return
      event.preventDefault()
      finish(true)
    }
    addEventListener('keydown', onKey)
    addEventListener(end, onEnd)
  })
}
