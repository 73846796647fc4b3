import type { ProgramEnd } from '#shared/programs/terminals'

/** What a pane's process is started with; travels whole to the daemon. */
export interface PtySpawnSpec {
  paneId: string
  /** the profile of the application process that asked; the daemon keeps sessions apart by it */
  profile: string
  file: string
  args: string[]
  /** the agent's launch command line as built; it is never run */
  agentCommand: string | null
  cols: number
  rows: number
  cwd: string
  /** the complete environment of the process */
  env: Record<string, string>
  /** Windows: start through the library's own pseudo-console first */
  tryConptyDll: boolean
  /** typed into the shell once it is ready; null when the program starts directly */
  launchCmd: string | null
  /** shown in the pane when its folder was missing; then nothing is typed */
  missingDirNote: string | null
}

/** A running program under its pseudo-terminal. */
export interface PtyProcess {
  readonly pid: number
  /** A program that is ended now would take that for a failure of its start, unless it is asked to end. */
  isStarting(): boolean
  /** The shell knows no commands but the user's own, and he wants to find them in the next one. */
  readonly keepsHistory: boolean
  /** A text goes as UTF-8, bytes go as they are. */
  write(data: string | Buffer): void
  resize(cols: number, rows: number): void
  /** Holds the reading of output back; the program stops once the terminal's own buffer is full. */
  pause(): void
  resume(): void
  kill(): void
  onData(handler: (data: string) => void): void
  /** Told once, after the last output. */
  onExit(handler: (end: ProgramEnd) => void): void
}
