import type { AppPage } from '#desktop'
import type { Settings } from '#main/base/platform'
import { type Life, lazy, type Subsystem } from '#main/base/subsystem'
import { systemClock as clock } from '#main/base/timing'
import type { Harness } from '#main/programs/harness'
import type { PaneHands } from '#main/programs/pane-hands'
import type { Terminals } from '#main/programs/terminals'
import type { ProfileData } from '#main/window/profile-data'
import type { Shell } from '#main/window/shell'
import type { FinishNotice, NoticeTarget } from '#shared/programs/notices'
import { findPane, type Workspace } from '#shared/window/state'
import { createCalls } from './calls.ts'
import { replyToAgent } from './notice-reply.ts'
import { createNoticeWindow } from './notice-window.ts'
import { callForPanes } from './pane-calls.ts'
import { createSounds } from './sounds.ts'
import { callForTasks, type TaskCallsDeps } from './task-calls.ts'

const MAX_ADDRESS = 2048

export interface NoticesDeps {
  settings: Settings
  life: Pick<Life, 'quitting'>
  shell: Pick<Shell, 'ui' | 'isOpen' | 'broadcast' | 'inNewMain'>
  stored: Pick<ProfileData, 'on'>
  terminals: Pick<Terminals, 'on' | 'mirror'>
  harness: Pick<Harness, 'on' | 'attention' | 'statusOf' | 'statusEventOf' | 'awaitsAnswer' | 'showsWork'>
  paneHands: Pick<PaneHands, 'submit'>
  /** The tasks of this process and of the executor. */
  tasks: TaskCallsDeps['sources']
}

/** Calls the user when an agent needs him or has finished: by a sound, a card in the corner of the screen, the system. */
export function createNotices(deps: NoticesDeps) {
  const { settings, life, shell, stored, terminals, harness, paneHands, tasks } = deps
  /** What each window shows to the user who works in it. */
  const inView = new WeakMap<AppPage, string>()
  let isLocked = false

  const notices = lazy(() => {
    const { desktop, pages, windows } = shell.ui()
    return createNoticeWindow({
      host: desktop.windows,
      displays: desktop.displays,
      pages,
      windows,
      doNotDisturb: () => settings.current().notifyDnd,
      isScreenLocked: () => isLocked,
    })
  })

  let workspaces: readonly Workspace[] = []
  for (const event of ['workspacesLoaded', 'workspacesSaved'] as const) {
    stored.on(event, (state) => {
      workspaces = state.workspaces
    })
  }

  const restoredMain = () => {
    const main = shell.ui().windows.main()
    if (!main || main.isDestroyed()) return
    if (main.isMinimized()) main.restore()
    return main
  }

  /** Brings up the own window of a workspace or a pane's workspace; false when it has none. */
  function raiseOwnWindow(id: string): boolean {
    const { windows } = shell.ui()
    const home = findPane(workspaces, id)?.workspace.id ?? id
    const isOpen = windows.popoutIds().includes(home)
    if (isOpen) windows.openPopout(home)
    return isOpen
  }

  function showInNewMain(id: string, target: NoticeTarget | undefined): Promise<unknown> {
    if (target) return shell.inNewMain('openChat', target)
    if (findPane(workspaces, id)) return shell.inNewMain('focusPane', { paneId: id })
    return shell.inNewMain('setActiveWorkspace', { workspaceId: id })
  }

  /** Brings up the window that shows the pane or workspace, or else the main one, and lets the pages go there. */
  function open(id: string, target?: NoticeTarget) {
    if (target || !raiseOwnWindow(id)) {
      const main = restoredMain()
      main?.show()
      main?.focus()
      if (!main) showInNewMain(id, target).catch((error) => console.error('[notices] новое окно:', error))
    }
    if (target) shell.broadcast('notify:gotoTarget', target)
    else shell.broadcast('notify:goto', id)
  }

  const sounds = createSounds(() => {
    const { windows } = shell.ui()
    return (windows.main() ?? windows.inUse())?.page
  })
  const calls = createCalls({
    clock,
    // What ends with the application is no news, and before its windows there is nobody to call.
    isOpen: () => shell.isOpen() && !life.quitting(),
    settings: settings.current,
    workspaces: () => workspaces,
    isInView(id) {
      const focused = shell.ui().desktop.windows.focused()
      return !isLocked && focused !== undefined && inView.get(focused.page) === id
    },
    isElsewhere: () => notices().isElsewhere(),
    isLocked: () => isLocked,
    play: sounds.play,
    showCard: (notice) => notices().showFinishNotice(notice),
    dropCard: (id) => notices().dropNotice(id),
    notifications: () => shell.ui().desktop.notifications,
    open,
  })

  callForPanes({ clock, harness, terminals, paneOf: (paneId) => findPane(workspaces, paneId)?.pane, calls })
  const taskCalls = callForTasks({ clock, sources: tasks, calls, attention: harness.attention })
  harness.on('attention', ({ kind, refId: id, agentId, workspaceId, title, text, reason, inDialog }, isNews) => {
    const isOver = reason === 'done' || reason === 'error'
    // The ids of routines begin like those of the executor's chats.
    if (kind === 'pane' || !isNews || (kind === 'chat' && isOver && taskCalls.isStep(id))) return
    const target: NoticeTarget = { kind, id, agentId, workspaceId }
    const from = { target, title, label: agentId ? 'Агент' : 'Тред' }
    calls.call({ reason, text, inDialog, from, lasts: reason !== 'done' })
  })
  harness.on('goesOn', (kind, id) => kind !== 'pane' && calls.settle(id))

  settings.on('saved', (now, before) => {
    const isSwitchedOff = (now.notifyDnd && !before.notifyDnd) || (before.notifyOnFinish && !now.notifyOnFinish)
    if (isSwitchedOff && shell.isOpen()) notices().clear()
  })

  const showNotice = (notice: FinishNotice) => notices().showFinishNotice(notice)

  const subsystem = {
    requests: {
      'notify:show': showNotice,
      'notify:inView'(id, page) {
        inView.set(page, id)
        sounds.listens(page)
        calls.viewChanged()
      },
      'notify:resize': (height, width) => notices().resizeNotify(height, width),
      'notify:interactive': (on) => notices().setNotifyInteractive(on),
      async 'notify:reply'({ paneId, text }) {
        if (!paneId || !text.trim()) return
        await replyToAgent({ paneHands, notices: notices() }, paneId, text)
      },
      'notify:activate': open,
      'notify:link'({ paneId, url }) {
        if (!url || url.length > MAX_ADDRESS) return
        if (!raiseOwnWindow(paneId)) restoredMain()?.showInactive()
        shell.broadcast('link:open', { paneId, url })
      },
    },
    start: [
      {
        name: 'user-presence',
        needs: ['window'],
        run() {
          const { power, windows } = shell.ui().desktop
          const lock = (on: boolean) => () => {
            isLocked = on
            calls.viewChanged()
          }
          power.on('lock', lock(true))
          power.on('unlock', lock(false))
          windows.on('focusChanged', calls.viewChanged)
          shell.ui().windows.onMainCreated(({ page }) => sounds.watch(page))
        },
      },
    ],
    quit: { kills: [{ name: 'notify', run: () => shell.isOpen() && notices().closeNotify() }] },
  } satisfies Subsystem
  return { ...subsystem, showNotice }
}

export type Notices = ReturnType<typeof createNotices>
