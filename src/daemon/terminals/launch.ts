/** How often a new shell is asked whether it has printed its prompt. */
const LAUNCH_POLL_MS = 100

/** From the first output to the command, and from there to what was typed meanwhile: the shell sets up its line editor. */
export const LAUNCH_SETTLE_MS = 150

/** A shell that prints nothing gets its command all the same. */
const LAUNCH_DEADLINE_MS = 3000

/** Types a pane's launch command once its shell is ready; the answer cancels it. */
export function scheduleLaunch(command: string, shell: { hasOutput(): boolean; write(data: string): void }) {
  const deadline = performance.now() + LAUNCH_DEADLINE_MS
  const check = () => {
    const ready = shell.hasOutput() || performance.now() >= deadline
    timer = ready ? setTimeout(() => shell.write(`${command}\r`), LAUNCH_SETTLE_MS) : setTimeout(check, LAUNCH_POLL_MS)
  }
  let timer = setTimeout(check, LAUNCH_POLL_MS)
  return () => clearTimeout(timer)
}
