// Loaded when the first browser pane or page of the settings asks for it.

import { type Desktop, downloadsFolder, type Keychain, systemOpener } from '#desktop'
import { type Settings, yeltoPath } from '#main/platform'
import { DEFAULT_HOMEPAGE } from '#shared/browser'
import { harden } from './hardening.ts'
import { autofillScript } from './logins/autofill.ts'
import { loadCredentials } from './logins/credentials.ts'
import { BrowserTabManager, type ManagerDeps, partitionFor } from './manager.ts'
import { loadProfiles } from './profiles.ts'

const IDLE_CACHE_MS = 7 * 24 * 60 * 60 * 1000

export interface StartDeps extends Pick<ManagerDeps, 'hotkeysOf'> {
  desktop: Desktop
  settings: Settings
  keychain: Keychain
  ownPorts(): readonly number[]
}

export async function startBrowser({
  desktop,
  settings,
  keychain,
  ownPorts,
  hotkeysOf,
}: StartDeps): Promise<BrowserTabManager> {
  const [web, profiles, credentials] = await Promise.all([
    desktop.web(),
    loadProfiles(yeltoPath('browser-profiles.json')),
    loadCredentials(yeltoPath('browser-credentials.json'), keychain),
  ])
  return new BrowserTabManager({
    web,
    profiles,
    credentials,
    hotkeysOf,
    downloadsFolder,
    rules: harden(() => [settings.current().controlPort, ...ownPorts()], [autofillScript]),
    dialogs: desktop.dialogs,
    clipboard: desktop.clipboard,
    system: systemOpener,
    searchTemplate: () => settings.current().browserSearchUrl,
    homepage: () => settings.current().browserHomepage || DEFAULT_HOMEPAGE,
    offersToSave: () => settings.current().browserSavePasswords,
    downloadsAllowed: () => settings.current().browserAllowDownloads,
  })
}

/** The caches of profiles that nobody has used for a week only take up room. */
export async function trimIdlePartitionCaches({ deps: { web, rules } }: BrowserTabManager): Promise<void> {
  for (const { name, usedAt } of await web.stored()) {
    const idle = name.startsWith(partitionFor('')) && Date.now() - usedAt >= IDLE_CACHE_MS
    if (idle)
      await web
        .partition(name, rules)
        .clearCaches()
        .catch(() => {}) // tried again at the next start
  }
}
