import { setTimeout as pause } from 'node:timers/promises'
import type { Keychain } from '#desktop'
import { globalPath, type Settings, type StateStore, yeltoDir } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import { routeOpencodeRuns } from '#main/programs/sessions'
import type { LaunchStage, Terminals } from '#main/programs/terminals'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import { serialQueue } from '#shared/base'
import { builtinAccountId, CLAUDE_ROUTER_ID } from '#shared/programs/network'
import type { Pane } from '#shared/window/state'
import { createLoginWatch } from './accounts/login-watch.ts'
import { createNetGuard } from './guard.ts'
import { ostrelRequests } from './ostrel.ts'
import { previewProxyText } from './proxies.ts'
import { vpnAdapters } from './route.ts'
import { terminalPoolBlock } from './terminal-pool.ts'
import { createTunnelEngine, engineRelease } from './tunnels/engine.ts'
import { type TunnelDeps, TunnelManager } from './tunnels/manager.ts'
import { proxyEnv } from './tunnels/tunnel.ts'

/** Changes come in bursts, and each snapshot reads the programs' login files. */
const ANNOUNCE_MS = 30
const ENGINE_START_MS = 6000
/** Nothing listens there. */
const CLOSED_PROXY = 'http://127.0.0.1:9'

type TunnelSource = Pick<TunnelDeps, 'folder' | 'parsedProxy' | 'proxyPort'>

export interface NetworkDeps {
  settings: Settings
  shell: Pick<Shell, 'broadcast'>
  stored: Pick<ProfileData, 'on' | 'keysSettled'> & { keychain: Keychain; state: Pick<StateStore, 'loadState'> }
  terminals: Terminals
}

