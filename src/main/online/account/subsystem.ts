import type { Keychain } from '#desktop'
import { systemWayOut } from '#main/base/http'
import { configuration, globalPath, loopbackPorts } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import { createOnlineAccount } from './account.ts'
import { deviceId } from './device-id.ts'
import { createAccountPortal } from './portal.ts'
import { createSessionStore } from './session-store.ts'

export interface AccountSubsystemDeps {
  stored: { keychain: Keychain } & Pick<ProfileData, 'on'>
  shell: Pick<Shell, 'ui'>
}

/** The online account: one sign-in for all profiles, and the cabinet on the maker's site. */
export function createAccount({ stored, shell }: AccountSubsystemDeps) {
  const { apiBase, accountApi: names, site, communityTest } = configuration
  const store = createSessionStore({ path: globalPath('account-session.json'), keychain: stored.keychain })
  const account = createOnlineAccount({ store, deviceId, apiBase, names, communityTest })
  // Whoever found nobody signed in hears of the user now.
  stored.on('keysOpenedLate', () => void account.readSession())
  const portal = createAccountPortal({
    web: () => shell.ui().desktop.web(),
    dialogs: () => shell.ui().desktop.dialogs,
    site,
    createPortalTicket: account.createPortalTicket,
    rules: { blockedPorts: loopbackPorts, wayOut: systemWayOut },
  })

  // The next user would pay into the former one's balance there. Another profile may have changed the account.
  account.on('changed', portal.closeAccountPortal)

  const subsystem = {
    requests: {
      'account:service': () => ({ available: apiBase !== '', site }),
      'account:get': account.getAccount,
      'account:login': account.loginWithCredentials,
      'account:register': account.registerWithCredentials,
      'account:clear'() {
        portal.closeAccountPortal()
        return account.clearSession()
      },
      'account:portal': ({ window }) => portal.openAccountPortal(window),
    },
    start: [{ name: 'account', after: ['window'], run: account.followSession }],
  } satisfies Subsystem

  return { ...subsystem, ...account, deviceId, openAccountPortal: portal.openAccountPortal }
}

export type AccountService = ReturnType<typeof createAccount>
