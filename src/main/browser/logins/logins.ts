// Saved logins in the panes: how many suit the page, the offer to save one, and the answer to an HTTP question.

import type { SavedLoginView } from '#shared/browser'
import { messageOf } from '#shared/unknown'
import type { BrowserTabManager } from '../manager.ts'
import { activeTab, type BrowserPaneRecord, type TabPlace } from '../records.ts'
import { bindAutofill, type CapturedLogin } from './capture.ts'
import type { Credentials } from './credentials.ts'
import { fillLogin } from './fill.ts'

export interface LoginsDeps {
  credentials: Credentials
  offersToSave(): boolean
}

export function createLogins(
  { panes, events, reports }: Pick<BrowserTabManager, 'panes' | 'events' | 'reports'>,
  { credentials, offersToSave }: LoginsDeps,
) {
  function loginsForPane(pane: BrowserPaneRecord): SavedLoginView[] {
    const { view, url } = activeTab(pane)
    return credentials.matchCredentials(pane.profileId, view?.url() || url)
  }

  function refreshLogins(pane: BrowserPaneRecord) {
    const count = loginsForPane(pane).length || undefined
    if (count === pane.logins) return
    pane.logins = count
    reports.broadcast(pane)
  }

  const refreshAll = () => panes.forEach(refreshLogins)

  function takeOffer(pane: BrowserPaneRecord) {
    const { savePrompt } = pane
    pane.savePrompt = undefined
    reports.broadcast(pane)
    return savePrompt
  }

  function onCaptured({ pane, tab }: TabPlace, { origin, username, password, kind }: CapturedLogin) {
    const { profileId } = pane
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
    pane.savePrompt = { origin, username, password, profileId, update: saved !== null }
    reports.broadcast(pane)
  }

  events.on('view', (place, view) => {
    bindAutofill(view, (login) => onCaptured(place, login))
    view.on('navigated', () => refreshLogins(place.pane))
    view.on('loadFailed', () => refreshLogins(place.pane))
    refreshLogins(place.pane)
  })
  events.on('activated', ({ pane }) => {
    if (pane.savePrompt && pane.savePrompt.profileId !== pane.profileId) takeOffer(pane)
    refreshLogins(pane)
  })
  events.on('auth', ({ pane, tab: { auth } }) => {
    if (auth) auth.savedUser = credentials.matchCredentials(pane.profileId, auth.origin)[0]?.username
  })
  events.on('profileDeleted', (profileId) => void credentials.forgetProfileCredentials(profileId))

  return {
    credentials,
    loginsForPane,
    refreshAll,
    fillLogin: (pane: BrowserPaneRecord, wish: Parameters<typeof fillLogin>[3]) =>
      fillLogin(credentials, pane.profileId, activeTab(pane), wish),

    /** Nobody waits for the answer, so a failure is told in the pane. */
    async saveLoginPrompt(pane: BrowserPaneRecord): Promise<SavedLoginView | null> {
      const offer = takeOffer(pane)
      if (!offer) return null
      const tell = (reason: string) => reports.showNotice(pane, `Пароль не сохранён: ${reason}.`)
      try {
        const saved = await credentials.upsertCredential(offer)
        if (!saved) tell('хранилище паролей не приняло запись')
        return saved
      } catch (error) {
        tell(messageOf(error))
        throw error
      } finally {
        refreshAll()
      }
    },

    async dismissLoginPrompt(pane: BrowserPaneRecord, never: boolean): Promise<void> {
      const offer = takeOffer(pane)
      if (offer && never) await credentials.neverSaveFor(offer.profileId, offer.origin)
    },

    answerAuth(
      pane: BrowserPaneRecord,
      { useSaved, ...typed }: { username: string; password: string; useSaved: boolean },
    ) {
      const { auth } = activeTab(pane)
      if (!useSaved || !auth?.origin) return auth?.answer(typed)
      const saved = credentials.credentialForFill(pane.profileId, auth.origin, auth.savedUser, { strict: true })
      if (saved) credentials.markCredentialUsed(saved.id)
      auth.answer(saved ? { username: saved.username, password: saved.password } : undefined)
    },
  }
}
