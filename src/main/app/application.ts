import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { LoadedState } from '#bridge'
import { type Desktop, type Keychain, openKeychain, startDesktop, systemOpener } from '#desktop'
import {
  activeProfileEntry,
  activeProfileId,
  checkDeps,
  clearInstanceMark,
  createBackgrounds,
  createProfileRequests,
  createSettingsFile,
  createSounds,
  createStateStore,
  createWindowPlaces,
  createWindowScale,
  DEFAULT_PROFILE_ID,
  instancePath,
  isPrimaryProfileInstance,
  isSoleInstance,
  markInstanceAlive,
  type SettingsFile,
  startTempCleaner,
  yeltoDir,
} from '#main/platform'
import {
  appRequests,
  createAppWindows,
  createCrashLog,
  createHotfix,
  createOpener,
  createPages,
  createRequestTable,
  createUsageEvents,
  errorMessage,
  errorText,
  initUpdater,
  installAwayTracking,
  type Updater,
} from '#main/shell'
import { buildPlainSpawnSpec, createTerminals, PtyManager, ptyBackend, startTerminalDaemon } from '#main/terminals'
import { platform } from '#shared/platform'
import { type AppSettings, normalizeSettings } from '#shared/settings'
import { configuration } from './configuration.ts'
import { QUIT_DEADLINES, runQuit } from './quit.ts'
import { runStart, type StartStep } from './start.ts'
import { loadStateOrAsk, warnOfSettings } from './state-question.ts'

const { version, smoke, background, publisherKey } = configuration

/** Histories reach the disk in passing, so that a crash costs a minute at most. */
const SCROLLBACK_SAVE_MS = 60_000
/** Quitting leaves this much of its time for writing the files that the histories go to. */
const SAVE_RESERVE_MS = 300

export interface ApplicationPlace {
  /** The folder of the built programs and pages. */
  dist: string
  /** The profile's folder of the application's own files. */
  userData: string
  /** Runs as the very last thing before the process ends. */
  onExit(): void
}

