import type { Subsystem } from '#main/base/subsystem'
import type { FillLoginResult } from '#shared/browser'
import type { BrowserTabManager } from '../manager.ts'
import type { BrowserPaneRecord } from '../records.ts'
import type { Logins } from './logins.ts'

const NO_PANE: FillLoginResult = {
  ok: false,
  username: '',
  stage: 'none',
  filled: [],
  submitted: false,
  error: 'панель не найдена',
}

/** `manager` loads the browser when it is first called. */
export function loginRequests(manager: () => Promise<BrowserTabManager>) {
  const store = async () => (await manager()).logins.credentials

  async function change<Answer>(act: (credentials: Logins['credentials']) => Promise<Answer>) {
    const { logins } = await manager()
    return act(logins.credentials).finally(logins.refreshAll)
  }

  async function inPane<Answer>(paneId: string, act: (logins: Logins, pane: BrowserPaneRecord) => Answer) {
    const { logins, paneOf } = await manager()
    const pane = paneOf(paneId)
    return pane && act(logins, pane)
  }

  return {
    'browser:loginsList': async () => (await store()).listCredentials(),
    'browser:loginsStatus': async () => (await store()).status(),
    'browser:loginReveal': async (id) => (await store()).revealCredential(id),
    'browser:loginSave': (input) => change((credentials) => credentials.upsertCredential(input)),
    'browser:loginDelete': (id) => change((credentials) => credentials.removeCredential(id)),
    'browser:loginsNever': async () => (await store()).neverSavedList(),
    async 'browser:loginsAllow'(profileId, origin) {
      const credentials = await store()
      await credentials.allowSaveFor(profileId, origin)
      return credentials.neverSavedList()
    },

    'browser:savePrompt': async (paneId, id) =>
      (await inPane(paneId, (logins, pane) => logins.saveLoginPrompt(pane, id))) ?? null,
    async 'browser:dismissPrompt'(paneId, id, never) {
      await inPane(paneId, (logins, pane) => logins.dismissLoginPrompt(pane, id, never))
      return true
    },
    'browser:paneLogins': async (paneId) => (await inPane(paneId, (logins, pane) => logins.loginsForPane(pane))) ?? [],
    'browser:fillLogin': async (paneId, wish) =>
      (await inPane(paneId, (logins, pane) => logins.fillActive(pane, wish))) ?? NO_PANE,
  } satisfies Subsystem['requests']
}
