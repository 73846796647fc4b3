import { networkInterfaces } from 'node:os'
import { nameLooksLikeMeshVpn, platform, sha256 } from '#shared/platform'
import { builtinAccountId, CLAUDE_ROUTER_ID } from '#shared/programs/network'
import type { NetAccount, NetFile } from './policy-file.ts'
import type { RouterHooks } from './router.ts'
import type { TunnelManager } from './tunnels/manager.ts'

/** The way out for one launch or request. */
export type Route =
  | { way: 'direct' }
  | { way: 'tunnel'; url: string }
  /** The chosen proxy is down, and the user allows going without it. */
  | { way: 'fallback'; reason: string }
  /** `url`: the tunnel still listens, and will lead out again when its proxy is back. */
  | { way: 'blocked'; reason: string; url?: string }

export interface RouteDeps {
  tunnels: Pick<TunnelManager, 'ensure' | 'urlOf'>
  vpnAdapters(): string[]
}

/** On macOS the adapters of all VPNs are named alike. Tailscale, a mesh network, gives each machine such an address. */
const TAILSCALE_ADDRESS = /^fd7a:115c:a1e0:/i

/** The adapters that are up and look like a VPN that carries the internet traffic. */
export const vpnAdapters = (): string[] =>
  Object.entries(networkInterfaces())
    .filter(([name, addresses = []]) => {
      const isMesh = nameLooksLikeMeshVpn(name) || addresses.some(({ address }) => TAILSCALE_ADDRESS.test(address))
      return !isMesh && platform.looksLikeVpnInterface(name, addresses)
    })
    .map(([name]) => name)

/** The named account, else the provider's default. Programs without accounts have none. */
export function accountFor({ accounts, policy }: NetFile, provider: string, id?: string): NetAccount | undefined {
  const own = accounts.filter((account) => account.provider === provider)
  const named = (wanted?: string) => own.find((account) => account.id === wanted)
  return named(id) ?? named(policy.claudeAccountId) ?? named(builtinAccountId(provider))
}

/** Names the route and the login that a program gets now. One that was started when they had another name is behind. */
export function termsOf(
  file: NetFile,
  program: string,
  id?: string,
  router?: Pick<RouterHooks, 'model' | 'opencodeModel'>,
): string {
  const { mode, defaultProxyId } = file.policy
  const account = accountFor(file, program, id)
  const proxyId = mode === 'system' ? '' : account?.proxyId || defaultProxyId
  const ownModel = program === 'opencode' ? router?.opencodeModel() : undefined
  const model = account?.id === CLAUDE_ROUTER_ID ? router?.model() : ownModel
  return sha256(JSON.stringify([proxyId, account?.id, account?.secret, ...(model ? [model] : [])]))
}

/** The one decision behind launches, environments and our own requests. */
export async function decideRoute(file: NetFile, account: NetAccount | undefined, deps: RouteDeps): Promise<Route> {
  const { mode, requireVpn, defaultProxyId } = file.policy
  if (requireVpn && deps.vpnAdapters().length === 0) return { way: 'blocked', reason: 'нужен VPN, а он не подключён' }
  if (mode === 'system') return { way: 'direct' }

  const strict = mode === 'strict' || account?.strict
  const proxy = file.proxies.find(({ id }) => id === (account?.proxyId || defaultProxyId))
  if (!proxy)
    return strict ? { way: 'blocked', reason: 'прямые запросы запрещены, а прокси не выбран' } : { way: 'direct' }

  const { state, error } = await deps.tunnels.ensure(proxy.id)
  const url = deps.tunnels.urlOf(proxy.id)
  if (state === 'up' && url) return { way: 'tunnel', url }
  const reason = `туннель «${proxy.name}» не поднялся${error ? ` (${error})` : ''}`
  return strict ? { way: 'blocked', reason, url } : { way: 'fallback', reason }
}
