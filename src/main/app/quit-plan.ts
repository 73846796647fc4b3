import { clearInstanceMark, instancePath } from '#main/platform'
import { platform } from '#shared/platform'
import type { Core } from './core.ts'
import { QUIT_DEADLINES, type QuitPlan } from './quit.ts'
import { closePages, hideWindows } from './windows.ts'

/** Quitting leaves this much of its time for writing the files that the histories go to. */
const SAVE_RESERVE_MS = 300

/** Everything that happens at the end. */
export function quitPlan(core: Core): QuitPlan {
  const { panes, state, life } = core
  const asked = Date.now()
  return {
    hide: () => hideWindows(core),
    kills: [
      { name: 'pty', run: () => panes.backend().shutdown(QUIT_DEADLINES.killMs) },
      { name: 'notify', run: () => core.shell?.notices.closeNotify() },
    ],
    saves: [
      { name: 'mirror', run: () => panes.terminals.files.saveOnQuit(QUIT_DEADLINES.saveMs - SAVE_RESERVE_MS) },
      { name: 'state', run: () => state.flush() },
      { name: 'pages', run: () => closePages(core) },
    ],
    sweep: [
      { name: 'contained', run: () => platform.killContained() },
      {
        name: 'markedLeftovers',
        run: () => platform.killMarked?.(`YELTO_CONTROL_FILE=${instancePath('control.json')}`),
      },
    ],
    finals: [
      { name: 'instanceMark', run: clearInstanceMark },
      { name: 'controlFile', run: () => panes.control.control.cleanupControlFile() },
      { name: 'desktop', run: () => core.desktop?.close() },
    ],
    exit(code) {
      core.updater?.atQuit()
      console.log(`[quit] выход за ${Date.now() - asked} мс`)
      life.leave(code)
    },
    log: (step, error) => console.error(`[quit] ${step}:`, error),
  }
}
