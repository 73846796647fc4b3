import { setTimeout as pause } from 'node:timers/promises'
import type { Keychain } from '#desktop'
import {
  codexSignedInAs,
  globalPath,
  hasOtherCodexLogin,
  type Settings,
  type StateStore,
  yeltoDir,
  yeltoPath,
} from '#main/base/platform'
import { hasWay, limitWays } from '#main/base/processes'
import type { Subsystem } from '#main/base/subsystem'
import { routeOpencodeRuns } from '#main/programs/sessions'
import type { LaunchStage, SpawnOptions, Terminals } from '#main/programs/terminals'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import { createEvents, serialQueue } from '#shared/base'
import { pickEnv } from '#shared/platform'
import { harnessOf } from '#shared/programs/harness'
import { type AccountProvider, builtinAccountId, CLAUDE_ROUTER_ID, type NetSnapshot } from '#shared/programs/network'
import type { Pane } from '#shared/window/state'
import { createLoginWatch } from './accounts/login-watch.ts'
import { createNetGuard } from './guard.ts'
import { ostrelRequests } from './ostrel.ts'
import { createPaneStarts, type FolderChoice, type PaneStart } from './pane-starts.ts'
import type { SpawnPlan } from './plan.ts'
import { previewProxyText } from './proxies.ts'
import { vpnAdapters } from './route.ts'
import { terminalPoolBlock } from './terminal-pool.ts'
import { createTunnelEngine, engineRelease } from './tunnels/engine.ts'
import { type TunnelDeps, TunnelManager } from './tunnels/manager.ts'
import { proxyEnv } from './tunnels/tunnel.ts'

/** Changes come in bursts, and each snapshot reads the programs' login files. */
const ANNOUNCE_MS = 30
const ENGINE_START_MS = 6000
/** Nobody tells when a VPN is connected. */
const VPN_LOOK_MS = 3000
/** Nothing listens there. */
const CLOSED_PROXY = 'http://127.0.0.1:9'
const WAY_CLOSED = 'Защита сети изменилась, пока агент запускался: прежний путь закрыт. Запустите агента ещё раз.'

interface NetworkEvents {
  choicesChanged: []
  /** The pane's program was refused for want of the VPN that the user demands, and can start now. */
  vpnBack: [paneId: string]
}

interface TunnelSource extends Pick<TunnelDeps, 'folder' | 'parsedProxy' | 'proxyPort'> {
  /** Where its tunnels listen, or will again. */
  ports(): number[]
}

export interface NetworkDeps {
  settings: Settings
  shell: Pick<Shell, 'broadcast'>
  stored: Pick<ProfileData, 'on' | 'keysSettled'> & { keychain: Keychain; state: Pick<StateStore, 'loadState'> }
  terminals: Terminals
}

