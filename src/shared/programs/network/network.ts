import type { ProgramWith } from '#shared/programs/harness'
export const NET_MODES = ['system', 'proxy', 'strict'] as const
/** "system": the application leaves the network alone. "strict": nothing goes out except through a proxy. */
export type NetMode = (typeof NET_MODES)[number]

export type AccountProvider = ProgramWith<'accounts'>

/** The account that the program itself is signed in to. */
export const builtinAccountId = (provider: string): string => `${provider}:default`

/** Claude Code through the model router. */
export const CLAUDE_ROUTER_ID = 'claude:router'

export interface NetPolicy {
  mode: NetMode
  /** For accounts without a proxy of their own; empty for none. */
  defaultProxyId: string
  requireVpn: boolean
  /** The account of Claude Code panes that name none; empty for the built-in one. */
  claudeAccountId: string
}

export const PROXY_KINDS = [
  'http',
  'https',
  'socks5',
  'socks4',
  'vless',
  'vmess',
  'trojan',
  'shadowsocks',
  'hysteria2',
  'tuic',
  'anytls',
  'wireguard',
] as const
export type ProxyKind = (typeof PROXY_KINDS)[number]

/** What may be shown of a proxy: nothing in it is secret. */
export interface ProxyFacts {
  kind: ProxyKind
  name: string
  /** Host and port. */
  server: string
  summary: string
  needsEngine: boolean
}

export interface ProxyView extends ProxyFacts {
  id: string
}

export type ProxyPreview =
  | ({ ok: true } & ProxyFacts)
  | { ok: true; kind: 'subscription'; name: string; server: string; summary: string; needsEngine: false }
  | { ok: false; error: string }

export interface AddedProxies {
  added: ProxyView[]
  /** Links that were stored already. */
  skipped: number
  errors: string[]
}

export interface AccountPatch {
  name?: string
  /** Empty for the policy's default. */
  proxyId?: string
  strict?: boolean
}

export interface ProviderAccount extends AccountPatch {
  id: string
  provider: AccountProvider
  name: string
  email?: string
  builtin?: boolean
  /** Somebody is signed in. */
  ready?: boolean
}

/** How a model service sees this computer on one route. */
export interface Probe {
  checkedAt: number
  reachable: boolean
  latencyMs?: number
  exitIp?: string
  location?: string
  error?: string
}

export interface Tunnel extends Partial<Probe> {
  proxyId: string
  state: 'off' | 'starting' | 'up' | 'error'
  /** "direct": the application speaks with the proxy itself, without the engine. */
  mode?: 'direct' | 'engine'
}

export interface RouteCheck extends Omit<Probe, 'reachable' | 'checkedAt'> {
  ok: boolean
  via: 'tunnel' | 'direct'
  proxyName?: string
}

export interface EngineStatus {
  /** Absent while no engine is installed. */
  found?: { version: string; downloaded: boolean }
  /** A release with a known digest exists for this system. */
  installable: boolean
}

export interface NetSnapshot {
  proxies: readonly ProxyView[]
  accounts: readonly ProviderAccount[]
  policy: NetPolicy
  engine: EngineStatus
  tunnels: readonly Tunnel[]
  diagnostics: {
    /** Names of the adapters that look like a VPN. */
    vpn: readonly string[]
    /** The host and port of a proxy that the application's own environment names. */
    systemProxy?: string
  }
  /** Secrets can be sealed, and so be stored. */
  encrypted: boolean
  path: string
  /** Why the policy file could not be read. */
  problem?: string
  /** Running agents of panes that still have an earlier route or login, with the account that they use. */
  behind: readonly { paneId: string; accountId: string }[]
}

export interface OstrelView {
  available: boolean
  enabled: boolean
  reason?: string
}
