import { homedir } from 'node:os'
import { paneId as asPaneId, type Events } from '#shared/base'
import { requireDisk, userMessage } from '#shared/platform'
import { harnessOf } from '#shared/programs/harness'
import type { PtyBackend, SpawnOptions } from './backend.ts'
import { DEFAULT_SIZE } from './emulator.ts'
import type { PaneSize, TerminalEvents } from './events.ts'
import type { Launch, LaunchStage } from './launch.ts'
import type { ScrollbackMirror } from './mirror.ts'
import type { PageSender } from './page-watchers.ts'
import type { PaneOutput } from './pane-output.ts'
import { resizePane } from './pane-size.ts'
import type { RemovedPanes } from './removed-panes.ts'
import type { ScrollbackFiles } from './scrollback-files.ts'
import type { PaneSpawnGate } from './spawn-gate.ts'
import { SpawnTrace } from './spawn-trace.ts'

/** The size of a process whose page has not measured the pane. */
const UNMEASURED_SIZE = { cols: 80, rows: 24 }
/** A program starts late rather than never when the mirror still reads old output. */
const FRESH_SCREEN_WAIT_MS = 150
/** Only a state file that was written by hand or by another program holds such a pane. */
const INVALID_ID = 'Не удалось запустить панель: у неё недопустимый идентификатор. Закройте её и откройте новую.'

/** Whether a pane that is not new reopens its last conversation. A named session of OpenCode needs no such wish. */
const goesOn = (options: SpawnOptions): boolean =>
  ['claude', 'codex'].includes(options.agent) || (!options.agentSessionId && harnessOf(options) === 'opencode')

export interface LauncherDeps {
  gate: PaneSpawnGate
  backend(): PtyBackend
  mirror: ScrollbackMirror
  output: PaneOutput
  files: ScrollbackFiles
  pages: PageSender
  removed: RemovedPanes
  events: Events<TerminalEvents>
}

/** All that happens between a page's request for a pane's program and its start. */
export class Launcher {
  /** Panes whose next program begins a new conversation, whichever window or command starts it. */
  private readonly fresh = new Set<string>()

  /** What the views of panes measured since their launches began. */
  private readonly measured = new Map<string, PaneSize>()

  constructor(
    private readonly deps: LauncherDeps,
    private readonly stages: readonly LaunchStage[],
  ) {
    deps.events.on('gone', (paneId) => {
      this.fresh.delete(paneId)
      this.measured.delete(paneId)
    })
    deps.events.on('measured', (paneId, size) => {
      if (deps.gate.isTaken(paneId)) this.measured.set(paneId, size)
    })
  }

  /** The pane has no conversation yet, or was given one to go on with. */
  noteFresh(paneId: string, fresh: boolean): void {
    if (fresh) this.fresh.add(paneId)
    else this.fresh.delete(paneId)
    this.deps.events.emit('conversationChanged', paneId)
  }

  /** The outcome shows in the pane's output and exit events. */
  async spawn(wanted: SpawnOptions, background: boolean): Promise<void> {
    const { gate, backend, removed, events } = this.deps
    const { paneId, agent, cols = 0, rows = 0 } = wanted
    const freshSession = this.fresh.has(paneId)
    const resume = !freshSession && goesOn(wanted)
    // Without a folder of its own a pane works in the user's. The stages decide by the folder, and must know the same one.
    const options = { ...wanted, cwd: wanted.cwd || homedir(), freshSession, resume }
    if (!asPaneId(paneId)) return this.showFailure(paneId, INVALID_ID)
    // Nobody would end the program of a pane that is no more.
    if (removed.has(paneId)) return
    const isMeasured = !background && cols > 0 && rows > 0
    if (backend().has(paneId)) {
      // A program that was started out of sight has a size of its own, and its view takes the one it asked for as given.
      if (isMeasured) resizePane(this.deps, paneId, { cols, rows })
      return events.emit('alreadyRunning', paneId)
    }
    const info = { agent, bg: background, resume, fresh: freshSession, size: `${cols}x${rows}` }
    const trace = new SpawnTrace(paneId, info)
    const extras = { env: {}, settingsEnv: {}, configOverrides: [], trace }
    // The view of a pane that is being started out of sight asks as well. Only views know its size, whoever asks first.
    if (isMeasured) events.emit('measured', paneId, { cols, rows })
    await gate.run(paneId, async (current) => {
      this.measured.delete(paneId)
      trace.mark('gate')
      events.emit('launching', paneId)
      try {
        await this.launch({ options, extras, background }, current, trace)
      } catch (error) {
        if (current()) this.refuse(paneId, `Не удалось запустить панель: ${userMessage(error)}`)
      } finally {
        if (!trace.spawned) trace.flush('skip')
        // The stages of the launch may have prepared something for the program.
        if (!gate.isTaken(paneId) && !backend().has(paneId)) events.emit('released', paneId)
      }
    })
  }

  private async launch(launch: Launch, current: () => boolean, trace: SpawnTrace) {
    const { backend, mirror, output, files, pages, events } = this.deps
    const { options, extras, background } = launch
    const { paneId } = options
    const wanted = () => current() && !backend().has(paneId)

    await requireDisk(options.cwd)
    // A window brings the history of its pane itself. Notes of the stages belong below it.
    if (background) await files.loadMirrorHistory(paneId)

    for (const stage of this.stages) {
      if (!wanted()) return
      const refusal = await stage.run(launch)
      trace.mark(stage.name)
      if (refusal && wanted()) return this.refuse(paneId, refusal.refuse, refusal.missing)
    }
    if (!wanted()) return

    const unmeasured = background ? DEFAULT_SIZE : UNMEASURED_SIZE
    const asked = { cols: options.cols ?? unmeasured.cols, rows: options.rows ?? unmeasured.rows }
    const size = () => this.measured.get(paneId) ?? asked
    mirror.resize(paneId, size().cols, size().rows)
    mirror.noteSpawn(paneId)
    const cleared = await mirror.freshScreen(paneId, FRESH_SCREEN_WAIT_MS)
    if (!wanted()) return
    if (cleared) pages.broadcast('pty:data', { paneId, data: cleared })
    trace.mark('freshScreen')

    const { agent, model, effort, permissionMode, accountId } = options
    output.noteLaunch(paneId, { agent, model, effort, permissionMode, accountId })
    backend().spawn({ ...options, ...size() }, extras)
    // A program that could not be started has been reported as ended.
    if (!backend().has(paneId)) return
    this.fresh.delete(paneId)
    events.emit('spawned', launch)
  }

  private refuse(paneId: string, reason: string, missing?: string) {
    this.showFailure(paneId, reason, missing)
    this.deps.events.emit('released', paneId)
  }

  private showFailure(paneId: string, refusal: string, missing?: string) {
    // What helps to install a program stands in the pane itself, and would be untrue above the one that starts then.
    const reason = missing ? { missing } : { refusal }
    this.deps.pages.broadcast('pty:exit', { paneId, exitCode: 1, ...reason })
  }
}
