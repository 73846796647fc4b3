import type { PtySpawnSpec } from '#daemon/terminals'
import type { LateOption } from '#main/base/processes'
import type { AppSettings } from '#shared/programs/settings'
import type { PtyDataEvent, PtyExitEvent, SpawnOptions } from '#shared/programs/terminals'

export type { SpawnOptions }

/** The timing trace of one spawn, as far as a back-end writes into it. */
export interface SpawnTimings {
  /** the first mark of a phase stays */
  mark(phase: string): void
  note(key: string, value: unknown): void
  /** Runs the step at once and notes how long it took. */
  time<T>(phase: string, step: () => T): T
  /** The process runs. */
  started(): void
  /** Writes the record; later calls are ignored. */
  flush(end: string): void
}

/** What the stages of a launch add to the program's command and environment. */
export interface SpawnExtras {
  /** replaces the configured Claude Code command for this launch */
  claudeCommand?: string
  /** what Claude Code is given besides where it goes on with a conversation */
  claudeResumeOptions?: string[]
  /** folders besides the pane's own in which Claude Code may work */
  addedFolders?: string[]
  /** options at which this Claude Code would end */
  unknownOptions?: LateOption[]
  /** laid over the inherited environment */
  env: Record<string, string>
  /** the part of `env` that holds even where the startup files of the pane's shell set the same variables */
  pinnedEnv?: Record<string, string>
  /** the project's own folder, when the pane works in a copy of it: what was chosen for the project is found by it */
  mainFolder?: string
  /** where the pane's folder is not trusted: what the agent program starts by itself must not obey that folder */
  untrusted?: { elsewhere: string; path: string }
  /** written into the pane's own Claude Code settings file */
  settingsEnv: Record<string, string>
  /** a command that prints the key with which Claude Code signs in; empty for none, whatever other settings name */
  apiKeyHelper?: string
  /** what Claude Code gets besides the servers in its own files, by their names */
  mcpServers?: Record<string, unknown>
  /** the address of the browser tools for OpenCode */
  browserUrl?: string
  /** added to the agent's system prompt: one or the other, as Claude Code is to name its pane or not */
  promptFiles?: { plain: string; withNaming: string }
  /** what Claude Code and Codex are told when they resume a conversation: they keep the instructions of its first start */
  resumeNoteFile?: string
  /** assignments for Codex's configuration; of two for one key the later wins */
  configOverrides: string[]
  /** the profile of permissions with which Codex would go on in its session */
  codexProfile?: string
  /** replaces the model that the pane names */
  model?: string
  /** whether the transcript of `agentSessionId` exists in the home that `env` names, when already known */
  sessionExists?: boolean
  trace?: SpawnTimings
}

/** Builds the spec of one pane's process; starts nothing. */
export type BuildSpawnSpec = (options: SpawnOptions, settings: AppSettings, extras: SpawnExtras) => PtySpawnSpec

/** Where a back-end reports: all output of a pane goes before its exit, and the exit goes once. */
export type PtySink = {
  (channel: 'pty:data', event: PtyDataEvent): void
  (channel: 'pty:exit', event: PtyExitEvent): void
}

/** What every back-end is made with. */
export interface BackendDeps {
  emit: PtySink
  /** The pane's launch command was typed into its shell, or the program runs without one. */
  launched(paneId: string): void
  getSettings(): AppSettings
  buildSpawnSpec: BuildSpawnSpec
}

/** Runs the programs of terminal panes: inside this process or in the terminal daemon. */
export interface PtyBackend {
  /** A pane that is being killed counts until its exit is reported. */
  has(paneId: string): boolean
  /** The sessions that run; the daemon counts those of every profile. */
  activeCount(): Promise<number>
  /** Programs of this profile run in it, also when its application has gone. */
  runsFor(profile: string): Promise<boolean>
  /** The latest output of the pane; empty when it has none. */
  getBuffer(paneId: string): string
  /** A page has parsed the pane's output up to the batch `seq`. */
  ack(paneId: string, seq: number): void
  /** Everything sent so far counts as delivered, and a paused pane resumes. */
  resetFlow(paneId: string): void
  /** Ignored when the pane already has a process; the outcome arrives through the sink. */
  spawn(options: SpawnOptions, extras: SpawnExtras): void
  /** A text reaches the program as UTF-8, bytes as they are. */
  write(paneId: string, data: string | Buffer): void
  /** Types a text as a paste where it needs one; false when the pane has no process. */
  sendText(paneId: string, text: string, enter: boolean): boolean
  resize(paneId: string, cols: number, rows: number): void
  /** Kills the pane's process tree; the exit follows through the sink. */
  kill(paneId: string): void
  killAll(): void
  /** The pane's history up to the batch `seq` is on the disk: to be known where programs outlive this process. */
  noteSaved?(paneId: string, seq: number): void
  /** The application goes without the user's wish: where programs can outlive it, they do so for hours. */
  linger?(): void
  /** The application quits: kills every pane at once and waits at most the deadline (1500 ms when not given). */
  shutdown(deadlineMs?: number): Promise<void>
}
