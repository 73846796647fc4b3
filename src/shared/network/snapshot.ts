export interface ProviderAccount {
  id: string
  provider: string
  name: string
  email?: string
  builtin?: boolean
  /** Somebody is signed in. */
  ready?: boolean
  proxyId?: string
}

export interface Tunnel {
  proxyId: string
  state: 'off' | 'starting' | 'running' | 'error'
  error?: string
  checkedAt?: number
  reachable?: boolean
  latencyMs?: number
  mode?: string
}

export interface NetSnapshot {
  accounts: readonly ProviderAccount[]
  /** In mode "system" the application leaves the network alone. */
  policy: { mode: string; claudeAccountId?: string }
  tunnels: readonly Tunnel[]
}
