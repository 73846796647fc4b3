import type { ExtensionOverview } from '#shared/library/items'

export type AiProtocol = 'anthropic-messages' | 'openai-responses' | 'openai-chat-completions'

export interface AiProvider {
  id: string
  title: string
  /** The connection whose key its sessions use. */
  credentialId: string
  protocols: AiProtocol[]
  models: { id: string; title: string }[]
  baseUrl: string
}

export interface NetworkProvider {
  id: string
  title: string
  /** One proxy or VPN configuration. */
  config: string
}

/** Provider keys begin with the extension's id, which holds no slash. */
export const extensionOf = (providerKey: string): string => providerKey.split('/', 1)[0]!

/** The protocol that each agent program speaks with a model service. */
export const PROTOCOL_OF = { claude: 'anthropic-messages', codex: 'openai-responses' } as const

/** What running extensions offer to agent sessions. */
export class Providers {
  readonly ai = new Map<string, AiProvider>()
  readonly networks = new Map<string, NetworkProvider>()

  forget(id: string): void {
    for (const known of [this.ai, this.networks]) {
      for (const key of known.keys()) if (extensionOf(key) === id) known.delete(key)
    }
  }

  overview(): Pick<ExtensionOverview, 'providers' | 'networks'> {
    return {
      providers: [...this.ai].map(([key, { title, protocols, models }]) => ({ key, title, protocols, models })),
      networks: [...this.networks].map(([key, { title }]) => ({ key, title })),
    }
  }
}
