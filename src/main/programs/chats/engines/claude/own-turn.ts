/** For a turn that was announced and does not begin. */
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
    /** It has begun, and will tell its end, however long that takes. */
    goOn: () => clearTimeout(timer),
    end,
    over: () => over,
  }
}
