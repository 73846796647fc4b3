export {
  armTurnsOnSend,
  type BackendDeps,
  type BuildSpawnSpec,
  type PtyBackend,
  type PtySink,
  ptyBackend,
  type SpawnExtras,
  type SpawnOptions,
} from './backend.ts'
export { createNoteClaudeSession } from './claude-session.ts'
export { DaemonPty } from './daemon-pty.ts'
export { type DaemonStartDeps, startTerminalDaemon } from './daemon-start.ts'
export { appendTermDebug } from './debug-log.ts'
export { createDeliveries, type DeliveryDeps } from './deliveries.ts'
export { createLostTranscriptNote } from './lost-transcript.ts'
export type {
  CodexReader,
  CodexStatus,
  HarnessScreenObserver,
  MirrorDeps,
  ScrollbackMirror,
} from './mirror.ts'
export {
  type ExtensionLaunch,
  type LaunchPlan,
  type LocatedSession,
  type PaneLine,
  type PaneNeighbours,
  passThrough,
} from './neighbours.ts'
export type { PageSender } from './page-watchers.ts'
export type { PaneRequests } from './pane-requests.ts'
export { PtyManager } from './pty-manager.ts'
export { createSleepingPanes, type SleepingPanes } from './sleeping-panes.ts'
export { createTerminals, type Terminals, type TerminalsDeps } from './terminals.ts'
export { TitleDelivery } from './title-delivery.ts'
export { TurnContinuation } from './turn-continuation.ts'
export { typesText } from './typed-input.ts'
