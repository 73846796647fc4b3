import { join } from 'node:path'
import type { Desktop } from '#desktop'
import { activeProfileId, configuration, type Settings, type StateStore } from '#main/base/platform'
import { QUIT_DEADLINES, type Subsystem } from '#main/base/subsystem'
import { createEvents } from '#shared/base'
import { PASTE_END, PASTE_START } from '#shared/programs/terminals'
import type { AdoptedOutput } from './adopted-output.ts'
import type { BackendDeps, BuildSpawnSpec, PtyBackend } from './backend.ts'
import { CoveredNotes } from './covered-notes.ts'
import { startTerminalDaemon, warnOfMissingDaemon } from './daemon-start.ts'
import type { TerminalEvents } from './events.ts'
import type { LaunchStage } from './launch.ts'
import { Launcher } from './launcher.ts'
import { ScrollbackMirror } from './mirror.ts'
import { dim, green, ownLine, yellow } from './notes.ts'
import { type PageSender, PageWatchers } from './page-watchers.ts'
import { PaneInput } from './pane-input.ts'
import { PaneOutput } from './pane-output.ts'
import { launchRequests, paneRequests } from './pane-requests.ts'
import { PtyManager } from './pty-manager.ts'
import { RemovedPanes } from './removed-panes.ts'
import { type HistoryFilter, ScrollbackFiles } from './scrollback-files.ts'
import { PaneSpawnGate } from './spawn-gate.ts'

/** Histories are saved periodically, so that a crash costs a minute at most. */
const SCROLLBACK_SAVE_MS = 60_000
/** Quitting leaves this much of its time for writing the files that the histories go to. */
const SAVE_RESERVE_MS = 300

export interface TerminalsDeps {
  pages: PageSender
  /** Asked only after the window has opened. */
  desktop(): Pick<Desktop, 'dialogs'>
  settings: Settings
  state: Pick<StateStore, 'loadState'>
  quitting(): boolean
  buildSpawnSpec: BuildSpawnSpec
  /** A history passes all of these on its way to the disk. */
  historyFilters: readonly HistoryFilter[]
}

