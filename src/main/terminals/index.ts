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
export { DaemonPty } from './daemon-pty.ts'
export { type DaemonStartDeps, startTerminalDaemon } from './daemon-start.ts'
export { appendTermDebug } from './debug-log.ts'
export { createDeliveries, type DeliveryDeps } from './deliveries.ts'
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
export { buildPlainSpawnSpec } from './plain-spawn-spec.ts'
export { PtyManager } from './pty-manager.ts'
export { type AdoptedSession, createTerminals, type Terminals, type TerminalsDeps } from './terminals.ts'
export { TitleDelivery } from './title-delivery.ts'
export { typesText } from './typed-input.ts'
