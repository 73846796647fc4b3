import {
  KILL_DEADLINE_MS,
  killPtyTrees,
  PaneFlow,
  PaneProgram,
  type PtySpawnSpec,
  usesConptyDll,
} from '#daemon/terminals'
import { settledWithin } from '#shared/base'
import type { BackendDeps, PtyBackend, SpawnExtras, SpawnOptions } from './backend.ts'
import { spawnFailureNote } from './notes.ts'
import { hasVisibleText } from './visible-text.ts'

interface PtySession {
  program: PaneProgram
  flow: PaneFlow
}

/** Runs the programs of panes inside this process: they end with it. */
export class PtyManager implements PtyBackend {
  private readonly sessions = new Map<string, PtySession>()

  constructor(private readonly deps: BackendDeps) {}

  has(paneId: string): boolean {
    return this.sessions.has(paneId)
  }

  async activeCount(): Promise<number> {
    return this.sessions.size
  }

  async runsFor(): Promise<boolean> {
    return false
  }

  getBuffer(paneId: string): string {
    return this.sessions.get(paneId)?.program.buffer.toString() ?? ''
  }

  ack(paneId: string, seq: number): void {
    this.sessions.get(paneId)?.flow.ack(seq)
  }

  resetFlow(paneId: string): void {
    this.sessions.get(paneId)?.flow.resetFlow()
  }

  spawn(options: SpawnOptions, extras: SpawnExtras): void {
    const { paneId } = options
    if (this.sessions.has(paneId)) return
    const { trace } = extras
    try {
      const build = () => this.deps.buildSpawnSpec(options, this.deps.getSettings(), extras)
      const spec = trace ? trace.time('spec', build) : build()
      const start = () => this.start(spec, trace)
      const session = trace ? trace.time('ptySpawn', start) : start()
      trace?.note('dll', usesConptyDll(session.program.process))
      trace?.started()
      this.sessions.set(paneId, session)
      session.program.begin(spec)
    } catch (error) {
      this.deps.emit('pty:data', { paneId, data: spawnFailureNote(error, this.deps.getSettings()) })
      this.deps.emit('pty:exit', { paneId, exitCode: 1 })
      trace?.flush('spawn-error')
    }
  }

  write(paneId: string, data: string | Buffer): void {
    this.sessions.get(paneId)?.program.write(data)
  }

  sendText(paneId: string, text: string, enter: boolean): boolean {
    const program = this.sessions.get(paneId)?.program
    if (!program || program.stopping) return false
    program.sendText(text, enter)
    return true
  }

  resize(paneId: string, cols: number, rows: number): void {
    this.sessions.get(paneId)?.program.resize(Math.max(1, cols), Math.max(1, rows))
  }

  kill(paneId: string): void {
    const session = this.sessions.get(paneId)
    if (!session || session.program.stopping) return
    session.flow.dispose()
    void session.program.kill()
  }

  killAll(): void {
    for (const paneId of [...this.sessions.keys()]) this.kill(paneId)
  }

  async shutdown(deadlineMs = KILL_DEADLINE_MS): Promise<void> {
    const sessions = [...this.sessions.values()]
    const earlier = sessions.flatMap(({ program }) => program.stopping ?? [])
    const running = sessions.filter(({ program }) => !program.stopping)
    for (const { flow } of running) flow.dispose()
    const kill = killPtyTrees(
      running.map(({ program }) => program.process),
      deadlineMs,
    )
    for (const { program } of running) void program.stopWith(kill)
    await settledWithin(Promise.all([kill, ...earlier]), deadlineMs)
  }

  private start(spec: PtySpawnSpec, trace: SpawnExtras['trace']): PtySession {
    const { paneId } = spec
    let waitsForText = trace !== undefined
    const flow = new PaneFlow({
      send: (data, seq) => this.deps.emit('pty:data', { paneId, data, seq }),
      pause: () => program.process.pause(),
      resume: () => program.process.resume(),
    })
    const program = new PaneProgram(spec, {
      raw: trace && (() => trace.mark('firstByte')),
      handshake: () => trace?.mark('da1'),
      output: (data) => {
        if (waitsForText && hasVisibleText(data)) {
          waitsForText = false
          trace?.mark('firstText')
          trace?.flush('text')
        }
        flow.push(data)
      },
      launched: () => this.deps.launched(paneId),
      exit: (end) => {
        trace?.flush('exit')
        flow.dispose()
        this.sessions.delete(paneId)
        this.deps.emit('pty:exit', { paneId, ...end })
      },
    })
    return { program, flow }
  }
}