/** Everything between the terminal back-end and the pages. Programs run in this process until the daemon takes over. */
export function createTerminals(deps: TerminalsDeps) {
  const { pages, settings, state, quitting, buildSpawnSpec, historyFilters } = deps
  const events = createEvents<TerminalEvents>('terminals')
  const backend = () => current
  const mirror = new ScrollbackMirror()
  // When the last page leaves a pane, its unacknowledged output would keep the program paused.
  const watchers = new PageWatchers((paneId) => backend().resetFlow(paneId))
  const output = new PaneOutput({ backend, mirror, watchers, pages, events, quitting })
  const backendDeps: BackendDeps = {
    emit: output.emitPty,
    launched: (paneId) => events.emit('launched', paneId),
    getSettings: settings.current,
    buildSpawnSpec,
  }
  let current: PtyBackend = new PtyManager(backendDeps)

  let lastInputAt = Number.NEGATIVE_INFINITY
  events.on('input', () => {
    lastInputAt = performance.now()
  })
  const files = new ScrollbackFiles({
    mirror,
    isAlive: (paneId) => backend().has(paneId),
    filters: historyFilters,
    lastInputAt: () => lastInputAt,
    saved: (paneId, seq) => backend().noteSaved?.(paneId, seq),
  })
  const wantsAppCursor = (paneId: string) => backend().has(paneId) && output.termModeTracker(paneId).state.appCursor
  const input = new PaneInput(backend, events, wantsAppCursor)
  const removed = new RemovedPanes({ events, isAlive: (paneId) => backend().has(paneId) })
  const takesPastes = (paneId: string) => backend().has(paneId) && output.termModeTracker(paneId).state.bracket
  const coveredNotes = new CoveredNotes({
    events,
    isFullScreen: (paneId) => backend().has(paneId) && output.termModeTracker(paneId).state.alt,
    // Programs that only print lines take no pastes, and most shells don't ask for the focus, which Windows itself does in
    // each pane.
    drawsBelow: (paneId) => takesPastes(paneId) && output.termModeTracker(paneId).state.focus,
    changed: (paneId, notes) => pages.broadcast('pane:notesChanged', { paneId, notes }),
    repeat: (paneId, text) => notePane(paneId, text),
  })
  const gate = new PaneSpawnGate()
  const parts = { backend, gate, input, mirror, output, watchers, files, removed, pages, events }
  settings.on('changed', ({ scrollback }) => mirror.setScrollback(scrollback))

  async function savedPaneIds(): Promise<Set<string>> {
    const { workspaces, mainCanvas = [] } = await state.loadState()
    return new Set([
      ...workspaces.flatMap(({ panes }) => panes.map(({ id }) => id)),
      ...mainCanvas.map(({ paneId }) => paneId),
    ])
  }

  const tellEnding = (paneId: string) => backend().has(paneId) && events.emit('ending', paneId)

  function kill(paneId: string) {
    tellEnding(paneId)
    output.noteKilled(paneId)
    backend().kill(paneId)
  }

  /** As `kill`, and a launch that is still being prepared starts nothing. No window hears of that. */
  function stop(paneId: string) {
    gate.cancel(paneId)
    kill(paneId)
  }

  /** Tells the user something in the pane, without touching its process. What is dim only says what happens now. */
  function notePane(paneId: string, message: string, colour: 'yellow' | 'green' | 'dim' = 'yellow') {
    if (removed.has(paneId) || (colour !== 'dim' && !coveredNotes.mayShow(paneId, message))) return
    const data = ownLine({ yellow, green, dim }[colour](message))
    mirror.feed(paneId, data, false)
    pages.broadcast('pty:data', { paneId, data })
  }

  /** Makes the back-end, which reports to `output.emitPty`, the one that runs all panes from now on. */
  function takeBackend(next: PtyBackend) {
    current = next
  }

  /** Shows a session that runs already as if its output had passed here. `modes` tells what left its buffer. */
  function adopt(paneId: string, printed: AdoptedOutput, modes: string) {
    mirror.adopt(paneId, files.readAtOnce(paneId), printed, modes)
    const tracker = output.termModeTracker(paneId)
    tracker.feed(modes)
    tracker.feed(printed.buffer)
    events.emit('adopted', paneId)
  }

  function sendText(paneId: string, text: string, enter: boolean): boolean {
    events.emit('pressed', paneId)
    const sent = backend().sendText(paneId, text, enter)
    if (sent && enter) events.emit('submitted', paneId, text)
    return sent
  }

  const subsystem = {
    requests: {
      ...paneRequests(parts),
      'pane:notes': (paneId) => coveredNotes.of(paneId),
      'pane:notesRead': (paneId) => coveredNotes.noteRead(paneId),
    },
    start: [
      {
        name: 'ptyd-warning',
        needs: ['window'],
        limitMs: Number.POSITIVE_INFINITY,
        run: () => settings.current().ptyDaemon && current instanceof PtyManager && warnOfMissingDaemon(deps.desktop()),
      },
      {
        name: 'scrollback',
        after: ['window'],
        run() {
          events.on('exited', ({ paneId }) => void files.saveEnded(paneId))
          setInterval(() => files.savePeriodic(), SCROLLBACK_SAVE_MS).unref()
        },
      },
    ],
    upkeep: [{ name: 'scrollback', run: () => files.sweepOrphans(savedPaneIds) }],
    quit: {
      first: [{ name: 'pty', run: () => mirror.all().forEach(tellEnding) }],
      kills: [{ name: 'pty', run: () => backend().shutdown(QUIT_DEADLINES.killMs) }],
      saves: [{ name: 'mirror', run: () => files.saveOnQuit(QUIT_DEADLINES.saveMs - SAVE_RESERVE_MS) }],
    },
  } satisfies Subsystem

  return {
    ...subsystem,
    on: events.on,
    mirror,
    output,
    watchers,
    files,
    takeBackend,
    adopt,

    /** The pane has a process. */
    has: (paneId: string) => backend().has(paneId),
    /** The pane's process is still to come: making a copy of a large project for it takes minutes. */
    isLaunching: (paneId: string) => input.isEarly(paneId),
    /** The application is ending the pane's process: for another one the pane waits until it is gone. */
    isEnding: output.isEnding,
    /** The pane's latest output, with its escape sequences. */
    getBuffer: (paneId: string) => backend().getBuffer(paneId),

    /** Sends bytes as the keyboard does. */
    write: (paneId: string, data: string) => input.write(paneId, data),

    /** Types what the user has chosen elsewhere, like keys of his own. */
    typeForUser: (paneId: string, data: string) => subsystem.requests['pty:input']({ paneId, data, binary: false }),

    /** Has `input` tell what `meaning` makes of the human's keys. */
    hearKeys(meaning: PaneInput['meaningOf']) {
      input.meaningOf = meaning
    },

    /** Lets the keys of the human wait while the application types; ends with the answered function. */
    holdKeys: (paneId: string, isAsked: () => boolean) => input.hold(paneId, isAsked),

    /** Types into the pane for the application; false when it has no process. */
    sendText,

    /** Presses the key by which the pane's program sends what stands in its input line; false when it has no process. */
    sendBy(paneId: string, key: string): boolean {
      if (!backend().has(paneId)) return false
      events.emit('pressed', paneId)
      backend().write(paneId, key)
      events.emit('submitted', paneId, '')
      return true
    },

    /**
     * The same for a shell. One that takes no pastes would run their marks as a part of the first line, and each line as it
     * comes. `runs`: an Enter follows, if only later; without one no line may run.
     */
    sendCommands(paneId: string, text: string, enter: boolean, runs = enter): boolean {
      if (!text || !backend().has(paneId) || takesPastes(paneId)) return sendText(paneId, text, enter)
      const lines = text.replace(/[\r\n]+$/, '')
      backend().write(paneId, runs ? lines.replace(/\r?\n/g, '\r') : lines.replace(/\s*[\r\n]\s*/g, ' '))
      return !enter || sendText(paneId, '', true)
    },

    /** The pane's program takes a marked paste for text, whatever it shows. */
    takesPastes,

    /**
     * Types a text without control characters for the application, of which no letter may act as a key: it would answer a
     * question that opens meanwhile. False when the pane has no process.
     */
    typeText(paneId: string, text: string): boolean {
      if (!takesPastes(paneId)) return backend().sendText(paneId, text, false)
      backend().write(paneId, PASTE_START + text + PASTE_END)
      return true
    },

    notePane,

    kill,
    stop,
    linger: () => backend().linger?.(),
    /** Programs run in the panes of another profile, whose application may have gone. */
    runsFor: (profile: string) => backend().runsFor(profile),

    /**
     * Ends the program of a pane that will go on later. `inPlace`: the windows that show it expect that. `answer`: the last
     * one, to be read meanwhile.
     */
    suspend(paneId: string, inPlace: boolean, answer?: string): void {
      tellEnding(paneId)
      const data = mirror.keepFullScreen(paneId, answer)
      if (data) pages.broadcast('pty:data', { paneId, data })
      output.noteSuspended(paneId, inPlace)
      backend().kill(paneId)
    },

    /** `dist`: the folder of the built programs. */
    connectDaemon: (dist: string) =>
      startTerminalDaemon({
        ...backendDeps,
        daemonScript: join(dist, 'daemon.js'),
        appVersion: configuration.version,
        profile: activeProfileId(),
        use: takeBackend,
        savedPaneIds,
        restorePane: adopt,
      }),

    /** Serves the requests that start and end programs. Made apart, after the subsystems that bring the stages. */
    createLauncher: (stages: readonly LaunchStage[]) =>
      ({ requests: launchRequests(new Launcher(parts, stages), stop) }) satisfies Subsystem,
  }
}

export type Terminals = ReturnType<typeof createTerminals>
