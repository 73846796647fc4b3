import { openKeychain, systemOpener } from '#desktop'
import {
  createKeyStore,
  createSettingsFile,
  createStateStore,
  type SettingsInForce,
  sweepRemovedProfiles,
  tidyPromptPictures,
  yeltoDir,
} from '#main/base/platform'
import type { Life, Subsystem } from '#main/base/subsystem'
import type { Shell } from '#main/window/shell'
import { createEvents, withDeadline } from '#shared/base'
import { type LastingName, type LoadedState, lastingText, type Pane, type PaneBrowser } from '#shared/window/state'
import { warnOfDamagedFiles } from './damage-notice.ts'
import { createLastingValues, lastingFolder, textsInUse } from './lasting-values.ts'
import { createLateKeychain } from './late-keychain.ts'
import { ownMediaRequests } from './own-media.ts'
import { storedRequests } from './requests.ts'
import { loadStateOrAsk, warnOfRecovery } from './state-question.ts'
import { WindowStates } from './window-states.ts'

/** An open key ring answers at once; a locked one asks for its password, and nobody should wait for that. */
const KEYRING_MS = 2000
/** So long what can't begin without a secret waits for the password. Typed later, it still opens the key ring. */
const PASSWORD_MS = 60_000

export interface ProfileDataDeps {
  userData: string
  settings: SettingsInForce
  shell: Pick<Shell, 'ui' | 'broadcast' | 'on' | 'tellAtWork' | 'tellUnwritten'>
  life: Life
  /** Programs run on in the panes of another profile, which is closed. */
  hasPrograms(profileId: string): Promise<boolean>
}

interface StoredEvents {
  /** The workspaces were read at the start, before any window opens. */
  workspacesLoaded: [state: LoadedState]
  /** A page has handed them over; they reach the disk a moment later. */
  workspacesSaved: [state: LoadedState]
  /** The key ring was locked at the start, and the user has opened it now. */
  keysOpenedLate: []
}

/** What the user keeps in a profile: workspaces, settings, keys, sounds and pictures. */
export function createProfileData({ userData, settings, shell, life, hasPrograms }: ProfileDataDeps) {
  const events = createEvents<StoredEvents>('stored')
  const keychain = createLateKeychain()
  const keys = createKeyStore({ folder: yeltoDir(), keychain })
  const state = createStateStore(userData)
  const lasting = createLastingValues(lastingFolder(userData))
  const settingsFile = createSettingsFile({ folder: userData, keychain })
  let workspaceIds: ReadonlySet<string> | undefined
  let keysSettled: Promise<unknown> = Promise.resolve()

  shell.on('draftsGivenUp', () => lasting.drop('drafts'))
  state.onStateSaveResult((problem) => shell.tellUnwritten('state', problem))
  const questionDeps = () => ({ state, dialogs: shell.ui().desktop.dialogs, system: systemOpener, folder: userData })

  async function loadSettings() {
    try {
      settings.adoptLoaded(await settingsFile.loadSettings())
    } catch (error) {
      console.error('[settings] не загружены на старте — дефолты в памяти:', error)
    }
  }

  const windows = new WindowStates()
  const accepted = (saved: LoadedState) => events.emit('workspacesSaved', saved)
  const subsystem = {
    requests: {
      ...storedRequests({ state, settingsFile, settings, keychain, lasting, shell, hasPrograms, windows, accepted }),
      ...ownMediaRequests(shell),
    },
    start: [
      {
        name: 'recovery-warning',
        needs: ['window'],
        limitMs: Number.POSITIVE_INFINITY,
        async run() {
          await warnOfRecovery({ ...questionDeps(), settings: settingsFile })
          warnOfDamagedFiles(shell.ui().desktop.dialogs, systemOpener)
        },
      },
    ],
    upkeep: [
      { name: 'removed-profiles', run: sweepRemovedProfiles },
      { name: 'pictures', run: async () => tidyPromptPictures(await textsInUse()) },
    ],
    quit: { saves: [{ name: 'state', run: () => state.flush() }] },
  } satisfies Subsystem

  return {
    ...subsystem,
    on: events.on,
    state,
    keychain,
    keys,
    loadSettings,

    async openKeys() {
      let late = false
      const opening = openKeychain().then(async (opened) => {
        keychain.use(opened)
        keys.initSecrets()
        // What is sealed in the settings could not be read before.
        if (!late || !opened.available()) return
        await loadSettings()
        shell.broadcast('settings:changed', settings.current())
        events.emit('keysOpenedLate')
      })
      keysSettled = withDeadline(opening, PASSWORD_MS, () => {}).catch(() => {})
      await withDeadline(opening, KEYRING_MS, () => {
        late = true
      })
    },

    /** The key ring is open, or will stay closed: within a minute, when the user has to type its password. */
    keysSettled: () => keysSettled,

    /** Waits for the user's answer to a dialog when they cannot be read. */
    async loadWorkspaces() {
      const loaded = await loadStateOrAsk({ ...questionDeps(), exit: () => life.leave() })
      if (!loaded) return
      workspaceIds = new Set(loaded.workspaces.map(({ id }) => id))
      events.emit('workspacesLoaded', loaded)
    },

    /** For the tabs of a pane whose window has closed before it could save them. */
    keepBrowserTabs({ paneId, tabs, activeIndex }: { paneId: string } & Pick<PaneBrowser, 'tabs' | 'activeIndex'>) {
      const kept = (pane: Pane): Pane =>
        pane.id === paneId ? { ...pane, browser: { scope: 'workspace', ...pane.browser, tabs, activeIndex } } : pane
      const changed = windows.change(({ workspaces, ...rest }) => ({
        ...rest,
        workspaces: workspaces.map((workspace) => ({ ...workspace, panes: workspace.panes.map(kept) })),
      }))
      if (changed && state.saveState(changed.state)) {
        shell.broadcast('state:changed', [changed.state, changed.revision])
      }
    },

    /** One of the values that pages share, for those of the next start; `undefined` takes it away. */
    keepShared: <T>(name: LastingName, key: string, value: T | undefined) =>
      lasting.keep(name, key, value === undefined ? null : lastingText(key, { value, at: Date.now(), by: '' })),

    /** The workspaces that there were at the start; nothing when they could not be read. */
    workspaceIdsAtStart: () => workspaceIds,

    /** Writes all that pages have handed over so far. */
    flush: () => Promise.all([lasting.settled(), state.flush(), settingsFile.settled()]),
  }
}

export type ProfileData = ReturnType<typeof createProfileData>
