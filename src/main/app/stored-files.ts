import { setTimeout as sleep } from 'node:timers/promises'
import { openKeychain, systemOpener } from '#desktop'
import type { Core } from './core.ts'
import { viewOf } from './core.ts'
import { loadStateOrAsk, warnOfRecovery } from './state-question.ts'

/** An open key ring answers at once; a locked one asks for its password, and nobody should wait for that. */
const KEYRING_MS = 2000

export async function openKeys(core: Core): Promise<void> {
  const { keychain, keys } = core
  let late = false
  const opening = openKeychain().then(async (opened) => {
    keychain.use(opened)
    keys.initSecrets()
    // What is sealed in the settings could not be read before.
    if (late && opened.available()) await loadSettings(core)
  })
  await Promise.race([opening, sleep(KEYRING_MS)])
  late = true
}

export async function loadSettings({ settingsFile, adoptSettings }: Core): Promise<void> {
  try {
    adoptSettings(await settingsFile.loadSettings())
  } catch (error) {
    console.error('[settings] не загружены на старте — дефолты в памяти:', error)
  }
}

/** Takes the user's time when they cannot be read. */
export async function loadWorkspaces(core: Core): Promise<void> {
  const { state, place, life, panes } = core
  const { dialogs } = viewOf(core).desktop
  const exit = () => life.leave()
  core.savedState = await loadStateOrAsk({ state, dialogs, system: systemOpener, folder: place.userData, exit })
  for (const { panes: saved } of core.savedState?.workspaces ?? []) {
    for (const pane of saved) panes.agents.runtime.attach(pane.id, pane)
  }
}

export function tellOfRecovery(core: Core): Promise<void> {
  const { settingsFile: settings, state, place } = core
  const { dialogs } = viewOf(core).desktop
  return warnOfRecovery({ settings, state, dialogs, system: systemOpener, folder: place.userData })
}
