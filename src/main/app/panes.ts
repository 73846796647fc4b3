import { networkInterfaces } from 'node:os'
import {
  createAgentControl,
  createAgentService,
  createBuildSpawnSpec,
  createModelsList,
  createVendorOnline,
  screenLines,
  systemClock,
  writePaneClaudeSettings,
} from '#main/harness'
import {
  claudeSessionExists,
  codexSessionIds,
  findCodexRollout,
  locateClaudeSession,
  opencodeMajorSync,
  repairCodexSessionProvider,
  resetClaudeSessionCache,
} from '#main/sessions'
import type { Pages } from '#main/shell'
import {
  armTurnsOnSend,
  createDeliveries,
  createLostTranscriptNote,
  createNoteClaudeSession,
  createSleepingPanes,
  createTerminals,
  type PaneNeighbours,
  type PtyBackend,
  PtyManager,
  passThrough,
  ptyBackend,
  type Terminals,
  TurnContinuation,
} from '#main/terminals'
import { resolveCodexSessionRef } from '#shared/harness'
import type { AppSettings } from '#shared/settings'
import { configuration } from './configuration.ts'
import { awaitOpencodeVersion } from './opencode-version.ts'
import { agentHomes, createPaneLinks } from './pane-links.ts'

export interface PanesDeps {
  settings(): AppSettings
  broadcast: Pages['broadcast']
  /** The keys that the user keeps for the programs in panes. */
  storedSecretEnv(): Record<string, string>
  app: PaneNeighbours['app']
}

const networkUp = () =>
  Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal))

/** Terminals and the agents in them, wired to each other. */
export function createPanes({ settings, broadcast, storedSecretEnv, app }: PanesDeps) {
  const backend = () => ptyBackend.current
  const pages = { broadcast }
  const links = createPaneLinks()
  let terminals: Terminals

  const notePane = (paneId: string, text: string) => terminals.notePane(paneId, text)
  const rows = (paneId: string) =>
    terminals.mirror.has(paneId) ? screenLines(terminals.mirror.screen(paneId)) : undefined

  const vendorOnline = createVendorOnline({
    networkUp,
    fetchForProvider: (_harness, address, init) => fetch(address, init),
    endpoints: configuration.modelServices,
  })
  const control = createAgentControl({
    backend,
    rows,
    settings,
    notePane,
    linkedProvider: (paneId) => links.of(paneId)?.provider,
    online: (_paneId, harness) => vendorOnline(harness),
    onRouter: () => false,
    broadcast,
  })
  const inPage = (command: string, payload: object) => control.control.controlInvoke(command, payload)
  const ensurePane = (paneId: string) => inPage('ensurePane', { paneId })

  const deliveries = createDeliveries({
    control: inPage,
    namesPanes: () => settings().autoNameTerminal,
    async resolveCodexSession(paneId, ref) {
      return resolveCodexSessionRef(ref, await codexSessionIds(links.of(paneId)?.env.CODEX_HOME)) ?? null
    },
    relinkCodex: async (paneId, sessionId) => links.setSession(paneId, sessionId),
    resetClaudeSessionCache,
  })

  const sleeper = createSleepingPanes({
    terminals: () => terminals,
    backend,
    pages,
    settings,
    statusOf: (paneId) => agents.statuses.agentStatusOf(paneId),
    sessionOf: (paneId) => links.of(paneId)?.sessionId,
    isBusy: (paneId) => control.autoContinue.waiting(paneId) || turns.isRunning(paneId),
    ensurePane,
  })
  const turns = new TurnContinuation({
    turns: control.turns,
    prompts: control.prompts,
    backend,
    screen: (paneId) => rows(paneId) ?? [],
    isWatched: (paneId) => terminals.watchers.isWatched(paneId),
    ensurePane,
    clock: systemClock,
  })

  const agents = createAgentService({
    broadcast,
    alive: (paneId) => backend().has(paneId),
    readBuffer: (paneId) => backend().getBuffer(paneId),
    rows,
    notePane,
    trackMirror: (paneId, harness) => terminals.mirror.trackHarness(paneId, harness),
    codexSessionRef(paneId) {
      const link = links.of(paneId)
      return terminals.mirror.codexSessionRef(paneId) || (link?.provider === 'codex' && link.sessionId) || ''
    },
    deliveries,
    noteClaudeSession: createNoteClaudeSession({ linkOf: links.of, deliver: deliveries.claudeSession }),
    listeners: { ...control.listeners, sleeper },
  })

  terminals = createTerminals({
    pages,
    screens: agents.screens,
    neighbours: {
      app,
      harness: {
        ...passThrough.harness,
        ...agents.panes,
        ...control.panes,
        input(paneId, data) {
          agents.panes.input(paneId, data)
          control.prompts.noteTyped(paneId, data)
        },
      },
      autoContinue: control.autoContinue,
      sleeper,
      turns: {
        lostTranscriptNote: createLostTranscriptNote(claudeSessionExists),
        resume: (...start) => turns.resume(...start),
        userInput: (paneId) => turns.userInput(paneId),
        forget: (paneId) => turns.forget(paneId),
      },
      conversations: { ...passThrough.conversations, ...links.neighbours, locateClaudeSession },
      network: { ...passThrough.network, planSpawn: async () => ({ env: agentHomes(), settingsEnv: {} }) },
      limits: { ...passThrough.limits, storeEnv: agentHomes },
      browser: { ...passThrough.browser, prepare: awaitOpencodeVersion },
    },
  })
  terminals.mirror.setHarnessObserver(agents.runtime)

  const buildSpawnSpec = createBuildSpawnSpec({
    storedSecretEnv,
    claudeSessionExists,
    findCodexRollout,
    repairCodexSessionProvider,
    opencodeMajorSync,
    writePaneClaudeSettings,
  })
  const backendDeps = { emit: terminals.emitPty, getSettings: settings, buildSpawnSpec }

  /** Makes the back-end the one that runs all panes from now on. */
  const takeBackend = (next: PtyBackend) => {
    // A prompt that the application types begins a turn like one from the keyboard.
    ptyBackend.use(armTurnsOnSend(next, (paneId) => agents.runtime.input(paneId, '\r')))
    terminals.wireExitListener()
  }
  takeBackend(new PtyManager(backendDeps))

  return {
    terminals,
    agents,
    control,
    sleeper,
    turns,
    backend,
    backendDeps,
    takeBackend,
    modelsList: createModelsList(async () => ({})),
  }
}

export type Panes = ReturnType<typeof createPanes>
