import { createEvents, idOrNothing, textOnly, textOrEmpty, trimmed } from '#shared/base'
import type { Account, AccountAnswer } from '#shared/programs/limits'
import type { SessionStore } from './session-store.ts'
import { fetchJson, getJson, type WebAnswer } from './web-api.ts'

const TICKET = /^[\da-f]{64}$/
const PASS_SECONDS = 600

/** What the community client needs to connect. */
export interface CommunityPass {
  token: string
  url: string
  http: string
  expiresIn: number
}

interface AccountEvents {
  /** In this process or another; nothing after a sign-out. */
  changed: [userId: string | undefined]
  /** With the token that has just lost its owner, when there was one. */
  signedOut: [token: string | undefined]
}

export interface AccountDeps {
  store: SessionStore
  deviceId(): Promise<string>
  /** Empty when the build names none. */
  apiBase: string
  names: { token: string; device: string; unknownToken: string }
  communityTest: { passes: string; user: string; socket: string }
}

const toAccount = ({ email, display_name: name }: WebAnswer): Account => ({
  userId: idOrNothing(email),
  displayName: idOrNothing(name) ?? idOrNothing(email),
  email: idOrNothing(email),
})

/** The user's account at the maker's services. Its token never leaves the main process. */
export function createOnlineAccount({ store, deviceId, apiBase, names, communityTest }: AccountDeps) {
  const events = createEvents<AccountEvents>('account')
  let user: string | undefined

  function announce(userId: string | undefined) {
    if (userId === user) return
    user = userId
    events.emit('changed', userId)
  }

  function call(action: string, body: object): Promise<WebAnswer> {
    if (!apiBase) throw new Error('Вход в аккаунт не настроен: в этой сборке нет адреса службы')
    return fetchJson(`${apiBase}?action=${action}`, body)
  }

  async function readSession() {
    const session = await store.readSession()
    announce(session?.account.userId)
    return session
  }

  async function enter(action: string, credentials: object, refused: string, withoutToken = refused): Promise<Account> {
    // The service would make an account or a token that nobody here could use.
    store.requireKeychain()
    const answer = await call(action, { ...credentials, [names.device]: await deviceId() })
    const token = textOrEmpty(answer[names.token])
    if (answer.success !== true) throw new Error(idOrNothing(answer.error) ?? refused)
    if (!token) throw new Error(idOrNothing(answer.error) ?? withoutToken)
    const account = toAccount(answer)
    try {
      await store.write({ token, account })
    } catch (error) {
      console.error('[account] вход не сохранён:', error)
      throw error
    }
    announce(account.userId)
    return account
  }

  return {
    on: events.on,
    readSession,
    /** Hears from now on of what the processes of other profiles do. */
    followSession: () => store.watch(() => void readSession()),
    async getAccount(): Promise<AccountAnswer> {
      const session = await readSession()
      return session?.account ?? ((await store.isReadable()) ? {} : { unreadable: true })
    },

    async loginWithCredentials(email: string, password: string): Promise<Account> {
      const address = trimmed(email).toLowerCase()
      if (!address || !password) throw new Error('Введите email и пароль')
      const withoutToken = 'Сервер не прислал ключ аккаунта. Попробуйте ещё раз.'
      return enter('login', { email: address, password }, 'Неверный email или пароль', withoutToken)
    },

    async registerWithCredentials(email: string, password: string, agree: boolean): Promise<Account> {
      if (!agree) throw new Error('Примите условия и политику конфиденциальности')
      const credentials = { email: trimmed(email).toLowerCase(), password, agree }
      return enter('desktop_register', credentials, 'Не удалось создать аккаунт')
    },

    async clearSession() {
      const token = (await store.readSession())?.token
      try {
        await store.write(null)
      } catch (error) {
        console.error('[account] не удалось завершить общий вход:', error)
        throw error
      }
      announce(undefined)
      events.emit('signedOut', token)
    },

    /** Opens the portal once. */
    async createPortalTicket(): Promise<string> {
      const session = await readSession()
      if (!session) throw new Error('Войдите в аккаунт')
      const { success, ticket, error } = await call('desktop_portal', { [names.token]: session.token })
      if (success !== true || !TICKET.test(textOrEmpty(ticket)))
        throw new Error(idOrNothing(error) ?? 'Не удалось открыть личный кабинет')
      if ((await readSession())?.token !== session.token)
        throw new Error('Аккаунт изменился. Откройте личный кабинет ещё раз.')
      return textOrEmpty(ticket)
    },

    /** Nothing for a guest. */
    async communityPass(): Promise<CommunityPass | undefined> {
      const { passes, user: sub, socket } = communityTest
      if (passes) {
        const answer = await getJson(`${passes}?sub=${encodeURIComponent(sub)}`)
        const url = socket || textOrEmpty(answer.url)
        const http = url.replace(/^ws/, 'http').replace(/\/ws$/, '')
        return { token: textOrEmpty(answer.token), url, http, expiresIn: PASS_SECONDS }
      }
      const session = await readSession()
      if (!session) return
      const answer = await call('rt_token', { [names.token]: session.token })
      if (answer.error === names.unknownToken) return
      const [token, url, http] = [answer.token, answer.url, answer.http].map(textOnly)
      if (!token || !url) throw new Error('сайт не выдал пропуск')
      if (!url.startsWith('wss://') || !http?.startsWith('https://'))
        throw new Error('небезопасный адрес сервера сообщества')
      return { token, url: socket || url, http, expiresIn: Number(answer.expires_in) || PASS_SECONDS }
    },
  }
}
