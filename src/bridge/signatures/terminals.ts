import type { PtyActivityEvent, PtyDataEvent, PtyExitEvent, PtySnapshot, SpawnOptions } from '#shared/terminals'

export interface TerminalSignatures {
  ptySpawn(options: SpawnOptions): void
  ptySpawnBackground(options: SpawnOptions): void
  /** With `binary` each character stands for one byte; a text reaches the program as UTF-8. */
  ptyInput(paneId: string, data: string, binary?: boolean): void
  ptyResize(paneId: string, cols: number, rows: number): void
  ptyKill(paneId: string): void
  ptyHas(paneId: string): boolean
  /** Null when the pane has no screen, or no input box of Claude Code on it. */
  ptyInputEmpty(paneId: string): boolean | null
  ptyBuffer(paneId: string): string
  ptySnapshot(paneId: string): PtySnapshot | null
  ptyWatch(paneId: string): void
  ptyUnwatch(paneId: string): void
  ptyAck(paneId: string, seq: number): void
  onPtyData: [event: PtyDataEvent]
  onPtyExit: [event: PtyExitEvent]
  onPtyActivity: [event: PtyActivityEvent]

  markPaneFresh(paneId: string): void
  onPaneFresh: [paneId: string]
  reportShownPanes(paneIds: string[]): void
  onPaneSleep: [paneId: string]
  paneSubmit(paneId: string, text: string): boolean
  paneAwaitReady(paneId: string): boolean
  paneIsAsleep(paneId: string): boolean
  lastResponse(paneId: string): string

  scrollbackLoad(paneId: string): string
  scrollbackDelete(paneId: string): void
  termDebug(record: Record<string, unknown>): void

  onControlInvoke: [command: { id: string; cmd: string; payload: unknown }]
  controlRespond(id: string, result: unknown, error?: string): void
}
