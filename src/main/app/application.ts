import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { LoadedState } from '#bridge'
import { type Desktop, type DesktopWindow, type Keychain, openKeychain, startDesktop, systemOpener } from '#desktop'
import { createOpenCodeConnection, createPrepareUpdate, syncClaudeHooks, systemClock } from '#main/harness'
import {
  activeProfileId,
  checkDeps,
  clearInstanceMark,
  createBackgrounds,
  createKeyStore,
  createProfileRequests,
  createSettingsFile,
  createSounds,
  createStateStore,
  instancePath,
  isPrimaryProfileInstance,
  isSoleInstance,
  type KeyStore,
  markInstanceAlive,
  type SettingsFile,
  startTempCleaner,
  yeltoDir,
} from '#main/platform'
import { warmClaudeIndex } from '#main/sessions'
import {
  appRequests,
  createCrashLog,
  createRequestTable,
  createUsageEvents,
  errorMessage,
  errorText,
  initUpdater,
  installAwayTracking,
  type Pages,
  type Updater,
} from '#main/shell'
import { startTerminalDaemon } from '#main/terminals'
import { platform } from '#shared/platform'
import { type AppSettings, normalizeSettings } from '#shared/settings'
import { agentRequests } from './agent-requests.ts'
import { configuration } from './configuration.ts'
import { createPanes } from './panes.ts'
import { QUIT_DEADLINES, runQuit } from './quit.ts'
import { createShell, type Shell } from './shell.ts'
import { runStart, type StartStep } from './start.ts'
import { loadStateOrAsk, warnOfRecovery } from './state-question.ts'

const { version, smoke } = configuration

