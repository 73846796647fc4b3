import { tmpdir } from 'node:os'
import { isPrimaryProfileInstance, markInstanceAlive, startTempCleaner } from '#main/platform'
import { warmClaudeIndex } from '#main/sessions'
import { platform } from '#shared/platform'
import { connectDaemon, loadInterruptedTurns, startControl, startPulse } from './agents.ts'
import { configuration } from './configuration.ts'
import type { Core } from './core.ts'
import { servePages } from './page-requests.ts'
import type { StartStep } from './start.ts'
import { loadSettings, loadWorkspaces, openKeys, tellOfRecovery } from './stored-files.ts'
import { startUpdater } from './updates.ts'
import { followUser, logRenderer, openDesktop, openWindows } from './windows.ts'

const { version, smoke } = configuration

/** The user may take his time over a question. */
const limitMs = Number.POSITIVE_INFINITY
/** Without the browser nothing opens at all, so its first start from a slow disk is worth waiting for. */
const DESKTOP_LIMIT_MS = 60_000

/** Everything that happens at the start. A step runs as soon as the steps that it names have ended. */
export const startPlan = (core: Core): StartStep[] => [
  // The browser takes longer to start than all the rest together.
  { name: 'desktop', limitMs: DESKTOP_LIMIT_MS, run: () => openDesktop(core) },
  { name: 'environment', run: () => platform.prepareEnvironment() },
  { name: 'instance', run: () => markInstanceAlive(version) },
  { name: 'crash-log', run: core.crashLog.rotate },
  { name: 'keychain', run: () => openKeys(core) },
  { name: 'settings', after: ['keychain'], run: () => loadSettings(core) },
  { name: 'store', needs: ['desktop'], limitMs, run: () => loadWorkspaces(core) },
  { name: 'turn-resume', run: () => loadInterruptedTurns(core) },
  { name: 'ptyd', after: ['environment', 'settings', 'turn-resume'], run: () => connectDaemon(core) },
  { name: 'hooks', after: ['settings'], run: () => (smoke ? undefined : core.syncHooks()) },
  { name: 'requests', needs: ['desktop'], after: ['settings'], run: () => servePages(core) },

  { name: 'window', needs: ['requests'], after: ['ptyd', 'store', 'turn-resume'], run: () => openWindows(core) },

  { name: 'control', needs: ['window'], run: () => startControl(core) },
  {
    name: 'session',
    after: ['window'],
    run: () => core.panes.terminals.registerLivePanes(() => core.state.loadState()),
  },
  { name: 'session-index', after: ['window'], run: () => warmClaudeIndex() },
  { name: 'away', needs: ['window'], run: () => followUser(core) },
  { name: 'recovery-warning', needs: ['window'], limitMs, run: () => tellOfRecovery(core) },
  { name: 'pulse', after: ['window'], run: () => startPulse(core) },
  { name: 'gpu', needs: ['window'], run: () => logRenderer(core) },
  { name: 'updater', needs: ['window'], run: () => startUpdater(core) },
  { name: 'usage', after: ['settings', 'window'], run: () => core.usage.trackFunnel('app_open') },
  { name: 'temp-cleaner', after: ['window'], run: () => isPrimaryProfileInstance() && startTempCleaner(tmpdir()) },
]
