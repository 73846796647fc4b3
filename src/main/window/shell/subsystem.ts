import { join } from 'node:path'
import type { Broadcast, InPage } from '#bridge'
import type { AppPage, DesktopWindow, OpenDesktop } from '#desktop'
import { configuration, type Settings } from '#main/base/platform'
import type { Life, Subsystem } from '#main/base/subsystem'
import { createEvents } from '#shared/base'
import { installAwayTracking } from './away.ts'
import { createCrashLog } from './crash-log.ts'
import { PageCommands } from './page-commands.ts'
import type { AtWork } from './questions-at-end.ts'
import { systemRequests } from './requests/system.ts'
import { createRequestTable } from './requests/table.ts'
import { windowRequests } from './requests/windows.ts'
import { createTrustQuestion } from './trust-question.ts'
import { createUi, type Ui } from './ui.ts'

/** The GPU query is delayed: it blocks the graphics card for a moment, which the first terminals need. */
const RENDERER_LOG_MS = 5_000

export interface ShellDeps {
  userData: string
  settings: Settings
  life: Life
  atWork: AtWork
}

interface ShellEvents {
  /** A new main window has loaded its page for the first time. */
  mainLoaded: []
  /** The user closes the last window that has edited files, and lets go of his edits. */
  draftsGivenUp: []
  /** The program that draws the windows has gone and does not come back. */
  windowsLost: []
}

/** The desktop, the application's windows on it, and the way to their pages. */
export function createShell({ userData, settings, life, atWork }: ShellDeps) {
  const events = createEvents<ShellEvents>('shell')
  const crashLog = createCrashLog(() => join(userData, 'crash.log'))
  const table = createRequestTable()
  const commands = new PageCommands()
  let opened: Ui | undefined

  /** For requests of pages, and for start steps that need the desktop. */
  function ui(): Ui {
    if (!opened) throw new Error('рабочий стол ещё не готов')
    return opened
  }
  const broadcast: Broadcast<AppPage> = (...event) => opened?.pages.broadcast(...event)
  const inPage: InPage = (command, payload) => commands.request(opened?.windows.main()?.page, command, payload)
  /** The main window may just have died: then a new one does this, once it has loaded. */
  const inNewMain: InPage = (command, payload) => {
    if (!life.quitting()) ui().windows.raiseMain()
    return inPage(command, payload)
  }
  /** By what it is: why the disk does not take it. */
  const unwritten = new Map<string, string>()
  const problems = () => [...unwritten.values()].join('\n') || null
  /** Of the others the pages know by themselves. */
  const isAtWork = () =>
    [atWork.chats, atWork.tasks, atWork.publications, atWork.profiles].some((titles) => titles().length > 0)
  let toldAtWork = false
  const allWindows = () => opened?.desktop.windows.list() ?? []

  settings.on('saved', (now, before) => {
    if (now.scaleOnShrink !== before.scaleOnShrink) opened?.scale.refreshWindowScales()
  })

  function restorePopouts(workspaceIds: ReadonlySet<string>) {
    const { places, windows } = ui()
    try {
      for (const saved of places.loadPopouts()) {
        if (workspaceIds.has(saved.workspaceId)) windows.openPopout(saved.workspaceId, saved)
        else places.forgetPopout(saved.workspaceId)
      }
    } catch (error) {
      console.error('[popout] восстановление не удалось:', error)
    }
  }

  function followUser() {
    const { desktop, pages } = ui()
    installAwayTracking({
      windows: desktop.windows,
      power: desktop.power,
      isUiWindow: (window) => /^($|popout=)/.test(pages.kindOf(window) ?? '-'),
    })
  }

  /** Tells from a log whether slow terminals were drawn without the graphics card. */
  async function logRenderer() {
    // A failed query is logged as "unknown".
    const renderer = await ui()
      .desktop.graphicsRenderer()
      .catch(() => undefined)
    console.log('[gpu] renderer:', renderer ?? 'unknown')
  }

  const subsystem = {
    requests: {
      ...windowRequests({ ui, inPage, inNewMain }),
      ...systemRequests(ui),
      'crash:report': (report) => crashLog.log('renderer', report),
      'app:version': () => configuration.version,
      'control:response': (response) => commands.handleControlResponse(response),
    },
    start: [
      { name: 'away', needs: ['window'], run: followUser },
      { name: 'gpu', needs: ['window'], run: () => setTimeout(logRenderer, RENDERER_LOG_MS).unref() },
    ],
    upkeep: [{ name: 'crash-log', run: crashLog.rotate }],
  } satisfies Subsystem

  return {
    ...subsystem,
    on: events.on,
    crashLog,
    serve: table.serve,
    ui,
    /** The desktop has started. */
    isOpen: () => opened !== undefined,
    /** Asks the user whether he trusts a project, where that is needed; answers whether he does, if he has answered. */
    trusts: createTrustQuestion(() => opened),
    /** Sends an event to the pages that there are. */
    broadcast,
    inPage,
    inNewMain,
    /** The user sees it until null says that all is written, and is asked before he ends the application. */
    tellUnwritten(what: 'state' | 'chats' | 'tasks', problem: string | null) {
      if (problem) unwritten.set(what, problem)
      else unwritten.delete(what)
      broadcast('state:save-result', problems())
    },

    /**
     * After a chat's turn, a task, a publication or a copy into a profile has begun or ended: meanwhile the pages object to
     * their closing.
     */
    tellAtWork() {
      if (isAtWork() === toldAtWork) return
      toldAtWork = !toldAtWork
      broadcast('app:atWork', toldAtWork)
    },

    async openDesktop(open: OpenDesktop) {
      const desktop = await open({ messages: table })
      desktop.windows.on('lost', () => events.emit('windowsLost'))
      opened = createUi(desktop, {
        userData,
        settings: settings.current,
        logCrash: crashLog.log,
        atWork,
        unwritten: () => [...unwritten.values()],
        draftsGivenUp: () => events.emit('draftsGivenUp'),
        ...life,
      })
    },

    /** Without `workspaceIds` the workspaces could not be read. They have not vanished: pop-outs keep their places. */
    openWindows(workspaceIds: ReadonlySet<string> | undefined) {
      const { windows, scale } = ui()
      /** For the first main window: later ones open beside the pop-outs that there are by then. */
      let known = workspaceIds
      windows.onMainCreated(({ page }) => {
        commands.followPage(page)
        // Only changes are told, and a page that does not know lets its window close without a question.
        page.on('loaded', () => {
          if (unwritten.size > 0) page.send('state:save-result', problems())
          if (isAtWork()) page.send('app:atWork', true)
        })
        const forget = page.on('loaded', () => {
          forget()
          if (known) restorePopouts(known)
          known = undefined
          events.emit('mainLoaded')
        })
      })
      windows.openMain()
      scale.hookScreenChanges()
    },

    hideWindows() {
      for (const window of allWindows()) window.hide()
    },

    /** Pages hand over their last changes when they close. */
    async closeWindows() {
      const closed = (window: DesktopWindow) =>
        new Promise<void>((resolve) => {
          window.on('closed', resolve)
          window.close()
        })
      await Promise.all(allWindows().map(closed))
    },

    placesSaved: () => Promise.all([opened?.places.settled(), opened?.scale.scaleSaved(), opened?.colors.flush()]),
    closeDesktop: () => opened?.desktop.close(),
  }
}

export type Shell = ReturnType<typeof createShell>
