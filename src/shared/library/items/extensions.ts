import type { ProgramWith } from '#shared/programs/harness'
export const EXTENSION_PERMISSIONS = [
  'storage',
  'credentials',
  'http',
  'background',
  'workspace.read',
  'workspace.write',
  'workspace.metadata',
  'workspace.events',
  'ui.surfaces',
  'aiProviders',
  'networkProviders',
  'agentTools',
  'ui.notify',
] as const

export type ExtensionPermission = (typeof EXTENSION_PERMISSIONS)[number]

export type ToolEffect = 'read' | 'write' | 'purchase' | 'publish' | 'message' | 'delete'

export interface ExtensionTool {
  id: string
  title: string
  description: string
  inputSchema: Record<string, unknown>
  outputSchema?: Record<string, unknown>
  effect: ToolEffect
}

export interface NetworkRule {
  origin: string
  methods: string[]
  /** For a service on the user's own machine or network. */
  local?: boolean
}

export interface ExtensionManifest {
  manifestVersion: 1
  id: string
  name: string
  version: string
  publisher: string
  description: string
  engines: { yelto: string }
  platforms?: string[]
  main: string
  pages: { id: string; title: string; entry: string; surface?: 'page' | 'tab' | 'panel' }[]
  commands?: { id: string; title: string }[]
  tools?: ExtensionTool[]
  permissions: ExtensionPermission[]
  network?: NetworkRule[]
  activation?: 'background'[]
  settings?: Record<string, unknown>
  homepage?: string
  repository?: string
}

export interface ExtensionLogEntry {
  /** ISO 8601. */
  time: string
  message: string
  toast?: true
}

export interface ExtensionConnection {
  id: string
  origin: string
  /** Only in memory, because there is no keychain. */
  temporary: boolean
}

/** One installed extension, as pages see it. */
export interface InstalledExtension {
  manifest: ExtensionManifest
  enabled: boolean
  active: boolean
  grants: ExtensionPermission[]
  workspaceRoots: string[]
  agentRoots: string[]
  /** The folder that it was installed from for development. */
  development?: string
  error?: string
  previousVersion?: string
  connections: ExtensionConnection[]
  logs: ExtensionLogEntry[]
}

/** The providers that new sessions of one agent program in one folder get. */
export interface ExtensionSelection {
  root: string
  engine: ProgramWith<'oneShot'>
  /** Empty or absent for the user's own account. */
  ai?: string
  network?: string
  model: string
}

export interface ExtensionOverview {
  extensions: InstalledExtension[]
  providers: { key: string; title: string; protocols: string[]; models: { id: string; title: string }[] }[]
  networks: { key: string; title: string }[]
  selections: ExtensionSelection[]
}

export type ExtensionAction =
  | 'list'
  | 'install'
  | 'develop'
  | 'install-url'
  | 'enable'
  | 'disable'
  | 'restart'
  | 'reload'
  | 'page'
  | 'command'
  | 'rollback'
  | 'uninstall'
  | 'grantRoot'
  | 'revokeRoots'
  | 'credential'
  | 'selection'
  | 'surface-visibility'

/** `workspace` is null when the user went to one that the extension may not see. */
export interface ExtensionWorkspaceEvent {
  type: 'opened' | 'closed' | 'selected'
  workspace: { id: string; name: string; root: string } | null
}
