import type { Yelto } from '#bridge'
import type { ModelCatalog } from '#shared/harness'
import type { AgentStatusEvent } from './status/store.ts'

export interface FolderEntry {
  name: string
  path: string
  kind: 'file' | 'dir' | 'symlink'
}

export interface PhoneState {
  devices: readonly { id: string }[]
  notes: readonly string[]
}

export interface PhoneHuman {
  id: string
  /** Closed: it is no longer asked. */
  done?: boolean
}

/** A turn that the end of the application cut off, and when the agent was last seen at work. */
export interface TurnOffer {
  paneId: string
  at: number
}

interface Operations {
  turnOffers(): Promise<TurnOffer[]>
  onTurnOffers(listener: (offers: TurnOffer[]) => void): () => void
  agentStatuses(): Promise<AgentStatusEvent[]>
  onAgentStatus(listener: (event: AgentStatusEvent) => void): () => void
  modelsList(provider: string, force: boolean): Promise<ModelCatalog>
  fsMkdir(path: string): Promise<unknown>
  fsTree(root: string, dir: string): Promise<FolderEntry[]>
  phoneList(): Promise<PhoneState>
  phoneHumans(): Promise<PhoneHuman[]>
  onPhoneState(listener: (state: PhoneState) => void): () => void
  onPhoneHuman(listener: (request: PhoneHuman) => void): () => void
}

/** The page's object; what the main process doesn't serve is missing. */
export const bridge = (): Omit<Yelto, keyof Operations> & Partial<Operations> =>
  (globalThis.yelto ?? {}) as Omit<Yelto, keyof Operations> & Partial<Operations>