/** Histories reach the disk in passing, so that a crash costs a minute at most. */
const SCROLLBACK_SAVE_MS = 60_000
/** How often idle panes are looked at, and working turns are written down. */
const AGENT_PULSE_MS = 30_000
/** The windows start the panes that they show; what is left after this time is started unseen. */
const HIDDEN_TURNS_MS = 8_000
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
  let interruptedTurns = 0
  let settings: SettingsFile
  let keychain: Keychain
  let keys: KeyStore | undefined
  let desktop: Desktop
  let shell: Shell | undefined
  let updater: Updater | undefined
  let quitting = false

  const broadcast: Pages['broadcast'] = (...event) => shell?.pages.broadcast(...event)

  const usage = createUsageEvents({
    folder: userData,
    isEnabled: () => !smoke && configuration.apiBase !== '' && settingsNow.telemetryOptIn,
    apiBase: configuration.apiBase,
    version,
    platform: platform.id,
  })

  const panes = createPanes({
    settings: () => settingsNow,
    broadcast,
    storedSecretEnv: () => keys?.storedSecretEnv() ?? {},
    app: { quitting: () => quitting, trackFunnel: () => usage.trackFunnel('first_pane_spawned') },
  })
  const { terminals, agents, control } = panes

  const adoptSettings = (loaded: AppSettings) => {
    settingsNow = loaded
    terminals.mirror.setScrollback(loaded.scrollback)
  }
  /** Takes over the settings as they were saved, with what follows from a change. */
  const applySettings = (saved: AppSettings) => {
    const before = settingsNow
    adoptSettings(saved)
    if (saved.scaleOnShrink !== before.scaleOnShrink) shell?.scale.refreshWindowScales()
    if (saved.agentStatusHooks !== before.agentStatusHooks) void syncHooks()
  }
  const syncHooks = () =>
    syncClaudeHooks(settingsNow.agentStatusHooks).catch((error) => console.error('[hooks]', error))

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
        const isQuitting = () => quitting
        shell = createShell(desktop, {
          userData,
          settings: () => settingsNow,
          logCrash: crashLog.log,
          quitting: isQuitting,
          quit,
        })
      },
    },
    {
      name: 'keychain',
      async run() {
        keychain = await openKeychain()
        keys = createKeyStore({ folder: yeltoDir(), keychain })
        keys.initSecrets()
      },
    },
    {
      name: 'settings',
      needs: ['keychain'],
      async run() {
        settings = createSettingsFile({ folder: userData, keychain })
        try {
          adoptSettings(await settings.loadSettings())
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
        for (const { panes: saved } of savedState?.workspaces ?? []) {
          for (const pane of saved) agents.runtime.attach(pane.id, pane)
        }
      },
    },
    {
      name: 'turn-resume',
      run() {
        interruptedTurns = control.turns.load().length
        if (interruptedTurns > 0) console.log('[turn-resume] прерванных задач:', interruptedTurns)
      },
    },
    {
      name: 'ptyd',
      after: ['environment', 'settings'],
      run: () =>
        startTerminalDaemon({
          ...panes.backendDeps,
          daemonScript: join(dist, 'daemon.js'),
          appVersion: version,
          profile: activeProfileId(),
          use: panes.takeBackend,
          savedPaneIds: async () => paneIdsOf(await state.loadState()),
          restorePane: terminals.adopt,
        }),
    },
    { name: 'hooks', after: ['settings'], run: () => (smoke ? undefined : syncHooks()) },
    {
      name: 'requests',
      needs: ['desktop', 'settings'],
      run() {
        const { pages, windows, opener, scale, notices } = shell!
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
            notices,
            sendText: (...typed) => panes.backend().sendText(...typed),
          }),
        )
        requests.serve(agentRequests(panes, createOpenCodeConnection({ folder: yeltoDir(), keychain })))
      },
    },
    {
      name: 'window',
      needs: ['requests'],
      after: ['ptyd', 'store', 'turn-resume'],
      run() {
        const { windows, scale } = shell!
        windows.onMainCreated((window) => {
          control.control.followPage(window.page)
          const forget = window.page.on('loaded', () => {
            forget()
            restorePopouts()
            if (interruptedTurns > 0) setTimeout(() => panes.turns.resumeHiddenTurns(), HIDDEN_TURNS_MS)
          })
        })
        windows.openMain()
        scale.hookScreenChanges()
      },
    },
    {
      name: 'control',
      needs: ['window'],
      run: () =>
        control.control
          .startControlServer({
            getWebContents: () => shell?.windows.main()?.page,
            prompts: control.prompts,
            sendText: (...typed) => panes.backend().sendText(...typed),
            getBuffer: (paneId) => panes.backend().getBuffer(paneId),
            wakePane: panes.sleeper.wakeAndWait,
            onAgentHook: agents.hooks.claude,
            onCodexComplete: agents.hooks.codex,
            onOpencodeHook: agents.hooks.opencode,
            reloadRenderers: () => shell?.pages.reloadAll() ?? 0,
            hotfixActive: () => shell?.hotfix.folder() !== undefined,
            prepareUpdate: createPrepareUpdate({
              turns: control.turns,
              workingChats: () => [],
              flushCookies: async () => {},
              saveMirrors: () => terminals.files.savePanes(terminals.mirror.all()),
              flushState: state.flush,
              flushLinks: async () => {},
              clock: systemClock,
            }),
            version,
            controlPort: settingsNow.controlPort,
          })
          .catch((error) => console.error('control-сервер не запустился:', error)),
    },
    { name: 'session', after: ['window'], run: () => terminals.registerLivePanes(() => state.loadState()) },
    { name: 'session-index', after: ['window'], run: () => warmClaudeIndex() },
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
      name: 'recovery-warning',
      needs: ['window'],
      limitMs: Number.POSITIVE_INFINITY,
      run: () => warnOfRecovery({ settings, state, dialogs: desktop.dialogs, system: systemOpener, folder: userData }),
    },
    { name: 'pulse', after: ['window'], run: startPulse },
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

  function startPulse() {
    setInterval(() => terminals.files.savePeriodic(), SCROLLBACK_SAVE_MS).unref()
    setInterval(() => {
      control.turns.heartbeat()
      void panes.sleeper.tick()
    }, AGENT_PULSE_MS).unref()
    if (!smoke) void terminals.files.sweepOrphans(async () => paneIdsOf(await state.loadState()))
  }

  function startUpdater() {
    if (smoke || !isPrimaryProfileInstance()) return
    updater = initUpdater({
      feedUrl: configuration.updateFeed,
      defaultFeed: '',
      installed: platform.canSelfUpdate(process.execPath, 'YeltoCode'),
      publisherKey: configuration.publisherKey,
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

  /** Pages hand over their last changes when they close. */
  async function closePages() {
    const closed = (window: DesktopWindow) =>
      new Promise<void>((resolve) => {
        window.on('closed', resolve)
        window.close()
      })
    await Promise.all((desktop?.windows.list() ?? []).map(closed))
    await Promise.all([state.flush(), settings?.settled(), shell?.places.settled()])
  }

  function quit() {
    if (quitting) return
    quitting = true
    const asked = Date.now()
    // Turns that are cut off from here on are to go on after the next start.
    control.turns.close()
    void runQuit({
      hide() {
        for (const window of desktop?.windows.list() ?? []) window.hide()
      },
      kills: [
        { name: 'pty', run: () => panes.backend().shutdown(QUIT_DEADLINES.killMs) },
        { name: 'notify', run: () => shell?.notices.closeNotify() },
      ],
      saves: [
        { name: 'mirror', run: () => terminals.files.saveOnQuit(QUIT_DEADLINES.saveMs - SAVE_RESERVE_MS) },
        { name: 'state', run: () => state.flush() },
        { name: 'pages', run: closePages },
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
        { name: 'controlFile', run: () => control.control.cleanupControlFile() },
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
