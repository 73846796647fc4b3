import { isTypedByHuman, type ProgramEnd } from '#shared/programs/terminals'
import { conptyHandshake } from './conpty-handshake.ts'
import { killPtyTree } from './kill.ts'
import { LAUNCH_SETTLE_MS, type ScheduledLaunch, scheduleLaunch } from './launch.ts'
import { TextTyper } from './paste.ts'
import { spawnPtyProcess, usesConptyDll } from './process.ts'
import { MAX_BUFFER, ReplayBuffer } from './replay-buffer.ts'
import type { PtyProcess, PtySpawnSpec } from './spec.ts'

export interface ProgramEvents {
  output(data: string): void
  /** The launch command was typed, or there is none: what the terminal shows from now on is the pane's program. */
  launched?(): void
  /** Told once, after the last output and after a kill is complete. */
  exit(end: ProgramEnd): void
  /** A piece arrived, before anything is taken out of it. */
  raw?(): void
  /** The pseudo-console's start-up query was answered. */
  handshake?(): void
}

/** A pane's running program with its replay buffer; every back-end runs its panes through it. */
export class PaneProgram {
  readonly process: PtyProcess
  readonly buffer = new ReplayBuffer(MAX_BUFFER)
  /** Set once a kill has begun, until the program is gone. */
  stopping: Promise<void> | undefined
  private readonly typer = new TextTyper((data) => this.write(data))
  private scheduled: ScheduledLaunch | undefined
  /** Gives the program what was typed before its launch command. */
  private release: NodeJS.Timeout | undefined
  /** Typed before the launch command: a shell would take both for one line. */
  private ahead: string[] | undefined
  /** The program takes its leave, and the pane keeps what it showed before that. */
  private leaving = false

  /** Throws when the program cannot be started. */
  constructor(
    spec: PtySpawnSpec,
    private readonly events: ProgramEvents,
  ) {
    this.process = spawnPtyProcess(spec)
    const filter = usesConptyDll(this.process)
      ? conptyHandshake((text) => this.write(text), events.handshake)
      : undefined
    this.process.onData((piece) => {
      events.raw?.()
      const data = filter ? filter(piece) : piece
      if (data) this.print(data)
    })
    this.process.onExit(async (end) => {
      await this.stopping
      this.cancelTyping()
      events.exit(end)
    })
  }

  /** Shows the note of a missing folder, or types the launch command. Call it once the pane is registered. */
  begin({ missingDirNote, launchCmd }: PtySpawnSpec): void {
    if (missingDirNote) this.print(missingDirNote)
    else if (launchCmd) {
      this.ahead = []
      this.scheduled = scheduleLaunch(launchCmd, {
        output: () => this.buffer.toString(),
        write: (data) => this.launch(data),
      })
      return
    }
    this.events.launched?.()
  }

  /** Keys wait for the launch command, unless its shell asks something; what the terminal answers to the shell does not. */
  write(data: string | Buffer): void {
    // The shell behind an agent that has ended would take it for a command.
    if (this.stopping) return
    if (this.ahead && typeof data === 'string' && isTypedByHuman(data) && !this.scheduled?.asksHuman())
      this.ahead.push(data)
    else this.process.write(data)
  }

  /** Types a text as a paste where it needs one. */
  sendText(text: string, enter: boolean): void {
    this.typer.send(text, enter)
  }

  /** False when the terminal refused the size. */
  resize(cols: number, rows: number): boolean {
    try {
      this.process.resize(cols, rows)
      return true
    } catch {
      return false
    }
  }

  /** A second kill waits for the first. */
  kill(): Promise<void> {
    return this.stopping ?? this.stopWith(killPtyTree(this.process))
  }

  /** The program is being killed together with others. */
  stopWith(kill: Promise<void>): Promise<void> {
    this.cancelTyping()
    // The logout script of a shell may clear the screen.
    this.leaving = this.process.isStarting() || this.process.keepsHistory
    this.stopping = kill
    return kill
  }

  private launch(command: string): void {
    this.process.write(command)
    this.release = setTimeout(() => {
      const typed = this.ahead?.join('')
      this.ahead = undefined
      if (typed) this.process.write(typed)
    }, LAUNCH_SETTLE_MS)
    this.events.launched?.()
  }

  private print(data: string): void {
    if (this.leaving) return
    this.buffer.push(data)
    if (this.ahead) this.scheduled?.noteOutput(data)
    this.events.output(data)
  }

  private cancelTyping(): void {
    this.scheduled?.cancel()
    clearTimeout(this.release)
    this.typer.cancel()
  }
}
