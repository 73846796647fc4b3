import { tmpdir } from 'node:os'
import { basename } from 'node:path'
import type { OpenDesktop } from '#desktop'
import {
  configuration,
  isDefaultProfile,
  learnShellHomes,
  markInstanceAlive,
  startTempCleaner,
  yeltoPath,
} from '#main/base/platform'
import type { StartStep } from '#main/base/subsystem'
import { renewTimeZone } from '#main/base/timing'
import { textsInUse } from '#main/window/profile-data'
import { withDeadline } from '#shared/base'
import { platform } from '#shared/platform'
import { removeRunLeftovers } from './run-leftovers.ts'
import type { ApplicationPlace, Subsystems } from './subsystems.ts'
import { startUpkeep } from './upkeep.ts'
import { mayRemove } from './upkeep-rest.ts'

/** The user may take his time over a question. */
const limitMs = Number.POSITIVE_INFINITY
/** Without the browser nothing opens at all, so its first start from a slow disk is worth waiting for. */
const DESKTOP_LIMIT_MS = 60_000
/**
 * Longer than all that connecting may wait for: a daemon that took over once the window is open would leave behind the
 * programs that panes have started by then.
 */
const DAEMON_LIMIT_MS = 60_000
/** A laptop learns where it is some time after it has woken up. */
const TIME_ZONE_MS = 60_000

/** Everything that happens at the start. A step runs as soon as the steps that it names have ended. */
export const startPlan = (
  { all, settings, shell, stored, terminals, continuation }: Subsystems,
  { dist, userData }: ApplicationPlace,
  openDesktop: OpenDesktop,
): StartStep[] => [
  {
    name: 'desktop',
    limitMs,
    run: () =>
      withDeadline(shell.openDesktop(openDesktop), DESKTOP_LIMIT_MS, () => {
        throw new Error(
          'Браузер, который рисует окна, не ответил за минуту. Попробуйте ещё раз. Если не поможет, возможно, политика компании запрещает программам управлять им: укажите другой в YELTO_BROWSER_PATH.',
        )
      }),
  },
  { name: 'login-shell', run: () => platform.prepareEnvironment() },
  { name: 'instance', run: () => markInstanceAlive(configuration.version) },
  { name: 'keychain', run: stored.openKeys },
  { name: 'settings', after: ['keychain'], run: stored.loadSettings },
  {
    name: 'environment',
    // An answer that comes later would change the folders of agents that are at work by then.
    needs: ['login-shell'],
    after: ['settings'],
    run() {
      const env = platform.shellEnvironment()
      if (!env || !isDefaultProfile()) return undefined
      // Panes may have another shell than the one that was asked.
      const ofPanes = platform.defaultShell(settings.current().shell)
      const isSame = basename(ofPanes.file) === basename(platform.defaultShell().file)
      return learnShellHomes(isSame ? env : {})
    },
  },
  { name: 'store', needs: ['desktop'], limitMs, run: stored.loadWorkspaces },
  { name: 'turn-resume', run: continuation.loadInterruptedTurns },
  {
    name: 'ptyd',
    after: ['environment', 'settings', 'turn-resume'],
    limitMs: DAEMON_LIMIT_MS,
    run: () => terminals.connectDaemon(dist),
  },

  {
    name: 'window',
    needs: ['desktop'],
    after: ['settings', 'ptyd', 'store'],
    run: () => shell.openWindows(stored.workspaceIdsAtStart()),
  },

  // The window waits for nothing below.
  { name: 'time-zone', run: () => setInterval(renewTimeZone, TIME_ZONE_MS).unref() },
  {
    name: 'temp-cleaner',
    after: ['window'],
    run: () => startTempCleaner(tmpdir(), textsInUse),
  },
  {
    name: 'run-leftovers',
    after: ['window'],
    run: () => removeRunLeftovers([userData, yeltoPath('browser-run'), yeltoPath('global-agent', 'brain')]),
  },
  {
    name: 'upkeep',
    after: ['window'],
    run: () =>
      configuration.smoke ||
      startUpkeep(
        all.flatMap(({ upkeep = [] }) => upkeep),
        async () => {
          // An older copy of the list lacks what was opened since.
          const isOlder = stored.state.restoredFrom() !== undefined
          return mayRemove(yeltoPath('upkeep.json'), isOlder ? Date.now() : await stored.state.lastSetAside())
        },
      ),
  },
  ...all.flatMap(({ start = [] }) => start),
]
