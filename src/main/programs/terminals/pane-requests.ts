import type { Handlers } from '#bridge'
import type { AppPage } from '#desktop'
import type { Events } from '#shared/base'
import { isTypedByHuman, type SpawnOptions, turnsWheel, typesText } from '#shared/programs/terminals'
import type { PtyBackend } from './backend.ts'
import { appendTermDebug } from './debug-log.ts'
import type { TerminalEvents } from './events.ts'
import type { Launcher } from './launcher.ts'
import type { ScrollbackMirror } from './mirror.ts'
import type { PageWatchers } from './page-watchers.ts'
import type { PaneInput } from './pane-input.ts'
import type { PaneOutput } from './pane-output.ts'
import { resizePane } from './pane-size.ts'
import type { RemovedPanes } from './removed-panes.ts'
import type { ScrollbackFiles } from './scrollback-files.ts'

export interface PaneRequestDeps {
  backend(): PtyBackend
  input: PaneInput
  mirror: ScrollbackMirror
  output: PaneOutput
  watchers: PageWatchers
  files: ScrollbackFiles
  removed: RemovedPanes
  events: Events<TerminalEvents>
}

// An invalid pane id arrives as the empty string; only a spawn brings it unchanged, for the launcher to refuse.

/** How pages start and end the programs of panes. */
export function launchRequests(launcher: Launcher, stop: (paneId: string) => void) {
  const spawn = (options: SpawnOptions, background: boolean) => {
    if (options.paneId) void launcher.spawn(options, background)
  }
  return {
    'pty:spawn': (options) => spawn(options, false),
    'pty:spawnBackground': (options) => spawn(options, true),
    'pane:fresh': (paneId, fresh) => launcher.noteFresh(paneId, fresh),
    'pty:kill'({ paneId }) {
      if (paneId) stop(paneId)
    },
  } satisfies Handlers<AppPage>
}

/** What pages may ask about panes. */
export function paneRequests({ backend, input, mirror, output, watchers, files, removed, events }: PaneRequestDeps) {
  return {
    'pty:input'({ paneId, data, binary }) {
      if (!paneId || !data) return
      if (turnsWheel(data)) events.emit('scrolled', paneId)
      const write = () => input.write(paneId, binary ? Buffer.from(data, 'latin1') : data)
      if (!isTypedByHuman(data)) return write()
      const keys = input.meaningOf(paneId, data)
      input.inTurn(paneId, keys, () => {
        events.emit('input', paneId, keys, typesText(keys))
        write()
      })
    },

    'pty:resize'({ paneId, cols, rows }) {
      // The view of a removed pane sends its last size late, and nothing must begin anew for it.
      if (paneId && cols && rows && !removed.has(paneId))
        resizePane({ backend, mirror, output, events }, paneId, { cols, rows })
    },

    'pty:has': (paneId) => backend().has(paneId),
    'pty:end': (paneId) => output.endOf(paneId) ?? null,

    'pty:buffer'(paneId) {
      backend().resetFlow(paneId)
      return output.restorePrefix(paneId) + backend().getBuffer(paneId)
    },

    'pty:snapshot': (paneId) => output.snapshot(paneId),

    'pty:watch'(paneId, page) {
      if (paneId) watchers.watchPane(paneId, page)
    },
    'pty:unwatch': (paneId, page) => watchers.unwatchPane(paneId, page),
    'pty:activity:watch': (on, page) => watchers.watchActivity(page, on),

    'pty:ack'({ paneId, seq }) {
      if (paneId) output.acknowledge(paneId, seq)
    },

    'pane:shown': (paneIds, page) => watchers.show(page, paneIds),

    'scrollback:load': (paneId) => files.load(paneId),

    'scrollback:delete'(paneId) {
      if (!paneId) return
      mirror.drop(paneId)
      output.noteDeleted(paneId)
      void files.remove(paneId)
      events.emit('removed', paneId)
    },

    'term:debug'(entry) {
      if (entry) void appendTermDebug(entry)
    },
  } satisfies Handlers<AppPage>
}
