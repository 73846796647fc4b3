import { fetchAsPrograms, isUntrusted } from '#main/base/http'
import { codexHome, profileEnv } from '#main/base/platform'
import { messageOf } from '#shared/base'
import { harnessOf, NO_WAY_OUT, type ProgramFailure } from '#shared/programs/harness'
import { type AccountProvider, CLAUDE_ROUTER_ID } from '#shared/programs/network'
import { type Accounts, signsIn } from './accounts/accounts.ts'
import { linePast } from './accounts/codex-homes.ts'
import type { LoginWatch } from './accounts/login-watch.ts'
import { directLoopbackIn, withRouterToken } from './accounts/other-sign-in.ts'
import { ownService } from './own-service.ts'
import type { PaneStart } from './pane-starts.ts'
import type { NetAccount, PolicyFile } from './policy-file.ts'
import { accountFor, type Route } from './route.ts'
import type { RouterHooks } from './router.ts'
import { fetchThrough, serves, type Way } from './tunnels/request.ts'
import { proxyEnv } from './tunnels/tunnel.ts'

type Env = Record<string, string>

const SETTINGS = 'Настройки → Прокси и аккаунты'
const NO_ROUTER = 'Yelto Router ещё не запущен в приложении'
const ROUTER_ADVICE =
  ' Панель не запущена: выберите другой аккаунт Claude кнопкой агента в шапке панели или откройте Настройки → Yelto Router.'

export interface PlannedLaunch {
  paneId: string
  /** "claude", "codex", "custom" or "shell" */
  agent: string
  cwd?: string
  cols?: number
  rows?: number
  accountId?: string
  customCommand?: string
  engineId?: string
  /** In which the program can ask the user. */
  hasTerminal?: boolean
}

/** What the guard adds to one launch, or why it forbids it. */
export interface SpawnPlan {
  env: Env
  /** For Claude Code's settings of this launch: they win over the user's own, which the environment does not. */
  settingsEnv: Env
  /** For the same settings. Empty: the program takes no key by the command that other settings name. */
  apiKeyHelper?: string
  model?: string
  note?: string
  block?: string
  /** What kind of failure the block is, where somebody could wait for its end. */
  failure?: ProgramFailure
  /** The account that the program will use. */
  accountId?: string
  loginWatch?: LoginWatch
}

/** `closed`: the user allows no way out as things are. `unserved`: as far as we see; the program may have a proxy of its own. */
export type Reach = 'served' | 'unserved' | 'closed'

export interface PlanDeps {
  file: PolicyFile
  accounts: Accounts
  routeOf(account: NetAccount | undefined): Promise<Route>
  router(): RouterHooks | undefined
}

/** Claude Code would fetch its plugins by SSH, which knows no proxy. */
const WITHOUT_SSH = { CLAUDE_CODE_PLUGIN_PREFER_HTTPS: '1' }

const envOf = (route: Route, program: string): Env =>
  route.way === 'tunnel' ? { ...proxyEnv(route.url), ...(program === 'claude' && WITHOUT_SSH) } : {}

/** For the settings of Claude Code. A tunnel's part of them names this machine itself. */
const claudeWay = async (route: Route, cwd?: string): Promise<Env> =>
  route.way === 'tunnel' ? envOf(route, 'claude') : directLoopbackIn(cwd)

const notSignedIn = ({ name, secret }: NetAccount): string =>
  secret
    ? `Вход в аккаунт «${name}» не расшифрован: ключница ОС закрыта или сменилась. Откройте её и перезапустите YeltoCode или войдите заново: ${SETTINGS}.`
    : `В аккаунт «${name}» не выполнен вход: ${SETTINGS} → «Войти».`