/** Asked before every start of an agent program or question to a model vendor: which route and account, or why not. */
export function createNetwork({ settings, shell, stored, terminals }: NetworkDeps) {
  const announcements = serialQueue()
  let announced = true
  function announce() {
    if (!announced) return
    announced = false
    const tell = async () => {
      await pause(ANNOUNCE_MS, undefined, { ref: false })
      announced = true
      shell.broadcast('net:changed', await snapshot())
    }
    announcements.run(tell).catch((error) => console.error('[network]', error))
  }

  const events = createEvents<NetworkEvents>('network')
  const others: TunnelSource[] = []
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
  /** Also of tunnels that are down at the moment: who asks there gets no answer, and goes round nothing. */
  const tunnelPorts = () => [guard.tunnelPorts(), ...others.map((source) => source.ports())].flat()
  /** The proxies through which agent programs may go out; nothing while any way will do. */
  function waysLeft(): string[] | undefined {
    if (guard.isPastVpn()) return [CLOSED_PROXY]
    return guard.getPolicy().mode === 'strict'
      ? [CLOSED_PROXY, ...tunnelPorts().map((port) => `http://127.0.0.1:${port}`)]
      : undefined
  }
  limitWays(waysLeft)
  const isOnRouter = () => guard.getPolicy().claudeAccountId === CLAUDE_ROUTER_ID
  let choicesMade = 0
  guard.on('choicesChanged', () => {
    // Who waits for his subscription does not want to pay for what it includes.
    if (!isOnRouter()) choicesMade++
    limitWays(waysLeft)
    events.emit('choicesChanged')
  })

  /** Panes whose programs wait for the VPN: after a start of the computer that often comes later than the application. */
  const withoutVpn = new Set<string>()
  let vpnLook: NodeJS.Timeout | undefined
  function awaitVpn(paneId: string) {
    withoutVpn.add(paneId)
    vpnLook ??= setInterval(lookForVpn, VPN_LOOK_MS).unref()
  }
  function lookForVpn() {
    if (withoutVpn.size > 0 && guard.lacksVpn()) return
    clearInterval(vpnLook)
    vpnLook = undefined
    for (const paneId of [...withoutVpn]) if (withoutVpn.delete(paneId)) events.emit('vpnBack', paneId)
  }
  terminals.on('spawned', ({ options }) => withoutVpn.delete(options.paneId))
  terminals.on('removed', (paneId) => withoutVpn.delete(paneId))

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

  const starts = createPaneStarts(yeltoPath('pane-starts.json'))
  /** An account that the pane had with another agent is none of its own any more. */
  function accountOf({ agent, accountId = '' }: Pick<Pane, 'agent' | 'accountId'>): string {
    const provider = guard.getAccount(accountId)?.provider
    if (provider && (provider === agent || agent === 'custom')) return accountId
    return agent === 'claude' ? guard.getPolicy().claudeAccountId : ''
  }

  /** Why the account must stay: the panes that use it would go on in another one, and tell that one their conversations. */
  async function whyInUse(accountId: string): Promise<string | undefined> {
    // What runs is known without the saved state; that adds the panes which will change to the account.
    const saved = await stored.state.loadState().catch(() => undefined)
    const workspaces = saved?.workspaces ?? []
    const choices = workspaces.flatMap(({ panes }) => panes.map((pane) => [pane.id, accountOf(pane)] as const))
    const present = starts.entries().map(([id, start]) => [id, start.accountId] as const)
    const users = [...present, ...choices].filter(([id, used]) => used === accountId && terminals.has(id))
    const running = new Set(users.map(([id]) => id)).size
    if (running > 0) return `Аккаунт используют запущенные панели (${running}). Закройте их и повторите удаление.`

    const provider = guard.getAccount(accountId)?.provider
    const isResting = (pane: Pane) => pane.accountId === accountId && pane.agent === provider
    const places = workspaces.filter(({ archived, panes }) => !archived && panes.some(isResting))
    if (places.length === 0) return undefined
    const names = places.map(({ name }) => `«${name}»`).join(', ')
    return `Аккаунт выбран у спящих панелей в воркспейсах: ${names}. Выберите им другой («⋯» → «Модель и усилия») или закройте их и повторите удаление.`
  }

  /**
   * A pane for a sign-in that was left open would begin it again at each start of the application, and Codex throws the login of
   * before away as it begins.
   */
  async function whySignedIn({ freshSession, byUser }: SpawnOptions, { loginWatch }: SpawnPlan) {
    const account = loginWatch && !freshSession && !byUser ? guard.getAccount(loginWatch.accountId) : undefined
    if (!account || !(await guard.viewOf(account)).ready) return undefined
    return `Вход в аккаунт «${account.name}» уже сохранён. Эту панель можно закрыть.`
  }

  /** Nothing for the main one. */
  const ownCodexHome = (accountId = '') =>
    guard.getAccount(accountId)?.builtin === false ? guard.codexHomeFor(accountId) : undefined
  const signedInAs = (accountId?: string) => codexSignedInAs(ownCodexHome(accountId))

  const plan: LaunchStage = {
    name: 'plan',
    async run({ options, extras }) {
      const { paneId, agent } = options
      // Before the plan: what is chosen meanwhile makes the program one that has to start anew.
      const program = harnessOf(options) ?? agent
      const terms = agent === 'shell' ? undefined : guard.termsOf(program, options.accountId)
      const launch = await guard.planSpawn({ ...options, hasTerminal: true })
      const { env, settingsEnv, apiKeyHelper, model, note, block, loginWatch, accountId } = launch
      const pooled = agent === 'claude' && accountId === builtinAccountId('claude')
      if (block && guard.lacksVpn()) awaitVpn(paneId)
      const refuse = block ?? (pooled ? terminalPoolBlock() : await whySignedIn(options, launch))
      if (refuse) return { refuse }
      if (note) terminals.notePane(paneId, note)
      Object.assign(extras.env, env)
      extras.pinnedEnv = env
      Object.assign(extras.settingsEnv, settingsEnv)
      extras.apiKeyHelper = apiKeyHelper
      if (model) extras.model = model
      logins.notePaneSpawn(paneId, loginWatch)
      const login = program === 'codex' ? signedInAs(accountId) : undefined
      starts.note(paneId, { agent: program, named: options.accountId, accountId, terms, signedInAs: login })
    },
  }
  /** After all others: the user may have closed the planned way while they prepared the program. */
  const way: LaunchStage = {
    name: 'way',
    run: ({ options, extras }) =>
      options.agent === 'shell' || hasWay(extras.env, waysLeft()) ? undefined : { refuse: WAY_CLOSED },
  }
  terminals.on('spawned', ({ options: { paneId, agent }, extras }) => {
    // Another stage of the launch may have given the pane another tunnel.
    starts.note(paneId, { agent, ...starts.get(paneId), proxy: pickEnv(extras.env, 'HTTPS_PROXY') })
    announce()
  })
  // Codex empties its title as it ends. The user may sign in to another account then, and start it anew in the pane's shell.
  terminals.mirror.on('title', (paneId, title) => {
    const start = starts.get(paneId)
    if (!title && start?.signedInAs) starts.note(paneId, { ...start, signedInAs: undefined })
  })
  terminals.on('released', starts.forget)
  terminals.on('removed', starts.forget)

  const accountOfPane = (paneId: string) => starts.get(paneId)?.accountId
  const running = () => starts.entries().filter(([paneId]) => terminals.has(paneId))
  const chosenAnew: ((start: PaneStart) => boolean)[] = []
  /** The agents whose programs still have the route or the login of before. */
  const panesBehind = () =>
    running().filter(([, start]) => {
      const { agent, named, terms, accountId, signedInAs } = start
      return (
        (terms && terms !== guard.termsOf(agent, named)) ||
        hasOtherCodexLogin(signedInAs, ownCodexHome(accountId)) ||
        chosenAnew.some((isBehind) => isBehind(start))
      )
    })
  /** The panes that must not go on: the way that they take is closed now. */
  function panesCutOff() {
    const ways = waysLeft()
    const cutOff = running().filter(([, { proxy }]) => !hasWay({ HTTPS_PROXY: proxy }, ways))
    return cutOff.map(([paneId, { agent }]) => ({ paneId, agent }))
  }

  async function snapshot(): Promise<NetSnapshot> {
    const behind = panesBehind().map(([paneId, { accountId = '' }]) => ({ paneId, accountId }))
    return { ...(await guard.snapshot()), behind }
  }

  function end() {
    clearInterval(vpnLook)
    return Promise.all([guard.shutdownNetGuard(), starts.settled()])
  }

  const subsystem = {
    requests: {
      ...ostrelRequests,
      // In turn with the news, which an older answer would undo.
      'net:snapshot': () => announcements.run(snapshot),
      'net:preview': previewProxyText,
      'net:addProxies': (text, name) => guard.addProxies(text, name),
      'net:renameProxy': guard.renameProxy,
      async 'net:removeProxy'(id) {
        const panes = running().filter(([, { proxy }]) => proxy && proxy === guard.tunnelUrl(id)).length
        if (panes === 0) return guard.removeProxy(id)
        throw new Error(
          `Через этот прокси работают запущенные панели (${panes}). Выберите для них другой или закройте их и повторите удаление.`,
        )
      },
      'net:revealProxy': guard.revealProxy,
      'net:testProxy': guard.testProxy,
      'net:setPolicy': (changes) => guard.setPolicy(changes),
      'net:check': guard.checkNow,
      'net:addAccount': guard.addAccount,
      'net:updateAccount': guard.updateAccount,
      async 'net:removeAccount'(id) {
        const reason = guard.getAccount(id)?.builtin === false ? await whyInUse(id) : undefined
        if (reason) throw new Error(reason)
        return guard.removeAccount(id)
      },
      'net:setAccountToken': guard.setAccountToken,
      'net:loginCommand': (id) => guard.loginCommand(id, settings.current()),
      'net:engineInstall': (page) =>
        guard.installTunnelEngine((percent) => page.isDestroyed() || page.send('net:engineProgress', percent)),
      'net:engineRemove': guard.removeTunnelEngine,
    },
    stages: { plan, way },
    start: [{ name: 'netGuard', after: ['settings', 'ptyd'], run: guard.start }],
    upkeep: [{ name: 'removed-accounts', run: () => guard.tidyRemoved() }],
    quit: { kills: [{ name: 'netGuard', run: end }] },
  } satisfies Subsystem

  const {
    planSpawn,
    envForProvider,
    fetchForProvider,
    fetchForService,
    wayForRunning,
    listAccountsSync,
    getAccount,
    codexHomeFor,
    codexLogin,
    noteLogin,
  } = guard
  const { getPolicy, lacksVpn, setPolicy, setRouterHooks, routerReachable } = guard
  return {
    ...subsystem,
    on: events.on,
    planSpawn,
    envForProvider,
    envForLocalWork,
    fetchForProvider,
    fetchForService,
    wayForRunning,
    listAccountsSync,
    getAccount,
    codexHomeFor,
    codexLogin,
    codexSignedInAs: signedInAs,
    noteLogin,
    getPolicy,
    lacksVpn,
    setPolicy,
    setRouterHooks,
    routerReachable,
    /** Whether the pane's program gets through to its model service now, or without a pane one that starts. */
    reachOf: (program: AccountProvider, paneId = '') => guard.reachOf(program, starts.get(paneId)),
    /** The account on which the pane's program was started, also when the pane names none. */
    accountOfPane,
    /** Who was signed in to Codex then. */
    codexLoginOfPane: (paneId: string) => starts.get(paneId)?.signedInAs,
    /** The pane's program was started on the model router's account. */
    onRouter: (paneId: string) => accountOfPane(paneId) === CLAUDE_ROUTER_ID,
    tunnelPorts,
    waysLeft,
    panesBehind: () => panesBehind().map(([paneId]) => paneId),
    panesCutOff,
    choices: guard.choices,
    /**
     * How often `choicesChanged` has come while Claude Code didn't go by the model router. Work that waits for the end of a
     * limit or an outage tries again when that changes.
     */
    choicesMade: () => choicesMade,
    /** The same for tasks, whose last turn may be older than other choices. Nothing while Claude Code goes by the router. */
    choicesForTasks: () => (isOnRouter() ? undefined : choicesMade),
    tellChoice: guard.tellChoice,
    /** For who keeps such a choice: notes with which one the pane's program starts. */
    noteChoice: (paneId: string, agent: string, choice: FolderChoice) =>
      starts.note(paneId, { ...starts.get(paneId), agent, ...choice }),
    /** Tells whether a program was started before that choice changed. */
    followPanes: (isBehind: (start: PaneStart) => boolean) => void chosenAnew.push(isBehind),
    /** Whether the tunnel engine is installed, which some kinds of proxy need. */
    hasTunnelEngine: async () => !!(await engine.find()),
    /** Tunnels through proxies that are not in the user's list. */
    openTunnels(source: TunnelSource): TunnelManager {
      others.push(source)
      return new TunnelManager({ ...source, engine, onStatus() {}, engineStartMs: ENGINE_START_MS })
    },
  }
}

export type Network = ReturnType<typeof createNetwork>
