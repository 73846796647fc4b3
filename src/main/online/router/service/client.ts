// Balance, models and keys: what the router's service gives to the signed-in account.

import { activeProfileId, configuration, isDefaultProfile } from '#main/base/platform'
import type { AccountService } from '#main/online/account'
import { objectOrEmpty, sharedRun, trimmed } from '#shared/base'
import { sha256 } from '#shared/platform'
import { balanceOf, modelsOf, type RouterStatus, safeBaseUrl, safeTopupUrl } from '../record.ts'
import type { RouterStore } from '../store.ts'
import { callRouterApi } from './api.ts'
import { RouterClientError } from './error.ts'

const NOT_SET_UP = 'Yelto Router не настроен: в этой сборке нет адреса службы'

const KEY = /^[a-z]{2}_[\w-]{8,}$/
/** The service books a turn a little later than it answers it. */
const BALANCE_DELAY_MS = 60_000

const APP_NAME_LENGTH = 48
const VARIABLE = /^[A-Z][A-Z\d_]{0,63}$/

export interface AppKey {
  baseUrl: string
  keyId: number
  env: Record<string, string>
}

export interface RouterClientDeps {
  store: RouterStore
  account: Pick<AccountService, 'readSession' | 'deviceId'>
  /** The key ring may still ask for its password. */
  keysSettled(): Promise<unknown>
}

type AccountSession = NonNullable<Awaited<ReturnType<AccountService['readSession']>>>

const ownerOf = ({ account }: AccountSession) => sha256(`yelto-router-owner|${account.userId ?? ''}`)

/** Each profile has a device key of its own; the service need not know the profile's name. */
const profileField = () =>
  isDefaultProfile() ? {} : { profile: sha256(`yelto-router-profile|${activeProfileId()}`).slice(0, 12) }

function keyIn(answer: Readonly<Record<string, unknown>>, what: string): string {
  const key = trimmed(answer.key)
  if (!KEY.test(key)) throw new RouterClientError('unavailable', `Сервер Yelto Router не выдал ключ ${what}`)
  return key
}

export function createRouterClient({ store, account, keysSettled }: RouterClientDeps) {
  let balanceDue = false

  async function signedIn(): Promise<AccountSession> {
    if (!configuration.routerApi) throw new RouterClientError('unavailable', NOT_SET_UP)
    const session = await account.readSession()
    if (!session) throw new RouterClientError('account')
    return session
  }

  const call = async (action: string, token: string, extra = {}) =>
    callRouterApi(action, token, await account.deviceId(), extra)

  const fetchStatus = sharedRun(async (): Promise<RouterStatus> => {
    const { token } = await signedIn()
    const answer = await call('status', token)
    const { status, baseUrl } = store.read()
    const fresh = {
      balanceKop: balanceOf(answer.balance_kop),
      models: Array.isArray(answer.models) ? modelsOf(answer.models) : status.models,
      topupUrl: safeTopupUrl(answer.topup_url),
      at: Date.now(),
    }
    await store.change({ status: fresh, baseUrl: safeBaseUrl(answer.base_url ?? baseUrl) })
    return fresh
  })

  const issueKey = sharedRun(async (): Promise<string> => {
    const session = await signedIn()
    const answer = await call('desktop_key', session.token, profileField())
    const key = keyIn(answer, 'устройства')
    if ((await account.readSession())?.token !== session.token) {
      // Signed out meanwhile: nobody would revoke it later.
      await call('desktop_revoke', session.token, profileField()).catch(() => {})
      throw new RouterClientError('account')
    }
    const baseUrl = safeBaseUrl(answer.base_url ?? store.read().baseUrl)
    await store.change({ keyId: Number(answer.key_id) || 0, keyOwner: ownerOf(session), baseUrl }, { key })
    return key
  })

  /** The stored key, when it belongs to the signed-in account. */
  async function ownKey(): Promise<string | undefined> {
    const session = await signedIn()
    return store.read().keyOwner === ownerOf(session) ? store.secret('key') : undefined
  }

  return {
    fetchStatus,
    signedIn: async () => (await account.readSession()) !== undefined,

    async ensureDesktopKey(): Promise<string> {
      // Until then the user seems to be signed out, and his panes would not start.
      await keysSettled()
      return (await ownKey()) ?? issueKey()
    },

    /** Another turn may have replaced the refused key already. */
    async refreshDesktopKey(refused: string): Promise<string> {
      const key = await ownKey()
      return key && key !== refused ? key : issueKey()
    },

    /** For an account that has signed out; `token` was its own. */
    async dropDesktopKey(token?: string): Promise<void> {
      if (!store.secret('key')) return
      const revoked = token && call('desktop_revoke', token, profileField())
      await Promise.all([store.change({ keyId: 0, keyOwner: '' }, { key: '' }), revoked])
    },

    /** A key for an application that the user publishes. It is stored nowhere but in that application's environment. */
    async routerAppKey(name: string): Promise<AppKey> {
      const app = trimmed(name).slice(0, APP_NAME_LENGTH)
      if (!app) throw new RouterClientError('invalid', 'Укажите имя приложения')
      const { token } = await signedIn()
      const answer = await call('app_key', token, { app })
      const key = keyIn(answer, 'приложения')
      const baseUrl = safeBaseUrl(answer.base_url)
      const given = Object.entries(objectOrEmpty(answer.env)).filter(
        (entry): entry is [string, string] => VARIABLE.test(entry[0]) && typeof entry[1] === 'string',
      )
      const env = { YELTO_ROUTER_API_KEY: key, YELTO_ROUTER_BASE_URL: baseUrl, ...Object.fromEntries(given) }
      return { baseUrl, keyId: Number(answer.key_id) || 0, env }
    },

    balanceSoon(): void {
      if (balanceDue) return
      balanceDue = true
      setTimeout(() => {
        balanceDue = false
        fetchStatus().catch(() => {}) // the next look at the balance asks again
      }, BALANCE_DELAY_MS).unref()
    },
  }
}

export type RouterClient = ReturnType<typeof createRouterClient>
