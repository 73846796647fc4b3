import { join } from 'node:path'
import type { Keychain } from '#desktop'
import { fetchAsPrograms, networkReason } from '#main/base/http'
import { createEvents, type Result, serialQueue } from '#shared/base'
import { pickEnv, sha256 } from '#shared/platform'
import {
  type AccountPatch,
  builtinAccountId,
  CLAUDE_ROUTER_ID,
  type NetPolicy,
  type NetSnapshot,
  type ProviderAccount,
  type RouteCheck,
  type Tunnel,
} from '#shared/programs/network'
import { createAccounts } from './accounts/accounts.ts'
import { createPlanner } from './plan.ts'
import { createPolicyFile, type NetAccount, type NetFile, proxyIdIn } from './policy-file.ts'
import { createProxies, viewOf } from './proxies.ts'
import { decideRoute, type Route, termsOf } from './route.ts'
import type { RouterHooks } from './router.ts'
import type { TunnelEngine } from './tunnels/engine.ts'
import { TunnelManager } from './tunnels/manager.ts'
import { fetchThrough, probe } from './tunnels/request.ts'

export interface GuardDeps {
  /** The profile's data folder. */
  folder: string
  keychain: Keychain
  /** The key ring may still ask for its password. */
  keysSettled(): Promise<unknown>
  engine: TunnelEngine
  vpnAdapters(): string[]
  /** The snapshot is another one now. */
  onChange(): void
  /** How long an engine may take to open its port. */
  engineStartMs: number
}

/** The host of the system's proxy, without its login. */
function systemProxy(): string | undefined {
  const address = pickEnv(process.env, 'HTTPS_PROXY') || pickEnv(process.env, 'ALL_PROXY')
  return address?.replace(/^.*(?:@|:\/\/)/, '').replace(/\/.*/, '') || undefined
}

/** What decides route and login of a launch, unless that names an account which has nothing of its own but its login. */
const choicesOf = ({ policy, accounts }: NetFile) =>
  JSON.stringify([
    policy,
    accounts.filter(
      ({ id, builtin, proxyId, strict }) => builtin || proxyId || strict || id === policy.claudeAccountId,
    ),
  ])

