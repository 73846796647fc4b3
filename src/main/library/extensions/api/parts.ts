import type { DesktopWindow } from '#desktop'
import type { Connections } from '../manager/connections.ts'
import type { ExtensionLogs } from '../manager/logs.ts'
import type { OpenRequests } from '../manager/open-requests.ts'
import type { Providers } from '../manager/providers.ts'
import type { Runs } from '../manager/runs.ts'
import type { KnownWorkspaces } from '../manager/workspaces.ts'
import type { ExtensionRecord, ExtensionStore } from '../packages/index.ts'
import type { ExtensionCaller } from '../runtime/index.ts'
import type { ExtensionData } from './data.ts'

/** What the interface for extensions is made of. */
export interface ApiParts {
  store: Pick<ExtensionStore, 'get'>
  runs: Runs
  requests: OpenRequests
  providers: Providers
  connections: Connections
  data: ExtensionData
  logs: ExtensionLogs
  workspaces(): KnownWorkspaces
  /** Asks the user on behalf of an extension, whose time stands still meanwhile. Nothing when he did not come. */
  askFor(id: string, title: string, detail: string): Promise<boolean | undefined>
  mainWindow(): DesktopWindow | undefined
  openAddress(url: string): void
  theme(): 'light' | 'dark'
  changed(): void
  /** What agents get from extensions may be another now. */
  offersChanged(): void
}

/** One request of an extension's page. */
export interface ApiCall {
  caller: ExtensionCaller
  record: ExtensionRecord
  /** Fails once the extension has been switched off or started anew: ask after everything that took time. */
  assertOwner(): void
}
