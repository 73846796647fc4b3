export { AddAgentButton, PaneAddButton } from './add/add-buttons.tsx'
export { AgentMenu, type MenuPosition } from './add/agent-menu.tsx'
export { openPane } from './add/open-panes.ts'
export { usePhoneHumans, usePhoneList } from './add/phones.ts'
export { ScreenHeader } from './add/screen-header.tsx'
export type { PhoneHuman, PhoneState } from './bridge.ts'
export { ENGINE_CARDS, type EngineCard, mergeEngines } from './engines/cards.tsx'
export { EngineLogo, letterMark } from './engines/marks.tsx'
export { launchEnginePane, useEnginesStore } from './engines/store.ts'
export { type OpenSessionOptions, type OpenSessionResult, openSessionAs, samePath } from './launch/open-session.ts'
export {
  type Conversations,
  connectHarness,
  type HandoffAnswer,
  type HandoffRequest,
  type HarnessNeighbours,
  type StoredSession,
} from './neighbours.ts'
export { refreshModels, useModelCatalogs, useModelStore } from './options/catalogs.ts'
export { EffortPicker } from './options/effort-picker.tsx'
export {
  AGENTS,
  type AgentMeta,
  agentMeta,
  EFFORTS,
  effortIndex,
  effortsFor,
  modelLabel,
  OPENCODE_META,
  type Option,
  PERMISSION_MODES,
  permissionModeLabel,
} from './options/tables.ts'
export { harnessPart } from './part.tsx'
export { BACKDROP, dismissAndForward } from './pull/forward.ts'
export { AgentPullButton } from './pull/pull-button.tsx'
export { launchAgentBatch, useAgentPullQueue } from './pull/queue.ts'
export {
  bumpQuickAction,
  QUICK_ACTIONS,
  type QuickAction,
  quickAction,
  resolveQuickBar,
} from './quick/quick-actions.ts'
export {
  hasSessionApi,
  type ResolvedSessionCommand,
  resolveSessionCommands,
  SESSION_COMMANDS,
} from './quick/session-commands.ts'
export { fmtSince, useActivityTexts, useAgentActivity } from './status/activity.ts'
export { AgentStatusIcon } from './status/status-icon.tsx'
export {
  type AgentStatusEvent,
  useAgentStatusStore,
  usePaneFinishedAt,
  usePaneStatus,
  usePaneStatusMap,
} from './status/store.ts'
export {
  AGENT_STATUS_TITLES,
  confirmArchive,
  workspaceStatus,
  workspaceStatusCounts,
  workspaceTitle,
} from './status/workspace-status.ts'
