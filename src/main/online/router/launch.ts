// What a launch on the router needs: a bridge that listens, a device key and money.

import { randomBytes } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { configuration } from '#main/base/platform'
import type { RouterHooks, RouterLaunch } from '#main/programs/network'
import { messageOf, sharedRun, withDeadline } from '#shared/base'
import { mergeOpenCodeContent, OPENCODE_ROUTER_KEY_ENV, routerClaudeEnv, routerOpenCodeConfig } from './agent-env.ts'
import type { HostedBridge } from './bridge/host.ts'
import { PORTS } from './record.ts'
import type { RouterClient } from './service/client.ts'
import { RouterClientError } from './service/error.ts'
import type { RouterStore } from './store.ts'
import { TOPUP_PATH } from './translation/errors.ts'

/** A launch waits no longer for the balance: the first turn will tell. */
export const SPEND_CHECK_WAIT_MS = 1500
const STATUS_FRESH_MS = 120_000
const START_ATTEMPTS = 12
/** Panes that outlive the application know the old port, which is often free again a moment later. */
const SAME_PORT_RETRIES = 3
const SAME_PORT_PAUSE_MS = 400
const PORT_TAKEN = ['EADDRINUSE', 'EACCES', 'EADDRNOTAVAIL']

const NO_MONEY = `Баланс Yelto Router закончился — пополните в Настройки → Yelto Router${
  configuration.site && ` (или на ${configuration.site.replace(/^https?:\/\//, '')}${TOPUP_PATH})`
}`

const isEmpty = (balance: number | null): boolean => balance !== null && balance <= 0

function pickPort(avoid: ReadonlySet<number>): number {
  const free = Array.from({ length: PORTS.max - PORTS.min + 1 }, (_, place) => PORTS.min + place).filter(
    (port) => !avoid.has(port),
  )
  return free[Math.floor(Math.random() * free.length)]!
}

export interface LaunchDeps {
  store: RouterStore
  client: RouterClient
  bridge: Pick<HostedBridge, 'port' | 'listen'>
  /** Shown in the settings; empty once all is well again. */
  showError(text: string): void
  /** The settings show whether the bridge runs. */
  announce(): void
}

export function createRouterLaunch({ store, client, bridge, showError, announce }: LaunchDeps) {
  async function startBridge(): Promise<number> {
    const tried = new Set<number>()
    let port = store.read().port || pickPort(tried)
    for (let attempt = 1; attempt <= START_ATTEMPTS; attempt++) {
      try {
        await bridge.listen(port)
        announce()
        if (port !== store.read().port)
          await store.change({ port }).catch((error) => console.error('[router] порт моста не сохранён:', error))
        return port
      } catch (error) {
        const { code = '' } = error as NodeJS.ErrnoException
        if (!PORT_TAKEN.includes(code)) throw error
        if (code === 'EADDRINUSE' && attempt <= SAME_PORT_RETRIES) {
          await pause(SAME_PORT_PAUSE_MS)
          continue
        }
        tried.add(port)
        port = pickPort(tried)
        console.warn(`[router] порт моста недоступен (${code}), беру новый: ${port}`)
      }
    }
    throw new Error('не удалось занять порт для моста Yelto Router')
  }
  const starting = sharedRun(startBridge)

  /** Answers the port. */
  const ensureBridge = async (): Promise<number> => bridge.port() || starting()

  async function localToken(): Promise<string> {
    const known = store.secret('token')
    if (known) return known
    const token = randomBytes(32).toString('base64url')
    await store.change({}, { token })
    return token
  }

  const late = (reason: unknown) => console.warn('[router] статус не обновился:', messageOf(reason))

  /** An agent must not start a turn that nobody pays for. In doubt it starts, and the service decides. */
  async function readyForSpend(): Promise<void> {
    await client.ensureDesktopKey()
    const { at, balanceKop } = store.read().status
    const inDoubt = at === 0 || isEmpty(balanceKop)
    if (!inDoubt && Date.now() - at <= STATUS_FRESH_MS) return
    const asked = client.fetchStatus().catch(late)
    if (!inDoubt) return
    const status = await withDeadline(asked, SPEND_CHECK_WAIT_MS, () => late('нет ответа'))
    if (status && isEmpty(status.balanceKop)) throw new RouterClientError('invalid', NO_MONEY)
  }

  async function claude(): Promise<RouterLaunch | { block: string }> {
    try {
      const port = await ensureBridge()
      await readyForSpend()
      const { model, status } = store.read()
      const limits = status.models.find(({ id }) => id === model)
      const launch = routerClaudeEnv({ ...limits, port, token: await localToken(), model })
      showError('')
      return launch
    } catch (error) {
      const reason = messageOf(error).replace(/[.\s]+$/, '')
      showError(reason)
      return { block: `Yelto Router: ${reason}.` }
    }
  }

  /** Starts without a look at the balance: OpenCode also has models of others. */
  async function opencode() {
    const { opencode: wanted, model, status } = store.read()
    if (!wanted) return undefined
    try {
      await client.ensureDesktopKey()
      const config = routerOpenCodeConfig(status.models, model, `http://127.0.0.1:${await ensureBridge()}/v1`)
      const env = {
        [OPENCODE_ROUTER_KEY_ENV]: await localToken(),
        OPENCODE_CONFIG_CONTENT: mergeOpenCodeContent(process.env.OPENCODE_CONFIG_CONTENT, config),
      }
      showError('')
      return { env }
    } catch (error) {
      showError(messageOf(error))
      return { env: {}, note: `⚠ Yelto Router для OpenCode не подключён: ${messageOf(error)}` }
    }
  }

  return { ensureBridge, localToken, hooks: { claude, opencode } satisfies Partial<RouterHooks> }
}