/** The three questions of those who start an agent program or ask a model vendor. */
export function createPlanner({ file, accounts, routeOf, router }: PlanDeps) {
  /** Nothing while the application has not started the router. */
  async function routerLaunch(cwd?: string) {
    const launch = await router()?.claude()
    return launch && 'env' in launch ? withRouterToken(launch, cwd) : launch
  }

  async function routerPart(cwd?: string): Promise<Partial<SpawnPlan>> {
    try {
      const launch = await routerLaunch(cwd)
      if (!launch) return { block: `${NO_ROUTER} — попробуйте через пару секунд.` }
      return 'block' in launch ? { block: launch.block + ROUTER_ADVICE } : launch
    } catch (error) {
      return { block: `Yelto Router: ${messageOf(error)}` }
    }
  }

  const opencodePart = async (): Promise<Partial<SpawnPlan>> =>
    (await router()
      ?.opencode()
      .catch((error) => ({ note: `Yelto Router для OpenCode не подключён: ${messageOf(error)}` }))) ?? {}

  function loginPart({ id, provider, name }: NetAccount): Partial<SpawnPlan> {
    const env: Env = provider === 'codex' ? { CODEX_HOME: accounts.codexHomeFor(id) } : {}
    return { env, loginWatch: { accountId: id, provider, name } }
  }

  async function accountPart(account: NetAccount, launch: PlannedLaunch): Promise<Partial<SpawnPlan>> {
    if (account.id === CLAUDE_ROUTER_ID) return routerPart(launch.cwd)
    return (await accounts.loginOf(account, launch)) ?? { block: notSignedIn(account) }
  }

  /** A plain terminal always starts. In the strict mode it gets the proxy too: an agent can be started in it by hand. */
  async function shellPart(): Promise<Partial<SpawnPlan>> {
    if (file.read().policy.mode !== 'strict') return {}
    const route = await routeOf(undefined)
    if (route.way !== 'blocked') return { env: envOf(route, 'shell') }
    if (route.url) return { env: proxyEnv(route.url), note: `Защита сети: ${route.reason}.` }
    return { note: `Защита сети: ${route.reason}. Этот терминал ходит в сеть напрямую — не запускайте в нём агентов.` }
  }

  /** `past`: why the program would not keep to the tunnel, though that is up. */
  async function programRoute(account: NetAccount | undefined): Promise<Route & { past?: string }> {
    const route = await routeOf(account)
    if (route.way === 'blocked' || account?.provider !== 'codex') return route
    const { policy, proxies } = file.read()
    const chosen = proxies.find(({ id }) => id === (account.proxyId || policy.defaultProxyId))
    const home = account.builtin ? codexHome() : accounts.codexHomeFor(account.id)
    const line = route.way === 'tunnel' && linePast(chosen?.server ?? '', home)
    if (!line) return route
    const past = `Codex пойдёт мимо выбранного прокси: так велит ${line}. Уберите эту строку или выберите такое же подключение в YeltoCode`
    return policy.mode === 'strict' || account.strict ? { way: 'blocked', reason: past, past } : { ...route, past }
  }

  async function partsOf(launch: PlannedLaunch): Promise<Partial<SpawnPlan>[]> {
    const { agent, accountId = '', customCommand = '' } = launch
    if (agent === 'shell') return [await shellPart()]
    const named = accounts.getAccount(accountId)
    const login = agent === 'custom' && named && !named.builtin && signsIn(named, customCommand) ? named : undefined
    const account = login ?? accountFor(file.read(), agent, accountId)
    const route = await programRoute(account)
    if (route.way === 'blocked') {
      return [{ block: `Защита сети: ${route.reason}. Запуск отменён: ${SETTINGS}.`, failure: NO_WAY_OUT }]
    }

    const settingsEnv = agent === 'claude' ? await claudeWay(route, launch.cwd) : {}
    const parts: Partial<SpawnPlan>[] = [{ env: envOf(route, agent), settingsEnv }]
    if (route.way === 'fallback') parts.push({ note: `Защита сети: ${route.reason}. Агент идёт в сеть напрямую.` })
    if (route.past) parts.push({ note: `Защита сети: ${route.past}.` })
    if (account && accountId && !named) parts.push({ note: `Аккаунт панели удалён: работает «${account.name}».` })
    if (account) await accounts.prepare(account)
    if (account) parts.push({ accountId: account.id }, login ? loginPart(login) : await accountPart(account, launch))
    else if (harnessOf(launch) === 'opencode') parts.push(await opencodePart())
    return parts
  }

  /**
   * For requests on behalf of programs that run already: they were launched with the way round a dead proxy, if the user
   * allows one. Null when the route is closed.
   */
  async function wayForRunning(provider: string, accountId: string): Promise<Way | null> {
    const route = await routeOf(accountFor(file.read(), provider, accountId))
    if (route.way === 'tunnel') return { tunnel: route.url }
    return route.way === 'blocked' ? null : {}
  }

  async function fetchBy(route: Route, url: string, init: RequestInit): Promise<Response | null> {
    if (route.way === 'direct') return fetchAsPrograms(url, init)
    if (route.way !== 'tunnel') return null
    return fetchThrough(route.url, url, init).catch((error) => {
      // Somebody has answered at the other end of the tunnel.
      if (isUntrusted(error)) throw error
      return null
    })
  }

  return {
    async planSpawn(launch: PlannedLaunch): Promise<SpawnPlan> {
      const parts: Partial<SpawnPlan>[] = [{ env: profileEnv() }, ...(await partsOf(launch))]
      return {
        ...Object.assign({}, ...parts),
        env: Object.assign({}, ...parts.map(({ env }) => env)),
        settingsEnv: Object.assign({}, ...parts.map(({ settingsEnv }) => settingsEnv)),
        note: parts.flatMap(({ note }) => note ?? []).join(' ') || undefined,
      }
    },

    /** For a program on the provider's default account; null when it must not go out now. */
    async envForProvider(provider: string): Promise<Env | null> {
      const account = accountFor(file.read(), provider)
      const route = await programRoute(account)
      // Whoever gets null tells the user of a proxy that is down.
      if (route.way === 'blocked' && route.past) throw new Error(`Защита сети: ${route.past}.`)
      if (route.way === 'blocked') return null
      const env = provider === 'claude' ? await claudeWay(route) : envOf(route, provider)
      if (!account) return env
      const launch =
        account.id === CLAUDE_ROUTER_ID
          ? ((await routerLaunch()) ?? { block: NO_ROUTER })
          : ((await accounts.loginOf(account)) ?? { block: notSignedIn(account) })
      if ('block' in launch) throw new Error(launch.block)
      return { ...env, ...launch.env }
    },

    wayForRunning,

    /**
     * Whether the program gets through to its model service now: one that was started so, or else a new one. After a
     * sleep the network comes back late, and a VPN later still.
     */
    async reachOf(program: AccountProvider, { accountId = '', proxy }: Partial<PaneStart> = {}): Promise<Reach> {
      const way = await wayForRunning(program, accountId)
      if (!way) return 'closed'
      const account = accountFor(file.read(), program, accountId)
      if (account?.id === CLAUDE_ROUTER_ID) return (await router()?.reachable()) ? 'served' : 'unserved'
      const own = account?.builtin ? await ownService(program) : undefined
      return (await serves(proxy ? { tunnel: proxy } : way, program, own)) ? 'served' : 'unserved'
    },

    /**
     * The application's own request in the name of an account: by the route of that account, or not at all. Null when the
     * route is closed, its tunnel fails or the account is gone.
     */
    async fetchForProvider(provider: AccountProvider, url: string, init: RequestInit, accountId: string) {
      const account = accounts.getAccount(accountId)
      return account?.provider === provider ? fetchBy(await routeOf(account), url, init) : null
    },

    /** The same to a model service that knows none of the accounts. */
    fetchForService: async (url: string, init: RequestInit) => fetchBy(await routeOf(undefined), url, init),
  }
}