/** The policy, its proxies, accounts and tunnels. Knows nothing of panes and pages. */
export function createNetGuard(deps: GuardDeps) {
  const { folder, keychain, keysSettled, engine, vpnAdapters, onChange, engineStartMs } = deps
  const events = createEvents<{ choicesChanged: [] }>('network')
  /** The user has demanded a VPN while there was none, and none has come since: what works now goes past it. */
  let isPastVpn = false
  function presentVpn(): string[] {
    const adapters = vpnAdapters()
    if (adapters.length > 0) isPastVpn = false
    return adapters
  }
  const lacksVpn = (): boolean => file.read().policy.requireVpn && presentVpn().length === 0

  const file = createPolicyFile(join(folder, 'network.json'), (before, after) => {
    const { requireVpn } = after.policy
    if (requireVpn !== before.policy.requireVpn) isPastVpn = requireVpn && vpnAdapters().length === 0
    if (choicesOf(before) !== choicesOf(after)) events.emit('choicesChanged')
    onChange()
  })
  const { find, forget, parsedProxy, proxyPort, ...proxies } = createProxies(file, keychain)
  const accounts = createAccounts(file, keychain, folder)
  const engineChanges = serialQueue()
  let router: RouterHooks | undefined

  const tunnels = new TunnelManager({
    folder: join(folder, 'tunnels'),
    engine,
    parsedProxy,
    proxyPort,
    onStatus: onChange,
    engineStartMs,
  })

  /** Without its sealed proxy a program would go out on another way than the user has chosen, so it waits for the keys. */
  async function keysFor(account: NetAccount | undefined) {
    const { policy, proxies: list } = file.read()
    const proxyId = policy.mode === 'system' ? '' : account?.proxyId || policy.defaultProxyId
    if (account?.secret || list.find(({ id }) => id === proxyId)?.secret) await keysSettled()
  }

  async function routeOf(account: NetAccount | undefined): Promise<Route> {
    await keysFor(account)
    const asked = file.read()
    const problem = file.problem()
    if (problem) return { way: 'blocked', reason: problem }
    const route = await decideRoute(asked, account, { tunnels, vpnAdapters: presentVpn })
    // A tunnel takes seconds to open or to fail, and the user may have chosen another way meanwhile.
    return JSON.stringify(file.read().policy) === JSON.stringify(asked.policy) ? route : routeOf(account)
  }

  const planner = createPlanner({
    file,
    accounts,
    routeOf,
    router: () => router,
  })

  /** Starts tunnels, also forwarders used before: a pane that outlived the last run may still go through one. */
  async function startTunnels(): Promise<void> {
    const { policy, accounts: all, proxies: list } = file.read()
    if (policy.mode === 'system') return
    const chosen = [policy.defaultProxyId, ...all.map(({ proxyId }) => proxyId)]
    const inUse = list.filter(({ id, localPort, needsEngine }) => chosen.includes(id) || (localPort && !needsEngine))
    await Promise.all(inUse.map(({ id }) => tunnels.ensure(id)))
  }

  async function probeTunnel(id: string, geo: boolean): Promise<Tunnel> {
    const status = await tunnels.ensure(id)
    const url = tunnels.urlOf(id)
    if (status.state !== 'up' || !url) return status
    const found = await probe((address, init) => fetchThrough(url, address, init), geo)
    const error = found.error && (tunnels.lastFailure(id) ?? found.error)
    return tunnels.noteProbe(id, { ...found, error }) ?? status
  }

  async function accountViews(): Promise<ProviderAccount[]> {
    const { accounts: all, policy } = file.read()
    const shown = all.filter(({ id }) => id !== CLAUDE_ROUTER_ID || router || policy.claudeAccountId === id)
    const routerReady = async () => (await router?.ready().catch(() => false)) === true
    return Promise.all(
      shown.map(async (account) =>
        account.id === CLAUDE_ROUTER_ID ? { ...account, ready: await routerReady() } : accounts.viewOf(account),
      ),
    )
  }

  /** Changes the engine, one change at a time; the tunnels in use run again afterwards. */
  const changeEngine = (change: () => Promise<void>) =>
    engineChanges.run(async (): Promise<Result<object>> => {
      try {
        await change()
        return { ok: true }
      } catch (error) {
        return { ok: false, error: networkReason(error) }
      } finally {
        onChange()
        void startTunnels()
      }
    })

  return {
    ...proxies,
    ...accounts,
    ...planner,
    on: events.on,
    tunnelPorts: () => file.read().proxies.flatMap(({ localPort }) => localPort || []),
    tunnelUrl: (proxyId: string) => tunnels.urlOf(proxyId),
    getPolicy: (): NetPolicy => file.read().policy,
    termsOf: (program: string, accountId?: string): string => termsOf(file.read(), program, accountId, router),
    /** The user demands a VPN, and there is none now. */
    lacksVpn,
    /** A VPN that is lost later, perhaps for seconds, ends nothing: agents only don't start without it. */
    isPastVpn: (): boolean => presentVpn().length === 0 && isPastVpn,
    /** Names all that `choicesChanged` tells of, and whether a VPN that the user demands is missing. */
    choices(): string {
      return sha256(`${choicesOf(file.read())} ${lacksVpn()} ${router?.model()} ${router?.opencodeModel()}`)
    },

    async start(): Promise<void> {
      await tunnels.sweep()
      await startTunnels()
    },

    shutdownNetGuard: () => Promise.all([tunnels.stopAll(), file.settled()]),

    setRouterHooks(hooks: RouterHooks | undefined): void {
      router = hooks
      onChange()
    },

    routerReachable: async () => (await router?.reachable()) ?? false,

    async snapshot(): Promise<Omit<NetSnapshot, 'behind'>> {
      const [engineStatus, views] = await Promise.all([engine.status(), accountViews()])
      const { policy, proxies: list } = file.read()
      return {
        proxies: list.map(viewOf),
        accounts: views,
        policy,
        engine: engineStatus,
        tunnels: tunnels.list(),
        diagnostics: { vpn: vpnAdapters(), systemProxy: systemProxy() },
        encrypted: keychain.available(),
        path: file.path,
        problem: file.problem(),
      }
    },

    /** `replaces`: nothing changes when the user has another Claude account by then than this one. */
    async setPolicy(changes: Partial<NetPolicy>, replaces?: string): Promise<NetPolicy> {
      const { mode, defaultProxyId, requireVpn, claudeAccountId } = changes
      const policy = await file.change((next) => {
        const { policy: now } = next
        if (replaces !== undefined && now.claudeAccountId !== replaces) return now
        now.mode = mode ?? now.mode
        now.requireVpn = requireVpn ?? now.requireVpn
        if (defaultProxyId !== undefined) now.defaultProxyId = proxyIdIn(next, defaultProxyId)
        const account = next.accounts.find(({ id, provider }) => id === claudeAccountId && provider === 'claude')
        if (claudeAccountId === '' || claudeAccountId === builtinAccountId('claude')) now.claudeAccountId = ''
        else if (account) now.claudeAccountId = account.id
        return now
      })
      if (policy.mode === 'system') await tunnels.stopAll()
      else void startTunnels()
      return policy
    },

    async updateAccount(id: string, patch: AccountPatch): Promise<boolean> {
      const updated = await accounts.updateAccount(id, patch)
      if (updated && patch.proxyId) void startTunnels()
      return updated
    },

    /** Another subsystem keeps a choice of the user's that decides about routes and logins too, and it has changed. */
    tellChoice() {
      events.emit('choicesChanged')
      onChange()
    },

    async removeProxy(id: string): Promise<boolean> {
      const removed = await forget(id)
      await tunnels.stop(id)
      return removed
    },

    async testProxy(id: string, geo: boolean): Promise<Tunnel | null> {
      if (!find(id)) return null
      const first = await probeTunnel(id, geo)
      // Whatever the service said, it has been reached.
      if (first.latencyMs !== undefined || first.state !== 'up') return first
      // Only an engine can hang. A forwarder that is started anew would cut the answers that pass through it.
      if (first.mode === 'engine') await tunnels.stop(id)
      return probeTunnel(id, geo)
    },

    async checkNow(proxyId?: string): Promise<RouteCheck> {
      if (!proxyId) {
        const { reachable, checkedAt: _at, ...found } = await probe(fetchAsPrograms, true)
        return { ok: reachable, via: 'direct', ...found }
      }
      const proxyName = find(proxyId)?.name
      const tunnel = proxyName === undefined ? undefined : await probeTunnel(proxyId, true)
      if (tunnel?.state !== 'up') return { ok: false, via: 'tunnel', proxyName, error: 'туннель не поднялся' }
      const { reachable = false, latencyMs, exitIp, location, error } = tunnel
      return { ok: reachable, via: 'tunnel', proxyName, latencyMs, exitIp, location, error }
    },

    installTunnelEngine: (onPercent: (percent: number) => void) =>
      changeEngine(() => engine.install(onPercent, () => tunnels.stopAll('engine'))),

    removeTunnelEngine: () => changeEngine(() => tunnels.stopAll('engine').then(engine.remove)),
  }
}

export type NetGuard = ReturnType<typeof createNetGuard>
