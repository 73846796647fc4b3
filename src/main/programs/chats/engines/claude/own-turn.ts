/** Counted from the turn's start. */
const AUTONOMOUS_WAIT_MS = 90_000

/**
 * Claude Code begins a turn by itself when a background agent reports. A turn of the human that is sent into it would
 * end with its result, and so waits.
 */
export function createOwnTurn() {
  let over: Promise<void> | undefined
  let finish = () => {}
  let timer: NodeJS.Timeout | undefined

  function end() {
    clearTimeout(timer)
    over = undefined
    finish()
  }

  return {
    begin() {
      over ??= new Promise((resolve) => {
        finish = resolve
      })
      clearTimeout(timer)
      timer = setTimeout(end, AUTONOMOUS_WAIT_MS).unref()
    },
    end,
    over: () => over,
  }
}
