import type { Handlers } from '#bridge'
import { type AppPage, type Keychain, systemOpener } from '#desktop'
import {
  createProfileRequests,
  loadClaudeConfig,
  type SettingsFile,
  type SettingsInForce,
  STATE_VERSION,
  type StateStore,
  saveClaudeConfig,
} from '#main/base/platform'
import type { Shell } from '#main/window/shell'
import type { LoadedState } from '#shared/window/state'
import type { LastingValues } from './lasting-values.ts'
import type { WindowStates } from './window-states.ts'

export interface StoredRequestDeps {
  state: Pick<StateStore, 'loadState' | 'saveState' | 'flush'>
  settingsFile: SettingsFile
  settings: SettingsInForce
  keychain: Keychain
  lasting: LastingValues
  shell: Pick<Shell, 'ui' | 'broadcast' | 'tellAtWork'>
  hasPrograms(profileId: string): Promise<boolean>
  windows: WindowStates
  /** Hears of a state before the other windows do. */
  accepted(state: LoadedState): void
}

export function storedRequests(deps: StoredRequestDeps) {
  const { state, settingsFile, settings, keychain, lasting, shell, hasPrograms, windows, accepted } = deps
  const profiles = createProfileRequests({
    mainWindow: () => shell.ui().windows.main(),
    openPath: systemOpener.openPath,
    keychain,
    hasPrograms,
  })
  /** Cut off, a profile would have only a part of what was chosen. */
  async function filled<T>(report: Promise<T>): Promise<T> {
    shell.tellAtWork()
    try {
      return await report
    } finally {
      shell.tellAtWork()
    }
  }

  return {
    'state:load': async (page) => {
      const newest = windows.load(page) ?? windows.begin(await state.loadState(), page)
      return { ...newest, version: STATE_VERSION }
    },
    'state:retrySave': () => state.flush(),
    'state:save': (saved, takenUp, page) => {
      if (!state.saveState(saved)) return undefined
      const isMain = shell.ui().pages.kindOf(page.window) === ''
      const { state: newest, revision, joined } = windows.save(saved, takenUp, page, isMain)
      if (newest !== saved) state.saveState(newest)
      accepted(newest)
      shell.broadcast('state:changed', [newest, revision], page)
      return { revision, ...(joined && { state: newest }) }
    },

    'common:read': lasting.read,
    'common:keep': lasting.keep,

    async 'settings:load'() {
      const loaded = await settingsFile.loadSettings()
      settings.adoptLate(loaded)
      return loaded
    },
    'settings:save': async (change, sender) => {
      const saved = await settingsFile.saveSettings(change)
      settings.adoptSaved(saved)
      shell.broadcast('settings:changed', saved, sender)
      return saved
    },

    'profiles:list': () => profiles.list(),
    'profiles:size': (id) => profiles.size(id),
    'profiles:create': (wanted) => filled(profiles.create(wanted)),
    'profiles:rename': (change) => profiles.rename(change),
    'profiles:delete': (id) => profiles.delete(id),
    'profiles:copy': (order) => filled(profiles.copy(order)),
    'profiles:reveal': (id) => profiles.reveal(id),
    'profiles:switch': (id) => profiles.switch(id),

    'claude:configLoad': () => loadClaudeConfig(),
    'claude:configSave': (patch) => saveClaudeConfig(patch),
  } satisfies Handlers<AppPage>
}
