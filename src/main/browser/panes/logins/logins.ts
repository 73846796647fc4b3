// Saved logins in the panes: how many suit the page, the offer to save one, and the answer to an HTTP question.

import { messageOf } from '#shared/base'
import type { SavedLoginView } from '#shared/browser'
import type { SavedAgentLogin } from '../agents/types.ts'
import { activeTab, type BrowserPaneRecord, type Panes, profileOf, type TabPlace } from '../records.ts'
import type { Reports } from '../reports.ts'
import type { Tabs } from '../tabs.ts'
import type { Views } from '../views.ts'
import { bindAutofill, type CapturedLogin } from './capture.ts'
import type { Credentials } from './credentials.ts'
import { fillLogin } from './fill.ts'
import { type LoginPage, loginPageOf } from './page.ts'
import { originOf } from './sites.ts'

const NEVER_HERE = 'человек запретил сохранять пароли этого сайта. Понадобится вход — позови его: browser_request_human'

export interface LoginsDeps {
  panes: Panes
  reports: Pick<Reports, 'broadcast' | 'showNotice'>
  views: Pick<Views, 'on'>
  tabs: Pick<Tabs, 'on'>
  credentials: Credentials
  offersToSave(): boolean
}

export function createLogins({ panes, reports, views, tabs, credentials, offersToSave }: LoginsDeps) {
  const activePage = (pane: BrowserPaneRecord) => loginPageOf({ pane, tab: activeTab(pane) })
  const loginsFor = ({ view, url, profileId }: LoginPage): SavedLoginView[] =>
    credentials.matchCredentials(profileId, view?.url() || url)
  const loginsForPane = (pane: BrowserPaneRecord) => loginsFor(activePage(pane))

  function refreshLogins(pane: BrowserPaneRecord) {
    const count = loginsForPane(pane).length || undefined
    if (count === pane.logins) return
    pane.logins = count
    reports.broadcast(pane)
  }

  const refreshAll = () => panes.forEach(refreshLogins)

  let offers = 0
  /** Nothing when the human has answered an earlier one. */
  function takeOffer(pane: BrowserPaneRecord, id = pane.savePrompt?.id) {
    const { savePrompt } = pane
    if (savePrompt?.id !== id) return undefined
    pane.savePrompt = undefined
    reports.broadcast(pane)
    return savePrompt
  }

  function offer(pane: BrowserPaneRecord, login: Omit<NonNullable<BrowserPaneRecord['savePrompt']>, 'id'>) {
    pane.savePrompt = { id: ++offers, ...login }
    reports.broadcast(pane)
  }

  function onCaptured(place: TabPlace, { origin, username, password, kind }: CapturedLogin) {
    const { pane, tab } = place
    const profileId = profileOf(place)
    // Without a keychain there would be nowhere to put it.
    const wanted = offersToSave() && credentials.status().encrypted && !credentials.isNeverSaved(profileId, origin)
    if (!wanted || tab !== activeTab(pane)) return
    if (kind === 'change' && !username) {
      const [only, ...more] = credentials.matchCredentials(profileId, origin).filter((each) => each.origin === origin)
      if (!only || more.length > 0) return
      username = only.username
    }
    const saved = credentials.credentialForFill(profileId, origin, username, { strict: true })
    if (saved?.password === password) return credentials.markCredentialUsed(saved.id)
    offer(pane, { origin, username, password, profileId, update: saved !== null })
  }

  views.on('created', (place, view) => {
    bindAutofill(view, { isDriven: () => place.tab.driving, onCaptured: (login) => onCaptured(place, login) })
    view.on('navigated', () => refreshLogins(place.pane))
    view.on('loadFailed', () => refreshLogins(place.pane))
    refreshLogins(place.pane)
  })
  tabs.on('activated', (pane) => {
    const profiles = [pane.profileId, ...pane.tabs.map(({ profileId }) => profileId)]
    if (pane.savePrompt && !profiles.includes(pane.savePrompt.profileId)) takeOffer(pane)
    refreshLogins(pane)
  })

  return {
    credentials,
    loginsFor,
    loginsForPane,
    refreshAll,
    /** The name that suits a site's HTTP question best. Another site's login is never sent to it. */
    savedUser: (place: TabPlace, origin: string): string | undefined =>
      credentials.matchCredentials(profileOf(place), origin).find((login) => login.origin === origin)?.username,
    fillLogin: (page: LoginPage, wish: Parameters<typeof fillLogin>[2]) => fillLogin(credentials, page, wish),
    fillActive: (pane: BrowserPaneRecord, wish: Parameters<typeof fillLogin>[2]) =>
      fillLogin(credentials, activePage(pane), wish),

    /** A login that an agent has made or learned, stored without a question unless it would replace another password. */
    async saveAgentLogin(
      pane: BrowserPaneRecord,
      { view, url, profileId }: LoginPage,
      { username, password }: { username: string; password: string },
    ): Promise<SavedAgentLogin> {
      const origin = originOf(view?.url() || url)
      if (!origin) return { ok: false, error: 'во вкладке не открыт сайт (нужен http/https-адрес)' }
      // Once stored, any agent could sign in there.
      if (credentials.isNeverSaved(profileId, origin)) return { ok: false, error: NEVER_HERE }
      const known = credentials.credentialForFill(profileId, origin, username, { strict: true })
      const update = known !== null
      // It may be the human's only copy, and the agent, or the page that it believes, may be wrong.
      if (known?.password && known.password !== password) {
        if (pane.savePrompt) return { ok: false, error: 'человека уже спрашивают о другом пароле, повтори позже' }
        offer(pane, { origin, username: known.username, password, profileId, update })
        return { ok: true, origin, username: known.username, update, isAsked: true }
      }
      const saved = await credentials.upsertCredential({ profileId, origin, username, password }).finally(refreshAll)
      return saved
        ? { ok: true, origin, username: saved.username, update }
        : { ok: false, error: 'хранилище паролей не приняло запись' }
    },

    /** The page only logs a failure, so the pane tells the user of it, who can then try again. */
    async saveLoginPrompt(pane: BrowserPaneRecord, id: number): Promise<SavedLoginView | null> {
      const offer = takeOffer(pane, id)
      if (!offer) return null
      const { id: _id, ...login } = offer
      const fail = (reason: string) => {
        pane.savePrompt ??= offer
        reports.showNotice(pane, `Пароль не сохранён: ${reason}.`)
        reports.broadcast(pane)
      }
      try {
        const saved = await credentials.upsertCredential(login)
        const { encrypted } = credentials.status()
        if (!saved) fail(encrypted ? 'хранилище заполнено, удалите ненужные в настройках' : 'ключница ОС недоступна')
        return saved
      } catch (error) {
        fail(messageOf(error))
        throw error
      } finally {
        refreshAll()
      }
    },

    async dismissLoginPrompt(pane: BrowserPaneRecord, id: number, never: boolean): Promise<void> {
      const offer = takeOffer(pane, id)
      if (offer && never) await credentials.neverSaveFor(offer.profileId, offer.origin)
    },

    /** Only the question with that id gets the answer; without one it is refused. */
    answerAuth(
      pane: BrowserPaneRecord,
      id: number,
      answer?: { username: string; password: string; useSaved: boolean },
    ) {
      const tab = pane.tabs.find(({ auth }) => auth?.id === id)
      if (!tab?.auth) return
      const { auth } = tab
      if (!answer) return auth.answer()
      const { useSaved, ...typed } = answer
      if (!useSaved || !auth.origin) return auth.answer(typed)
      const profileId = profileOf({ pane, tab })
      const saved = credentials.credentialForFill(profileId, auth.origin, auth.savedUser, { strict: true })
      if (saved) credentials.markCredentialUsed(saved.id)
      auth.answer(saved ? { username: saved.username, password: saved.password } : undefined)
    },
  }
}

export type Logins = ReturnType<typeof createLogins>
