// The saved logins of all browser profiles. A password is sealed by the system's keychain, or it is not kept at all.

import { randomUUID } from 'node:crypto'
import type { Keychain } from '#desktop'
import { openText, sealText } from '#main/base/platform'
import type { LoginInput, LoginsStatus, NeverSaved, SavedLoginView } from '#shared/browser'
import { MAX_ITEMS, openCredentialsFile, type SavedLogin, savedLogin } from './credentials-file.ts'
import { hostOf, matchScore, originOf } from './sites.ts'

export const USERNAME_LENGTH = 256
const NOTE_LENGTH = 200
const MAX_NEVER = 200
const TAG = '[browser/passwords]'

const viewOf = ({ secret, ...login }: SavedLogin): SavedLoginView => ({ ...login, ...(!secret && { empty: true }) })
const sameName = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()
const lastUsedFirst = (a: SavedLogin, b: SavedLogin) => (b.lastUsedAt ?? 0) - (a.lastUsedAt ?? 0)
const namedFirst = (a: SavedLogin, b: SavedLogin) => Number(!a.username.trim()) - Number(!b.username.trim())
const neverKey = (profileId: string, origin: string) => `${profileId}|${originOf(origin) || origin}`

export async function loadCredentials(path: string, keychain: Keychain) {
  const { current, change, written } = await openCredentialsFile(path)
  if (!keychain.available()) console.warn(`${TAG} ключница ОС недоступна — пароли сохранить нельзя`)

  const seal = (password: string) => password && sealText(keychain, password)
  const open = (secret: string): string | undefined =>
    secret && (current().encrypted ? openText(keychain, secret) : Buffer.from(secret, 'base64').toString())
  const ofProfile = (profileId: string) => current().items.filter((login) => login.profileId === profileId)
  const byId = (id: string) => current().items.find((login) => login.id === id)

  function sealedItems() {
    const { encrypted, items } = current()
    if (encrypted || !keychain.available()) return { encrypted, items }
    return { encrypted: true, items: items.map((login) => ({ ...login, secret: seal(open(login.secret) ?? '') })) }
  }

  return {
    written,
    status: (): LoginsStatus => ({ encrypted: keychain.available(), count: current().items.length, path }),

    listCredentials: (): SavedLoginView[] =>
      current()
        .items.map((login) => ({ login, host: hostOf(login.origin) }))
        .sort((a, b) => a.host.localeCompare(b.host) || a.login.username.localeCompare(b.login.username))
        .map(({ login }) => viewOf(login)),

    /** The best match first. */
    matchCredentials(profileId: string, url: string): SavedLoginView[] {
      const origin = originOf(url)
      return ofProfile(profileId)
        .map((login) => ({ login, score: matchScore(login.origin, origin) }))
        .filter(({ score }) => score > 0)
        .sort((a, b) => b.score - a.score || lastUsedFirst(a.login, b.login))
        .map(({ login }) => viewOf(login))
    },

    /** Of exactly that origin. `strict`: no name means the login that has none, not the likeliest one. */
    credentialForFill(profileId: string, url: string, username = '', { strict = false } = {}) {
      const [origin, wanted] = [originOf(url), username.trim()]
      const candidates = ofProfile(profileId).filter((login) => origin && login.origin === origin)
      const chosen =
        wanted || strict
          ? candidates.find((login) => sameName(login.username, wanted))
          : candidates.sort((a, b) => namedFirst(a, b) || lastUsedFirst(a, b))[0]
      const password = chosen && open(chosen.secret)
      return chosen && password !== undefined ? { id: chosen.id, username: chosen.username, password } : null
    },

    revealCredential(id: string): string | null {
      const login = byId(id)
      return (login && open(login.secret)) ?? null
    },

    /** Null when it is refused: no site, no keychain for the password, or no room. */
    async upsertCredential(input: LoginInput): Promise<SavedLoginView | null> {
      const origin = originOf(input.origin) || input.origin.trim()
      const username = input.username.trim().slice(0, USERNAME_LENGTH)
      if (!input.profileId.trim() || !origin || (input.password && !keychain.available())) return null

      const { encrypted, items } = sealedItems()
      const edited = items.find(({ id }) => id === input.id)
      const profileId = edited?.profileId ?? input.profileId.trim()
      const isTwin = (login: SavedLogin) =>
        login.profileId === profileId && login.origin === origin && sameName(login.username, username)
      const target = edited ?? items.find(isTwin)
      if (!target && items.length >= MAX_ITEMS) {
        console.warn(`${TAG} достигнут предел записей:`, MAX_ITEMS)
        return null
      }

      const now = Date.now()
      const saved = savedLogin({
        ...(target ?? { id: randomUUID(), profileId, createdAt: now }),
        origin,
        username,
        updatedAt: now,
        note: input.note?.slice(0, NOTE_LENGTH) ?? target?.note,
        secret: input.password === undefined ? target?.secret : seal(input.password),
      })
      const changed = target ? items.map((login) => (login === target ? saved : login)) : [...items, saved]
      await change({ encrypted, items: changed.filter((login) => login === saved || !isTwin(login)) })
      return viewOf(saved)
    },

    async removeCredential(id: string): Promise<boolean> {
      if (!byId(id)) return false
      await change({ items: current().items.filter((login) => login.id !== id) })
      return true
    },

    markCredentialUsed(id: string): void {
      const used = (login: SavedLogin) => ({ ...login, lastUsedAt: Date.now(), timesUsed: (login.timesUsed ?? 0) + 1 })
      const items = current().items.map((login) => (login.id === id ? used(login) : login))
      if (byId(id)) change({ items }).catch(() => {}) // a lost count is no reason to fail a login
    },

    isNeverSaved: (profileId: string, origin: string) => current().never.includes(neverKey(profileId, origin)),

    async neverSaveFor(profileId: string, origin: string): Promise<void> {
      const [{ never }, key] = [current(), neverKey(profileId, origin)]
      if (!never.includes(key)) await change({ never: [...never, key].slice(-MAX_NEVER) })
    },

    async allowSaveFor(profileId: string, origin: string): Promise<void> {
      const [{ never }, key] = [current(), neverKey(profileId, origin)]
      if (never.includes(key)) await change({ never: never.filter((other) => other !== key) })
    },

    neverSavedList: (): NeverSaved[] =>
      current().never.flatMap((key) => {
        const [, profileId, origin] = /^([^|]+)\|(.+)$/.exec(key) ?? []
        return profileId && origin ? { profileId, origin } : []
      }),

    async forgetProfileCredentials(profileId: string): Promise<void> {
      const before = current()
      const items = before.items.filter((login) => login.profileId !== profileId)
      const never = before.never.filter((key) => !key.startsWith(`${profileId}|`))
      if (items.length === before.items.length && never.length === before.never.length) return
      await change({ items, never }).catch((error) => console.error(`${TAG} не удалось стереть пароли профиля:`, error))
    },
  }
}

export type Credentials = Awaited<ReturnType<typeof loadCredentials>>
