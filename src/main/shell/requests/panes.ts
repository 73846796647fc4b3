import type { Handlers } from '#bridge'
import type { AppPage } from '#desktop'
import type { Services } from '../services.ts'

/** The terminals check their arguments themselves: keystrokes pass only one door. */
export function paneRequests({ panes }: Services) {
  return {
    'pty:spawn': ([options]) => panes.ptySpawn(options),
    'pty:spawnBackground': ([options]) => panes.ptySpawnBackground(options),
    'pty:input': ([typed]) => panes.ptyInput(typed),
    'pty:resize': ([size]) => panes.ptyResize(size),
    'pty:kill': ([target]) => panes.ptyKill(target),
    'pty:has': ([paneId]) => panes.ptyHas(paneId),
    'pty:inputEmpty': ([paneId]) => panes.ptyInputEmpty(paneId),
    'pty:buffer': ([paneId]) => panes.ptyBuffer(paneId),
    'pty:snapshot': ([paneId]) => panes.ptySnapshot(paneId),
    'pty:watch': ([paneId], page) => panes.ptyWatch(paneId, page),
    'pty:unwatch': ([paneId], page) => panes.ptyUnwatch(paneId, page),
    'pty:activity:watch': ([on], page) => panes.ptyActivityWatch(on, page),
    'pty:ack': ([mark]) => panes.ptyAck(mark),

    'pane:fresh': ([paneId], page) => panes.paneFresh(paneId, page),
    'pane:shown': ([paneIds], page) => panes.paneShown(paneIds, page),
    'pane:submit': ([paneId, prompt]) => panes.paneSubmit(paneId, prompt),
    'pane:awaitReady': ([paneId]) => panes.paneAwaitReady(paneId),
    'pane:isAsleep': ([paneId]) => panes.paneIsAsleep(paneId),

    'scrollback:load': ([paneId]) => panes.scrollbackLoad(paneId),
    'scrollback:delete': ([paneId]) => panes.scrollbackDelete(paneId),
    'term:debug': ([entry]) => panes.termDebug(entry),
  } satisfies Handlers<AppPage>
}