/** Everything that runs in the first process of a profile, from its start to its end. */
export function startApplication({ dist, userData, onExit }: ApplicationPlace) {
  const crashLog = createCrashLog(() => join(userData, 'crash.log'))
  process.on('uncaughtException', (error) => crashLog.log('main-uncaught', errorText(error)))
  process.on('unhandledRejection', (error) => crashLog.log('main-unhandled-rejection', errorText(error)))

  const state = createStateStore(userData)
  const requests = createRequestTable()
  let settingsNow: AppSettings = normalizeSettings({})
  let savedState: LoadedState | undefined
  let settings: SettingsFile
  let keychain: Keychain
  let desktop: Desktop
  let shell: ReturnType<typeof createShell> | undefined
  let updater: Updater | undefined
  let quitting = false

  const broadcast: ReturnType<typeof createPages>['broadcast'] = (...event) => shell?.pages.broadcast(...event)

  const usage = createUsageEvents({
    folder: userData,
    isEnabled: () => !smoke && configuration.apiBase !== '' && settingsNow.telemetryOptIn,
    apiBase: configuration.apiBase,
    version,
    platform: platform.id,
  })

  const terminals = createTerminals({
    pages: { broadcast },
    neighbours: {
      app: { quitting: () => quitting, trackFunnel: () => usage.trackFunnel('first_pane_spawned') },
    },
  })
  const backendDeps = {
    emit: terminals.emitPty,
    getSettings: () => settingsNow,
    buildSpawnSpec: buildPlainSpawnSpec,
  }
  ptyBackend.use(new PtyManager(backendDeps))
  terminals.wireExitListener()

  const applySettings = (saved: AppSettings) => {
    const before = settingsNow
    settingsNow = saved
    if (saved.scrollback !== before.scrollback) terminals.mirror.setScrollback(saved.scrollback)
    if (saved.scaleOnShrink !== before.scaleOnShrink) shell?.scale.refreshWindowScales()
  }

  function createShell({ windows: host, displays, dialogs }: Desktop) {
    const places = createWindowPlaces({ folder: userData, displays })
    const scale = createWindowScale({ folder: userData, displays })
    const opener = createOpener({
      system: systemOpener,
      executableExtensions: platform.executableExtensions(),
      autoOpenAllowed: () => settingsNow.autoOpenAgentDocs,
    })
    const hotfix = createHotfix({ folder: join(userData, 'hotfix'), appVersion: version, publisherKey })
    const pages = createPages({ windows: host, hotfix, openExternalSafe: opener.openExternalSafe })
    const windows = createAppWindows({
      host,
      displays,
      dialogs,
      pages,
      hotfix,
      geometry: { ...places, ...scale },
      logCrash: crashLog.log,
      title: () =>
        activeProfileId() === DEFAULT_PROFILE_ID ? 'YeltoCode' : `YeltoCode — ${activeProfileEntry().name}`,
      scaleOnShrink: () => settingsNow.scaleOnShrink,
      quitting: () => quitting,
      quit,
      mac: platform.isMac,
      background,
    })
    return { places, scale, opener, pages, windows }
  }

  const joinDaemon = () =>
    startTerminalDaemon({
      ...backendDeps,
      daemonScript: join(dist, 'daemon.js'),
      appVersion: version,
      profile: activeProfileId(),
      use(backend) {
        ptyBackend.use(backend)
        terminals.wireExitListener()
      },
      savedPaneIds: async () => paneIdsOf(await state.loadState()),
      restorePane: (paneId, { buffer, sizes }, modes) => terminals.adopt({ paneId, buffer, sizes, modes }),
    })

  const steps: StartStep[] = [
    { name: 'environment', run: () => platform.prepareEnvironment() },
    { name: 'instance', run: () => markInstanceAlive(version) },
    { name: 'crash-log', run: crashLog.rotate },
    {
      name: 'desktop',
      async run() {
        desktop = await startDesktop({
          userData,
          pages: join(dist, 'pages'),
          bridgeScript: join(dist, 'bridge.js'),
          messages: requests,
        })
        shell = createShell(desktop)
      },
    },
    {
      name: 'keychain',
      async run() {
        keychain = await openKeychain()
      },
    },
    {
      name: 'settings',
      needs: ['keychain'],
      async run() {
        settings = createSettingsFile({ folder: userData, keychain })
        try {
          applySettings(await settings.loadSettings())
        } catch (error) {
          console.error('[settings] не загружены на старте — дефолты в памяти:', error)
        }
      },
    },
    {
      name: 'store',
      needs: ['desktop'],
      // The user may take his time over the question.
      limitMs: Number.POSITIVE_INFINITY,
      async run() {
        const { dialogs } = desktop
        savedState = await loadStateOrAsk({ state, dialogs, system: systemOpener, folder: userData, exit: leave })
      },
    },
    {
      name: 'ptyd',
      after: ['environment', 'settings'],
      run: joinDaemon,
    },
    {
      name: 'requests',
      needs: ['desktop', 'settings'],
      run() {
        const { pages, windows, opener, scale } = shell!
        const { dialogs, clipboard } = desktop
        requests.serve(
          appRequests({
            version,
            dialogs,
            clipboard,
            pages,
            windows,
            opener,
            logCrash: crashLog.log,
            state,
            settings,
            applySettings,
            profiles: createProfileRequests({ mainWindow: windows.main, openPath: systemOpener.openPath }),
            scaleInfo: scale.scaleInfo,
            sounds: createSounds({ folder: yeltoDir(), dialogs }),
            backgrounds: createBackgrounds({ folder: yeltoDir(), dialogs }),
            checkDeps,
            panes: terminals.requests,
          }),
        )
      },
    },
    {
      name: 'window',
      needs: ['requests'],
      after: ['ptyd', 'store'],
      run() {
        const { windows, scale } = shell!
        windows.onMainCreated((window) => {
          const forget = window.page.on('loaded', () => {
            forget()
            restorePopouts()
          })
        })
        windows.openMain()
        scale.hookScreenChanges()
      },
    },
    { name: 'session', after: ['window'], run: () => terminals.registerLivePanes(() => state.loadState()) },
    {
      name: 'away',
      needs: ['window'],
      run: () =>
        installAwayTracking({
          windows: desktop.windows,
          power: desktop.power,
          isUiWindow: (window) => /^($|popout=)/.test(shell?.pages.kindOf(window) ?? '-'),
        }),
    },
    {
      name: 'settings-warning',
      needs: ['window'],
      limitMs: Number.POSITIVE_INFINITY,
      run: () => warnOfSettings(settings, desktop.dialogs, systemOpener, userData),
    },
    { name: 'scrollback', after: ['window'], run: keepScrollback },
    { name: 'updater', needs: ['window'], run: startUpdater },
    { name: 'usage', after: ['settings', 'window'], run: () => usage.trackFunnel('app_open') },
    {
      name: 'temp-cleaner',
      after: ['window'],
      run: () => isPrimaryProfileInstance() && startTempCleaner(tmpdir()),
    },
  ]

  function restorePopouts() {
    const { places, windows } = shell!
    const known = new Set(savedState?.workspaces.map(({ id }) => id))
    for (const saved of places.loadPopouts()) {
      if (known.has(saved.workspaceId)) windows.openPopout(saved.workspaceId, saved)
      else places.forgetPopout(saved.workspaceId)
    }
  }

  function keepScrollback() {
    setInterval(() => terminals.files.savePeriodic(), SCROLLBACK_SAVE_MS).unref()
    if (!smoke) void terminals.files.sweepOrphans(async () => paneIdsOf(await state.loadState()))
  }

  function startUpdater() {
    if (smoke || !isPrimaryProfileInstance()) return
    updater = initUpdater({
      feedUrl: configuration.updateFeed,
      defaultFeed: '',
      installed: platform.canSelfUpdate(process.execPath, 'YeltoCode'),
      publisherKey,
      version,
      folder: join(userData, 'updates'),
      send: (event) => shell?.windows.main()?.page.send('updater:event', event),
      notify: (title, body) => desktop.notifications.show({ title, body, silent: false }),
      isSoleInstance,
      install: (installer) => void systemOpener.openPath(installer),
    })
  }

  let left = false
  function leave(code = 0) {
    if (left) return
    left = true
    onExit()
    process.exit(code)
  }

  function quit() {
    if (quitting) return
    quitting = true
    const asked = Date.now()
    void runQuit({
      hide() {
        for (const window of desktop?.windows.list() ?? []) window.hide()
      },
      kills: [{ name: 'pty', run: () => ptyBackend.current.shutdown(QUIT_DEADLINES.killMs) }],
      saves: [
        { name: 'mirror', run: () => terminals.files.saveOnQuit(QUIT_DEADLINES.saveMs - SAVE_RESERVE_MS) },
        { name: 'state', run: () => state.flush() },
      ],
      sweep: [
        { name: 'contained', run: () => platform.killContained() },
        {
          name: 'markedLeftovers',
          run: () => platform.killMarked?.(`YELTO_CONTROL_FILE=${instancePath('control.json')}`),
        },
      ],
      finals: [
        { name: 'instanceMark', run: clearInstanceMark },
        { name: 'desktop', run: () => desktop?.close() },
      ],
      exit(code) {
        updater?.atQuit()
        console.log(`[quit] выход за ${Date.now() - asked} мс`)
        leave(code)
      },
      log: (step, error) => console.error(`[quit] ${step}:`, error),
    })
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, quit)

  const start = async () => {
    const failures: unknown[] = []
    const results = await runStart(steps, (step, error) => {
      failures.push(error)
      crashLog.log('main-startup', `${step}: ${errorText(error)}`)
    })
    if (quitting || results.get('window') === 'done') return
    const message = failures.map(errorMessage).join('\n')
    console.error('[startup] окно не создано:', message)
    await desktop?.dialogs
      .message({ type: 'error', title: 'YeltoCode не запустился', message, buttons: ['Закрыть'] })
      .catch(() => {})
    clearInstanceMark()
    leave(1)
  }
  void start()

  return {
    quit,
    quitting: () => quitting,
    raise: () => shell?.windows.raiseMain(),
  }
}

export type Application = ReturnType<typeof startApplication>

function paneIdsOf({ workspaces, mainCanvas = [] }: LoadedState): Set<string> {
  return new Set([
    ...workspaces.flatMap(({ panes }) => panes.map(({ id }) => id)),
    ...mainCanvas.map(({ paneId }) => paneId),
  ])
}
