import { claudeHome } from '#main/platform'
import { messageOf } from '#shared/unknown'
import type { PtyBackend, SpawnOptions } from './backend.ts'
import { DEFAULT_SIZE } from './emulator.ts'
import type { ScrollbackMirror } from './mirror.ts'
import type { LaunchPlan, LocatedSession, PaneNeighbours } from './neighbours.ts'
import type { PageSender } from './page-watchers.ts'
import type { PaneOutput } from './pane-output.ts'
import { PaneSpawnGate } from './spawn-gate.ts'
import { SpawnTrace } from './spawn-trace.ts'

/** The size of a process whose page has not measured the pane. */
const UNMEASURED_SIZE = { cols: 80, rows: 24 }
/** A program starts late rather than never when the mirror still reads old output. */
const FRESH_SCREEN_WAIT_MS = 150

export interface SpawnPathDeps {
  backend(): PtyBackend
  mirror: ScrollbackMirror
  output: PaneOutput
  pages: PageSender
  neighbours: PaneNeighbours
  /** Brings the pane's saved history into a mirror that holds nothing of the pane. */
  loadMirrorHistory(paneId: string): Promise<void>
}

const line = (text: string) => `\r\n${text}\r\n`
const yellow = (text: string) => `\x1b[33m${text}\x1b[0m`

/** All that happens between a page's request for a pane's program and its start. */
export class SpawnPath {
  private readonly gate = new PaneSpawnGate()

  constructor(private readonly deps: SpawnPathDeps) {}

  /** `background`: no window draws the pane. The outcome shows in the pane's output and exit events. */
  async spawn(options: SpawnOptions, background = false): Promise<void> {
    const { backend, neighbours } = this.deps
    const { paneId, agent, resume = false, freshSession = false, cols = 0, rows = 0 } = options
    if (backend().has(paneId)) return
    neighbours.sleeper.wake(paneId)
    const info = { agent, bg: background, resume, fresh: freshSession, size: `${cols}x${rows}` }
    const trace = new SpawnTrace(paneId, info)
    await this.gate.run(paneId, async (current) => {
      trace.mark('gate')
      try {
        await this.prepare(options, background, current, trace)
      } catch (error) {
        if (current()) this.refuse(paneId, `Не удалось запустить панель: ${messageOf(error)}`)
      } finally {
        if (!trace.spawned) trace.flush('skip')
      }
    })
  }

  /** A spawn that is still being prepared starts nothing. */
  cancel(paneId: string): void {
    this.gate.cancel(paneId)
  }

  /** Writes a note into the pane without touching its process. */
  notePane(paneId: string, message: string): void {
    this.write(paneId, line(yellow(message)))
  }

  private async prepare(asked: SpawnOptions, background: boolean, current: () => boolean, trace: SpawnTrace) {
    const { backend, mirror, output, neighbours } = this.deps
    const { network, browser, extensions, conversations, turns } = neighbours
    const { paneId } = asked
    const starts = () => current() && !backend().has(paneId)

    neighbours.app.trackFunnel('first_pane_spawned')
    const options = await neighbours.copies.routeSpawn(asked)
    if (!background) trace.mark('parallel')
    if (!current()) return

    const plan = await network.prepareTerminalPool(options, await network.planSpawn(options))
    if (!background) trace.mark('plan')
    if (plan.block !== undefined) return this.refuse(paneId, yellow(plan.block))
    if (background) trace.mark('plan')
    else if (plan.note) this.write(paneId, `${yellow(plan.note)}\r\n`)

    const home = plan.env.CLAUDE_CONFIG_DIR || claudeHome()
    const [session] = await Promise.all([
      this.locateSession(options, home),
      background && !mirror.has(paneId) && this.deps.loadMirrorHistory(paneId),
    ])
    trace.mark('locate')
    const lostNote = turns.lostTranscriptNote(options, home, session)
    if (lostNote) this.notePane(paneId, lostNote)

    await browser.prepare(options, plan.env)
    trace.mark('browser')
    network.notePaneSpawn(paneId, plan)
    neighbours.harness.attach(options)

    const size = background ? DEFAULT_SIZE : UNMEASURED_SIZE
    const sized = { ...options, cols: options.cols ?? size.cols, rows: options.rows ?? size.rows }
    mirror.resize(paneId, sized.cols, sized.rows)
    mirror.noteSpawn(paneId)

    const extension = await extensions.prepare(paneId, options.cwd, options.agent, browser.mcpConfigFor(paneId))
    trace.mark('extensions')
    if (extension.block !== undefined) return this.refuse(paneId, extension.block)
    if (!starts()) return

    const cleared = await mirror.freshScreen(paneId, FRESH_SCREEN_WAIT_MS)
    if (!starts()) return
    if (cleared) this.deps.pages.broadcast('pty:data', { paneId, data: cleared })
    trace.mark('freshScreen')

    const { agent, model, effort, permissionMode, accountId } = options
    output.noteLaunch(paneId, { agent, model, effort, permissionMode, accountId })
    backend().spawn(sized, {
      claudeCommand: plan.claudeCommand,
      env: network.mergeEnv(plan, extension.env, 'env'),
      settingsEnv: network.mergeEnv(plan, extension.settingsEnv, 'settingsEnv'),
      extensionMcpConfig: extension.mcpConfig,
      extensionConfigOverrides: extension.configOverrides,
      extensionModel: extension.model ?? plan.model,
      sessionExists: sessionExists(session, plan, extension.env),
      trace,
    })
    void conversations.link(options, plan.env)
    void conversations.deliverSeed(paneId, true)
    turns.resume(options, lostNote !== undefined)
  }

  private async locateSession(options: SpawnOptions, home: string) {
    const { agent, agentSessionId, cwd, freshSession, resume } = options
    if (agent !== 'claude' || !agentSessionId) return
    const place = { home, cwd, fresh: freshSession === true && !resume }
    // A session that cannot be looked up is treated as one that was not found.
    return this.deps.neighbours.conversations.locateClaudeSession(agentSessionId, place).catch(() => undefined)
  }

  private refuse(paneId: string, reason: string) {
    this.deps.pages.broadcast('pty:data', { paneId, data: line(reason) })
    this.deps.pages.broadcast('pty:exit', { paneId, exitCode: 1 })
  }

  private write(paneId: string, data: string) {
    this.deps.mirror.feed(paneId, data, false)
    this.deps.pages.broadcast('pty:data', { paneId, data })
  }
}

/** Unknown when the program will look into another home than the one that was searched. */
function sessionExists(session: LocatedSession | undefined, plan: LaunchPlan, extensionEnv: Record<string, string>) {
  const env = plan.claudeCommand === undefined ? extensionEnv : plan.env
  return session && !env.CLAUDE_CONFIG_DIR ? session.transcript : undefined
}
