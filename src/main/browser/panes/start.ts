// Loaded when the first browser pane or page of the settings asks for it.

import { existsSync } from 'node:fs'
import { type Desktop, downloadsFolder, type Keychain, systemOpener } from '#desktop'
import { instancePath, onLoopbackPort, paneFile, type Settings, yeltoPath } from '#main/base/platform'
import type { Opener } from '#main/window/shell'
import { DEFAULT_HOMEPAGE } from '#shared/browser'
import { filePageScript } from './file-pages.ts'
import { harden } from './hardening.ts'
import { autofillScript } from './logins/autofill.ts'
import { loadCredentials } from './logins/credentials.ts'
import { type BrowserTabManager, createTabManager, type ManagerDeps } from './manager.ts'
import { loadProfiles } from './profiles.ts'

export interface StartDeps extends Pick<ManagerDeps, 'hotkeysOf' | 'callHuman' | 'announcePick'> {
  desktop: Desktop
  opener: Pick<Opener, 'openAddress'>
  settings: Settings
  keychain: Keychain
  ownPorts(): readonly number[]
}

export async function startBrowser({
  desktop,
  opener,
  settings,
  keychain,
  ownPorts,
  ...fromApplication
}: StartDeps): Promise<BrowserTabManager> {
  const [web, profiles, credentials] = await Promise.all([
    desktop.web(),
    loadProfiles(yeltoPath('browser-profiles.json')),
    loadCredentials(yeltoPath('browser-credentials.json'), keychain),
  ])
  // Pages learn of changed rules with their next request, and that one would still pass.
  onLoopbackPort(() =>
    web.applyRules().catch((error) => console.error('[browser] правила страниц не обновлены:', error.message)),
  )
  return createTabManager({
    web,
    profiles,
    credentials,
    ...fromApplication,
    downloadsFolder,
    rules: harden(() => [settings.current().controlPort, ...ownPorts()], [autofillScript, filePageScript]),
    dialogs: desktop.dialogs,
    clipboard: desktop.clipboard,
    system: { openAddress: opener.openAddress, openPath: systemOpener.openPath },
    searchTemplate: () => settings.current().browserSearchUrl,
    homepage: () => settings.current().browserHomepage || DEFAULT_HOMEPAGE,
    offersToSave: () => settings.current().browserSavePasswords,
    downloadsAllowed: () => settings.current().browserAllowDownloads,
    worksUnseen: () => settings.current().browserAutoReveal,
    // The file with the pane's key to the browser's tools, which goes with the pane.
    agentPaneAlive: (paneId) => existsSync(paneFile(instancePath('mcp'), paneId, '.json') ?? ''),
  })
}
