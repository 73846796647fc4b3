import { join } from 'node:path'
import { createPrepareUpdate, systemClock } from '#main/harness'
import { activeProfileId } from '#main/platform'
import { startTerminalDaemon } from '#main/terminals'
import { configuration } from './configuration.ts'
import { type Core, paneIdsOf } from './core.ts'

const { version, smoke } = configuration

/** Histories reach the disk in passing, so that a crash costs a minute at most. */
const SCROLLBACK_SAVE_MS = 60_000
/** How often idle panes are looked at, and working turns are written down. */
const AGENT_PULSE_MS = 30_000

export const connectDaemon = ({ place, panes, state }: Core) =>
  startTerminalDaemon({
    ...panes.backendDeps,
    daemonScript: join(place.dist, 'daemon.js'),
    appVersion: version,
    profile: activeProfileId(),
    use: panes.takeBackend,
    savedPaneIds: async () => paneIdsOf(await state.loadState()),
    restorePane(paneId, ...printed) {
      panes.terminals.adopt(paneId, ...printed)
      // Its turn was never cut off.
      panes.control.turns.drop(paneId)
      panes.agents.survived(paneId)
    },
  })

export function loadInterruptedTurns({ panes }: Core): void {
  const { length } = panes.control.turns.load()
  if (length > 0) console.log('[turn-resume] прерванных задач:', length)
}

/** The service through which agents and their hooks reach the application. */
export async function startControl(core: Core): Promise<void> {
  const { panes, state, settings } = core
  const { terminals, agents, control, sleeper, backend } = panes
  try {
    await control.control.startControlServer({
      getWebContents: () => core.shell?.windows.main()?.page,
      prompts: control.prompts,
      sendText: (...typed) => backend().sendText(...typed),
      getBuffer: (paneId) => backend().getBuffer(paneId),
      wakePane: sleeper.wakeAndWait,
      onAgentHook: agents.hooks.claude,
      onCodexComplete: agents.hooks.codex,
      onOpencodeHook: agents.hooks.opencode,
      reloadRenderers: () => core.shell?.pages.reloadAll() ?? 0,
      hotfixActive: () => core.shell?.hotfix.folder() !== undefined,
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
      controlPort: settings().controlPort,
    })
  } catch (error) {
    console.error('control-сервер не запустился:', error)
  }
}

export function startPulse({ panes, state }: Core): void {
  const { terminals, control, sleeper } = panes
  setInterval(() => terminals.files.savePeriodic(), SCROLLBACK_SAVE_MS).unref()
  setInterval(() => {
    control.turns.heartbeat()
    void sleeper.tick()
  }, AGENT_PULSE_MS).unref()
  if (!smoke) void terminals.files.sweepOrphans(async () => paneIdsOf(await state.loadState()))
}
