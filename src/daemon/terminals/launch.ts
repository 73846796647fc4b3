import { stripVTControlCharacters } from 'node:util'
import { READS_LINE, shellAsks } from '#shared/programs/terminals'
import { TermModeTracker } from './term-modes.ts'

/** How often a new shell is asked whether it has printed its prompt. */
const LAUNCH_POLL_MS = 100

/** From the prompt to the command, and from there to what was typed meanwhile: the shell sets up its line editor. */
export const LAUNCH_SETTLE_MS = 150

/** A shell gets its command all the same when it shows neither a prompt nor a question for so long. */
const LAUNCH_DEADLINE_MS = 10_000

/** Without `READS_LINE` a shell has printed its prompt when so many looks find nothing new behind it. */
const QUIET_POLLS = 8

/** Of a question or a prompt, with its colours. */
const LONGEST_ROW = 1000

/** The end of what a shell has printed, without anything from before it last read a line. */
const latest = (output: string): string =>
  stripVTControlCharacters(output.slice(-LONGEST_ROW).split(READS_LINE).at(-1) ?? '')

/** What the shell has printed since a program with the whole screen has left: such a program reads lines too. */
const ofShell = (output: string): string => output.split('\x1b[?1049l').at(-1) ?? ''

/** A prompt has the cursor behind it. */
const showsPrompt = (output: string): boolean => latest(output).split('\n').at(-1)?.trim() !== ''

interface StartingShell {
  /** All that it has printed. */
  output(): string
  write(data: string): void
}

export interface ScheduledLaunch {
  /** The shell has printed something. */
  noteOutput(data: string): void
  /**
   * Its start script waits for an answer of the human, or has opened a program that has the whole screen, such as tmux, in
   * which the command might reach another agent.
   */
  asksHuman(): boolean
  cancel(): void
}

/**
 * Types a pane's launch command once its shell is ready. Before that a start script may ask for a passphrase or whether to
 * update something: the command would be the answer, or be thrown away.
 */
export function scheduleLaunch(command: string, shell: StartingShell): ScheduledLaunch {
  let timer: NodeJS.Timeout | undefined
  /** The timer rests until the shell prints something. */
  let isAsked = false
  let deadline = 0
  let seen = 0
  let quiet = 0
  const modes = new TermModeTracker()
  const asksHuman = () => modes.state.alt || shellAsks(latest(shell.output()))
  const begin = () => {
    isAsked = false
    deadline = performance.now() + LAUNCH_DEADLINE_MS
    quiet = 0
    timer = setTimeout(check, LAUNCH_POLL_MS)
  }
  const check = () => {
    // The question may stand there for days. The deadline begins anew with the answer.
    isAsked = asksHuman()
    if (isAsked) return
    const output = ofShell(shell.output())
    quiet = output.length === seen ? quiet + 1 : 0
    seen = output.length
    const isReady =
      output.includes(READS_LINE) || (quiet >= QUIET_POLLS && showsPrompt(output)) || performance.now() >= deadline
    timer = isReady ? setTimeout(type, LAUNCH_SETTLE_MS) : setTimeout(check, LAUNCH_POLL_MS)
  }
  const type = () => (asksHuman() ? check() : shell.write(`${command}\r`))
  begin()
  return {
    noteOutput(data) {
      modes.feed(data)
      if (isAsked) begin()
    },
    asksHuman,
    cancel() {
      isAsked = false
      clearTimeout(timer)
    },
  }
}
