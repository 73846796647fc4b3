import { join } from 'node:path'
import type { LoadedState } from '#bridge'
import type { Desktop } from '#desktop'
import { createEngineDetection } from '#main/engines'
import { syncClaudeHooks } from '#main/harness'
import { createKeyStore, createSettingsFile, createStateStore, yeltoDir } from '#main/platform'
import { createCrashLog, createRequestTable, createUsageEvents, type Pages, type Updater } from '#main/shell'
import { platform } from '#shared/platform'
import { type AppSettings, normalizeSettings } from '#shared/settings'
import { configuration } from './configuration.ts'
import { createLateKeychain } from './late-keychain.ts'
import { createPanes } from './panes.ts'
import type { Shell } from './shell.ts'

export interface ApplicationPlace {
  /** The folder of the built programs and pages. */
  dist: string
  /** The profile's folder of the application's own files. */
  userData: string
}

/** How the application ends, for everything that has to know or may ask for it. */
export interface Life {
  quitting(): boolean
  quit(): void
  /** Ends the process at once. */
  leave(code?: number): void
}

/** What there is before anything has started. */
export function createCore(place: ApplicationPlace, life: Life) {
  const { userData } = place
  const { version, smoke, apiBase } = configuration
  const keychain = createLateKeychain()
  const keys = createKeyStore({ folder: yeltoDir(), keychain })
  let settingsNow: AppSettings = normalizeSettings({})
  const settings = () => settingsNow

  const usage = createUsageEvents({
    folder: userData,
    isEnabled: () => !smoke && apiBase !== '' && settingsNow.telemetryOptIn,
    apiBase,
    version,
    platform: platform.id,
  })
  const broadcast: Pages['broadcast'] = (...event) => core.shell?.pages.broadcast(...event)
  const panes = createPanes({
    settings,
    broadcast,
    storedSecretEnv: keys.storedSecretEnv,
    app: { quitting: life.quitting, trackFunnel: () => usage.trackFunnel('first_pane_spawned') },
  })

  const syncHooks = () =>
    syncClaudeHooks(settingsNow.agentStatusHooks).catch((error) => console.error('[hooks]', error))

  const core = {
    place,
    life,
    crashLog: createCrashLog(() => join(userData, 'crash.log')),
    state: createStateStore(userData),
    requests: createRequestTable(),
    keychain,
    keys,
    settingsFile: createSettingsFile({ folder: userData, keychain }),
    usage,
    panes,
    engines: createEngineDetection({ settings }),

    settings,
    adoptSettings(loaded: AppSettings) {
      settingsNow = loaded
      panes.terminals.mirror.setScrollback(loaded.scrollback)
    },
    /** Takes over the settings as they were saved, with what follows from a change. */
    applySettings(saved: AppSettings) {
      const before = settingsNow
      core.adoptSettings(saved)
      if (saved.scaleOnShrink !== before.scaleOnShrink) core.shell?.scale.refreshWindowScales()
      if (saved.agentStatusHooks !== before.agentStatusHooks) void syncHooks()
    },
    syncHooks,

    /** The workspaces as they were at the start; absent when they could not be read. */
    savedState: undefined as LoadedState | undefined,
    /** Both from the step "desktop" on. */
    desktop: undefined as Desktop | undefined,
    shell: undefined as Shell | undefined,
    /** Where this copy updates itself. */
    updater: undefined as Updater | undefined,
  }
  return core
}

export type Core = ReturnType<typeof createCore>

/** For steps that come after the desktop has started. */
export function viewOf({ desktop, shell }: Core): { desktop: Desktop; shell: Shell } {
  if (!desktop || !shell) throw new Error('рабочий стол ещё не готов')
  return { desktop, shell }
}

export function paneIdsOf({ workspaces, mainCanvas = [] }: LoadedState): Set<string> {
  return new Set([
    ...workspaces.flatMap(({ panes }) => panes.map(({ id }) => id)),
    ...mainCanvas.map(({ paneId }) => paneId),
  ])
}
