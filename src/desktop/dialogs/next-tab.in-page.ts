/**
 * In the page below a question: the user presses Tab, and nothing there has a use for it, as a terminal has, or somebody who
 * types and goes on to the next field: his last key is less than `restMs` ago. False when the event `end` comes first. Must
 * not refer to anything outside itself.
 */
export function nextTab(end: string, restMs: number): Promise<boolean> {
  return new Promise((resolve) => {
    let lastKeyAt = Number.NEGATIVE_INFINITY
    const finish = (pressed: boolean) => {
      removeEventListener('keydown', onKey)
      removeEventListener(end, onEnd)
      resolve(pressed)
    }
    const onEnd = () => finish(false)
    const onKey = (event: KeyboardEvent) => {
      const isTyping = event.timeStamp - lastKeyAt < restMs
      lastKeyAt = event.timeStamp
      if (event.key !== 'Tab' || event.defaultPrevented || isTyping) return
      event.preventDefault()
      finish(true)
    }
    addEventListener('keydown', onKey)
    addEventListener(end, onEnd)
  })
}
