import type { Keychain } from '#desktop'
import { configuration, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { AccountService } from '#main/online/account'
import type { Harness } from '#main/programs/harness'
import { type Network, requestBy } from '#main/programs/network'
import type { ChatService } from '#main/team/chat-service'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import { messageOf } from '#shared/base'
import type { RouterOpencodeChange, RouterTopup, RouterView } from '#shared/online/router'
import { CLAUDE_ROUTER_ID } from '#shared/programs/network'
import { limitsOf } from './agent-env.ts'
import type { BridgeHost, BridgeView, HostedBridge } from './bridge/host.ts'
import { createRouterLaunch } from './launch.ts'
import { modelId, sortModels } from './models.ts'
import { createRouterClient } from './service/client.ts'
import { createRouterStore } from './store.ts'
import { TOPUP_PATH } from './translation/errors.ts'

/** A turn changes the store several times. */
const ANNOUNCE_MS = 80
const PROBE_MS = 5000
const OTHER_CHOSEN = 'Пока Yelto Router подключался, вы выбрали другой аккаунт Claude. Он и остался.'

export interface RouterDeps {
  startBridge(host: BridgeHost, view: () => BridgeView): HostedBridge
  shell: Pick<Shell, 'broadcast' | 'ui'>
  stored: { keychain: Keychain } & Pick<ProfileData, 'on' | 'keysSettled'>
  network: Pick<Network, 'wayForRunning' | 'getPolicy' | 'setPolicy' | 'getAccount' | 'setRouterHooks' | 'tellChoice'>
  account: Pick<AccountService, 'readSession' | 'deviceId' | 'on' | 'openAccountPortal'>
  harness: Pick<Harness, 'openCodeConnection'>
  threads: Pick<ChatService, 'saveOpenCodeConnection' | 'removeOpenCodeConnection'>
}

/** The model router: Claude Code and OpenCode work without a subscription, paid from the account's balance. */
export function createRouter({ startBridge, shell, stored, network, account, harness, threads }: RouterDeps) {
  const store = createRouterStore({ path: yeltoPath('router.json'), keychain: stored.keychain })
  const client = createRouterClient({ store, account, keysSettled: stored.keysSettled })
  const { openCodeConnection: connection } = harness
  const { routerApi } = configuration

  let shownError = ''
  let announcing = false
  function announce() {
    if (announcing) return
    announcing = true
    setTimeout(() => {
      announcing = false
      view().then(
        (seen) => shell.broadcast('router:changed', seen),
        (error) => console.error('[router] вид не собрался:', error),
      )
    }, ANNOUNCE_MS).unref()
  }
  function showError(text: string) {
    if (text !== shownError) announce()
    shownError = text
  }
  store.on('changed', announce)

  const way = () => network.wayForRunning('claude', CLAUDE_ROUTER_ID)

  const bridge = startBridge(
    { way, key: client.ensureDesktopKey, refreshKey: client.refreshDesktopKey, onTurn: client.balanceSoon },
    () => {
      const { baseUrl, model, status } = store.read()
      return { baseUrl, model, status, token: store.secret('token') ?? '' }
    },
  )
  store.on('changed', () => bridge.show?.())
  const { ensureBridge, localToken, hooks } = createRouterLaunch({ store, client, bridge, showError, announce })

  const isClaudeDefault = () => network.getPolicy().claudeAccountId === CLAUDE_ROUTER_ID

  async function view(): Promise<RouterView> {
    const signedIn = await client.signedIn()
    const { port, baseUrl, model, opencode, status } = store.read()
    const claudeDefault = isClaudeDefault()
    return {
      available: routerApi !== '',
      signedIn,
      enabled: claudeDefault || opencode,
      hasKey: store.secret('key') !== undefined,
      balanceKop: status.balanceKop,
      models: sortModels(status.models),
      selectedModel: model,
      claudeDefault,
      opencode,
      topupUrl: status.topupUrl,
      baseUrl,
      bridge: { running: bridge.port() > 0, port: bridge.port() || port },
      error: shownError || undefined,
      updatedAt: status.at,
    }
  }

  /** The view tells of a failure, and of its end. */
  async function showing(work: () => Promise<unknown>): Promise<RouterView> {
    await work().then(
      () => showError(''),
      (error) => showError(messageOf(error)),
    )
    return view()
  }

  const refresh = () => showing(client.fetchStatus)

  async function setClaudeDefault(on: boolean) {
    const { claudeAccountId: present } = network.getPolicy()
    if (on) {
      await ensureBridge()
      await client.ensureDesktopKey()
      if (isClaudeDefault()) return
      await store.change({ prevClaude: present })
      const { claudeAccountId } = await network.setPolicy({ claudeAccountId: CLAUDE_ROUTER_ID }, present)
      if (claudeAccountId !== CLAUDE_ROUTER_ID) throw new Error(OTHER_CHOSEN)
    } else if (isClaudeDefault()) {
      const { prevClaude } = store.read()
      // The account may have been removed since.
      await network.setPolicy({ claudeAccountId: network.getAccount(prevClaude) ? prevClaude : '' })
    }
  }

  const saveForChats = (model: string) => threads.saveOpenCodeConnection({ router: true, model })

  async function leaveChats(): Promise<string | undefined> {
    try {
      if (!connection.openCodeConnectionView().router) return undefined
      await threads.removeOpenCodeConnection()
      return 'Чаты OpenCode отключены от Yelto Router.'
    } catch (error) {
      return `Подключение чатов OpenCode не снято: ${messageOf(error)}`
    }
  }

  async function joinChats(): Promise<string | undefined> {
    try {
      const { configured, router } = connection.openCodeConnectionView()
      if (configured && !router) {
        return 'Терминальный OpenCode подключён. У чатов OpenCode своё подключение — выберите там «Yelto Router», если нужно.'
      }
      await saveForChats(store.read().model)
      return undefined
    } catch (error) {
      return `Терминальный OpenCode подключён, чаты — нет: ${messageOf(error)}`
    }
  }

  async function connectOpenCode(on: boolean): Promise<RouterOpencodeChange> {
    try {
      if (on) await client.ensureDesktopKey()
      const { opencode: before } = store.read()
      await store.change({ opencode: on })
      if (on !== before) network.tellChoice()
      const note = on ? await joinChats() : await leaveChats()
      showError('')
      return { view: await view(), note }
    } catch (error) {
      showError(messageOf(error))
      return { view: await view(), note: messageOf(error) }
    }
  }

  async function topup(over: Parameters<AccountService['openAccountPortal']>[0]): Promise<RouterTopup> {
    const { topupUrl } = store.read().status
    const { site } = configuration
    const path = site && topupUrl.startsWith(`${site}/`) ? topupUrl.slice(site.length) : TOPUP_PATH
    try {
      await account.openAccountPortal(over, path, () => void refresh())
      return { ok: true, portal: true }
    } catch (error) {
      if (!topupUrl) throw error
      shell.ui().opener.openExternalSafe(topupUrl)
      return { ok: true, portal: false, error: messageOf(error) }
    }
  }

  account.on('changed', announce)
  account.on('signedOut', (token) =>
    client
      .dropDesktopKey(token)
      .catch((error) => console.error('[router] отзыв ключа устройства не удался:', messageOf(error))),
  )
  connection.setOpenCodeRouterSource({
    key: () => store.secret('token') ?? '',
    async ensure() {
      await client.ensureDesktopKey()
      await ensureBridge()
      return localToken()
    },
    baseUrl: () => `http://127.0.0.1:${bridge.port() || store.read().port}/v1`,
    limitsOf: (model) => limitsOf(store.read().status.models.find(({ id }) => id === model) ?? {}),
  })
  // Without its service the router's account is not offered.
  if (routerApi) {
    async function reachable() {
      const open = await way()
      if (!open) return false
      return requestBy(open, routerApi, { method: 'HEAD', signal: AbortSignal.timeout(PROBE_MS) }).then(
        Boolean,
        () => false,
      )
    }
    const model = () => store.read().model
    const opencodeModel = () => (store.read().opencode ? model() : undefined)
    network.setRouterHooks({ ...hooks, ready: client.signedIn, reachable, model, opencodeModel })
  }

  /** Panes that outlived the last run look for the bridge at once. Who never used the router gets none. */
  async function start() {
    if (!store.secret('key')) return
    client.fetchStatus().catch(() => {}) // the settings ask again, and show why
    await ensureBridge().catch((error) => {
      console.error('[router] мост не поднялся:', error)
      showError(`мост не поднялся: ${messageOf(error)}`)
    })
  }

  stored.on('keysOpenedLate', start)

  const subsystem = {
    requests: {
      'router:view': view,
      'router:refresh': refresh,
      async 'router:setModel'(id) {
        const { model: before } = store.read()
        await store.change({ model: modelId(id) })
        if (store.read().model !== before) network.tellChoice()
        if (!connection.openCodeConnectionView().router) return view()
        return showing(() =>
          saveForChats(store.read().model).catch((error) => {
            console.error('[router] модель чатов OpenCode не обновилась:', error)
            throw new Error(`Чаты OpenCode остались на прежней модели. ${messageOf(error)}`)
          }),
        )
      },
      'router:setClaudeDefault': (on) => showing(() => setClaudeDefault(on)),
      'router:setOpencode': connectOpenCode,
      'router:topup': ({ window }) => topup(window),
    },
    start: [{ name: 'router', after: ['settings'], run: start }],
    quit: {
      kills: [{ name: 'router', run: bridge.close }],
      saves: [{ name: 'router', run: store.settled }],
    },
  } satisfies Subsystem

  return { ...subsystem, routerAppKey: client.routerAppKey }
}
