import headless from '@xterm/headless'
import { type AppPage, createMemoryDesktop, type PageEvents } from '#desktop'
import { createSettingsInForce } from '#main/base/platform'
import type { AppSettings } from '#shared/programs/settings'
import { type PtyDataEvent, untagSnapshot } from '#shared/programs/terminals'
import type { PtyBackend, SpawnOptions } from './backend.ts'
import type { LaunchStage } from './launch.ts'
import { createTerminals, type TerminalsDeps } from './subsystem.ts'
import { directSpec } from './test-daemon.ts'

export { bundlePrograms, until } from './test-daemon.ts'

// What tests with panes share: pages that draw panes as windows do, and real programs behind them.

export type SentEvent = [channel: string, payload: unknown]

/** An application page that keeps what it is sent. */
export class TestPage {
  readonly sent: SentEvent[] = []
  onEvent: (channel: string, payload: unknown) => void = () => {}
  private destroyed = false
  private readonly listeners: { event: string; listener: (...args: never[]) => void }[] = []

  readonly page = {
    isDestroyed: () => this.destroyed,
    send: (channel: string, payload: unknown) => {
      this.sent.push([channel, payload])
      this.onEvent(channel, payload)
    },
    on: (event: string, listener: (...args: never[]) => void) => {
      this.listeners.push({ event, listener })
      return () => {}
    },
  } as unknown as AppPage

  emit<E extends keyof PageEvents>(event: E, ...args: PageEvents[E]): void {
    if (event === 'destroyed') this.destroyed = true
    for (const known of this.listeners) if (known.event === event) known.listener(...(args as never[]))
  }

  payloads<T>(channel: string): T[] {
    return this.sent.filter(([name]) => name === channel).map(([, payload]) => payload as T)
  }
}

/** The defaults with these changes. */
export function testSettings(changes: Partial<AppSettings> = {}) {
  const settings = createSettingsInForce()
  settings.adoptLoaded({ ...settings.current(), ...changes })
  return settings
}

/** Starts nothing, and only notes the panes that were to have a process. */
export const seemingTerminals = (running: Set<string>) =>
  ({
    has: (paneId: string) => running.has(paneId),
    spawn: ({ paneId }: SpawnOptions) => running.add(paneId),
    sendText: () => true,
    getBuffer: () => '',
    write() {},
    kill() {},
    shutdown() {},
    resetFlow() {},
  }) as unknown as PtyBackend

/** Terminals with real programs: a custom pane runs its command in a shell and ends with it. */
export function createTestTerminals(pages: TestPage[], deps?: Partial<TerminalsDeps>) {
  const terminals = createTerminals({
    pages: {
      broadcast(channel, payload, except) {
        for (const { page } of pages) if (page !== except && !page.isDestroyed()) page.send(channel, payload)
      },
    },
    desktop: createMemoryDesktop,
    settings: testSettings(),
    state: { loadState: () => Promise.reject(new Error('No state is saved in this test')) },
    quitting: () => false,
    buildSpawnSpec: directSpec,
    historyFilters: [],
    ...deps,
  })
  const stages: LaunchStage[] = []
  const launcher = terminals.createLauncher(stages).requests
  const started = new Set<string>()
  /** Every pane is new to the test, as if a window had just made it. */
  const fromWindow = (spawn: (options: SpawnOptions) => void) => (options: SpawnOptions) => {
    if (!started.has(options.paneId)) launcher['pane:fresh'](options.paneId, true)
    started.add(options.paneId)
    spawn(options)
  }
  return {
    ...terminals,
    /** for the test to fill */
    stages,
    requests: {
      ...terminals.requests,
      ...launcher,
      'pty:spawn': fromWindow(launcher['pty:spawn']),
      'pty:spawnBackground': fromWindow(launcher['pty:spawnBackground']),
    },
    emitPty: terminals.output.emitPty,
    /** Ends all programs. */
    shutdown: () => Promise.all(terminals.quit.kills.map(({ run }) => run())),
  }
}

export type TestTerminals = ReturnType<typeof createTestTerminals>

/** Draws a running pane as a window does: the snapshot first, then every batch that it does not hold. */
export async function attachView({ requests }: TestTerminals, page: TestPage, paneId: string) {
  const batches: PtyDataEvent[] = []
  let queued: PtyDataEvent[] | undefined = []
  const term = new headless.Terminal({ cols: 80, rows: 24, scrollback: 20_000, allowProposedApi: true })
  const draw = ({ data, seq }: PtyDataEvent) =>
    term.write(data, () => seq !== undefined && requests['pty:ack']({ paneId, seq }))
  page.onEvent = (channel, payload) => {
    const event = payload as PtyDataEvent
    if (channel !== 'pty:data' || event.paneId !== paneId) return
    if (event.seq !== undefined) batches.push(event)
    if (queued) queued.push(event)
    else draw(event)
  }
  requests['pty:watch'](paneId, page.page)
  const snapshot = await requests['pty:snapshot'](paneId)
  if (snapshot) {
    term.resize(snapshot.cols, snapshot.rows)
    term.write(untagSnapshot(snapshot.data).body)
  }
  for (const event of queued) if (event.seq === undefined || event.seq > (snapshot?.seq ?? 0)) draw(event)
  queued = undefined
  return { term, batches, snapshot }
}

/** All lines, history included, or only the last ones. */
export function linesOf({ buffer }: headless.Terminal, count = buffer.active.length): string[] {
  const { active } = buffer
  const first = active.length - count
  return Array.from(
    { length: count },
    (_, row) =>
      active
        .getLine(first + row)
        ?.translateToString(true)
        .trimEnd() ?? '',
  )
}