/** Whoever starts an agent program or asks a model vendor asks here first: which route, which account, or why not. */
export function createNetwork({ settings, shell, stored, terminals }: NetworkDeps) {
  const announcements = serialQueue()
  let announced = true
  function announce() {
    if (!announced) return
    announced = false
    const tell = async () => {
      await pause(ANNOUNCE_MS, undefined, { ref: false })
      announced = true
      shell.broadcast('net:changed', await guard.snapshot())
    }
    announcements.run(tell).catch((error) => console.error('[network]', error))
  }

  const others: TunnelManager[] = []
  const engine = createTunnelEngine(globalPath('tunnel-engine'), engineRelease)
  const guard = createNetGuard({
    folder: yeltoDir(),
    keychain: stored.keychain,
    keysSettled: stored.keysSettled,
    engine,
    vpnAdapters,
    onChange: announce,
    engineStartMs: ENGINE_START_MS,
  })
  // Sealed links could not be read before.
  stored.on('keysOpenedLate', () => guard.start().finally(announce))
  /** For an agent program that has work on this computer, such as its settings: without a route it reaches nothing. */
  async function envForLocalWork(provider: string): Promise<Record<string, string>> {
    const env = await guard.envForProvider(provider).catch(() => null)
    return env ?? proxyEnv(CLOSED_PROXY)
  }
  // Sessions are read also when the model's account can't be used.
  routeOpencodeRuns(() => envForLocalWork('opencode'))

  const logins = createLoginWatch({
    async storeToken(accountId, token) {
      const stored = await guard.setAccountToken(accountId, token)
      if (!stored.ok) throw new Error(stored.error)
    },
    codexLogin: guard.codexLogin,
    tell: (paneId, text, good) => terminals.notePane(paneId, text, good ? 'green' : 'yellow'),
    onSignedIn: announce,
  })
  terminals.on('output', logins.feedPaneOutput)
  terminals.on('exited', ({ paneId }) => logins.forgetPane(paneId))

  /** The account that each pane's program was started with, also where the pane names none. */
  const startedWith = new Map<string, string | undefined>()
  const accountOf = ({ agent, accountId }: Pane) =>
    accountId || (agent === 'claude' ? guard.getPolicy().claudeAccountId : '')
  // The programs of saved panes may have outlived the last run.
  stored.on('workspacesLoaded', ({ workspaces }) => {
    for (const pane of workspaces.flatMap(({ panes }) => panes)) startedWith.set(pane.id, accountOf(pane))
  })

  async function panesOf(accountId: string): Promise<number> {
    // What runs is known without the saved state; that adds the panes which will change to the account.
    const saved = await stored.state.loadState().catch(() => undefined)
    const choices = saved?.workspaces.flatMap(({ panes }) => panes.map((pane) => [pane.id, accountOf(pane)] as const))
    const users = [...startedWith, ...(choices ?? [])].filter(([id, used]) => used === accountId && terminals.has(id))
    return new Map(users).size
  }

  const plan: LaunchStage = {
    name: 'plan',
    async run({ options, extras }) {
      const { paneId, agent } = options
      const { env, settingsEnv, model, note, block, loginWatch, accountId } = await guard.planSpawn(options)
      const pooled = agent === 'claude' && accountId === builtinAccountId('claude')
      const refuse = block ?? (pooled ? terminalPoolBlock() : undefined)
      if (refuse) return { refuse }
      if (note) terminals.notePane(paneId, note)
      Object.assign(extras.env, env)
      extras.pinnedEnv = env
      Object.assign(extras.settingsEnv, settingsEnv)
      if (model) extras.model = model
      logins.notePaneSpawn(paneId, loginWatch)
      startedWith.set(paneId, accountId)
    },
  }
  terminals.on('released', (paneId) => void startedWith.delete(paneId))

  const subsystem = {
    requests: {
      ...ostrelRequests,
      'net:snapshot': guard.snapshot,
      'net:preview': previewProxyText,
      'net:addProxies': (text, name) => guard.addProxies(text, name),
      'net:renameProxy': guard.renameProxy,
      'net:removeProxy': guard.removeProxy,
      'net:revealProxy': guard.revealProxy,
      'net:testProxy': guard.testProxy,
      'net:setPolicy': guard.setPolicy,
      'net:check': guard.checkNow,
      'net:addAccount': guard.addAccount,
      'net:updateAccount': guard.updateAccount,
      async 'net:removeAccount'(id) {
        const panes = guard.getAccount(id)?.builtin === false ? await panesOf(id) : 0
        if (panes === 0) return guard.removeAccount(id)
        throw new Error(`Аккаунт используют запущенные панели (${panes}). Закройте их и повторите удаление.`)
      },
      'net:setAccountToken': guard.setAccountToken,
      'net:loginCommand': (id) => guard.loginCommand(id, settings.current()),
      'net:engineInstall': (page) =>
        guard.installTunnelEngine((percent) => page.isDestroyed() || page.send('net:engineProgress', percent)),
      'net:engineRemove': guard.removeTunnelEngine,
    },
    stages: { plan },
    start: [{ name: 'netGuard', after: ['settings', 'ptyd'], run: guard.start }],
    quit: { kills: [{ name: 'netGuard', run: guard.shutdownNetGuard }] },
  } satisfies Subsystem

  const {
    planSpawn,
    envForProvider,
    fetchForProvider,
    wayForRunning,
    listAccountsSync,
    getAccount,
    codexHomeFor,
    codexLogin,
  } = guard
  const { getPolicy, setPolicy, setRouterHooks, routerReachable } = guard
  return {
    ...subsystem,
    on: guard.on,
    planSpawn,
    envForProvider,
    envForLocalWork,
    fetchForProvider,
    wayForRunning,
    listAccountsSync,
    getAccount,
    codexHomeFor,
    codexLogin,
    getPolicy,
    setPolicy,
    setRouterHooks,
    routerReachable,
    /** The pane's program was started on the model router's account. */
    onRouter: (paneId: string) => startedWith.get(paneId) === CLAUDE_ROUTER_ID,
    tunnelPorts: () => [guard.tunnelPorts(), ...others.map((tunnels) => tunnels.ports())].flat(),
    /** Some kinds of proxy need it. */
    hasTunnelEngine: async () => !!(await engine.find()),
    /** Tunnels through proxies that are not in the user's list. */
    openTunnels(source: TunnelSource): TunnelManager {
      const tunnels = new TunnelManager({ ...source, engine, onStatus() {}, engineStartMs: ENGINE_START_MS })
      others.push(tunnels)
      return tunnels
    },
  }
}

export type Network = ReturnType<typeof createNetwork>
