import type { CatalogItem, McpServerRecord } from './catalog.ts'

export interface DiscoveryCandidate {
  item: CatalogItem
  score: number
  /** The item can be tried and switched on without the user's hands. */
  automatic: boolean
  reason: string
  digest: string
}

export interface DiscoveryPlan {
  id: string
  root: string
  query: string
  /** In the order in which they are tried. */
  candidates: DiscoveryCandidate[]
  createdAt: number
  /** Over all other fields. */
  digest: string
}

export type DiscoveryState =
  'probing' | 'ready' | 'failed' | 'cancelled' | 'interrupted' | 'activating' | 'active' | 'unknown'

export interface DiscoveryEvent {
  at: number
  /** Empty for the run as a whole. */
  itemId: string
  message: string
}

export interface DiscoveryRun {
  id: string
  planId: string
  digest: string
  state: DiscoveryState
  events: DiscoveryEvent[]
  /** The item that passed. */
  selected?: string
  payloadHash?: string
  server?: McpServerRecord
  toolNames?: string[]
  needsCredentials?: boolean
  skillText?: string
  installedPaths?: string[]
}

export interface DiscoveryStart {
  id: string
  planId: string
  digest: string
  confirmed: boolean
  /** Lets the probes reach private addresses and plain HTTP. */
  allowLocal: boolean
  /** By item id, then by the key of the input. */
  inputs: Record<string, Record<string, string>>
  requiredTools: string[]
}

export interface DiscoveryJournal {
  plans: DiscoveryPlan[]
  runs: DiscoveryRun[]
  /** The host of the public list of MCP servers, to which a search may be sent. */
  registry: string
}
