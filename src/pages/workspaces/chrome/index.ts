export { ErrorBoundary } from './error-boundary.tsx'
export {
  connectFrame,
  type Destination,
  type Frame,
  type QuickItem,
  type StatusCounts,
  type WorkspaceStatus,
} from './frame.ts'
export { gotoPane, showCodeScreen } from './goto-pane.ts'
export { toggleLightTheme } from './light-theme.ts'
export { filterNav, NAV, type SettingsSection } from './sidebar/sections.ts'
export { Sidebar } from './sidebar/sidebar.tsx'
export { type InstalledExtension, useExtensions } from './sidebar/use-extensions.ts'
export { Logo } from './title-bar/logo.tsx'
export { TitleBar } from './title-bar/title-bar.tsx'
export { SidebarSection } from './workspace-list/sidebar-section.tsx'
export { dateGroup, relTime } from './workspace-list/times.ts'
export { statusTitle, WsStatus } from './workspace-status.tsx'
