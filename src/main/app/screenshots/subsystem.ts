import { systemOpener } from '#desktop'
import type { Notices } from '#main/app/notices'
import type { Settings } from '#main/base/platform'
import { lazy, type Subsystem } from '#main/base/subsystem'
import type { Harness } from '#main/programs/harness'
import type { PaneHands } from '#main/programs/pane-hands'
import type { Shell } from '#main/window/shell'
import { messageOf } from '#shared/base'
import type { ShotMode } from '#shared/screenshots'
import { copyFileToClipboard } from './commit.ts'
import { cropDataUrl, peek } from './frames.ts'
import { createHotkeys } from './hotkeys.ts'
import { createOverlays } from './overlays.ts'
import { createSessions, type Sessions } from './session.ts'
import { targetsIn } from './targets.ts'
import { createTextReader } from './text-reader.ts'

const SHOT_ARGUMENT = '--shot'
/** An application that has just opened is still busy with its own window. */
const COLD_START_SHOT_DELAY_MS = 4500

export interface ScreenshotsDeps {
  settings: Settings
  shell: Pick<Shell, 'ui' | 'inPage'>
  harness: Pick<Harness, 'statusOf'>
  paneHands: Pick<PaneHands, 'submit'>
  notices: Pick<Notices, 'showNotice'>
}

/** The global screenshot key, the frozen screen that it opens, and the way of a marked region to an agent. */
export function createScreenshots({ settings, shell, harness, paneHands, notices }: ScreenshotsDeps) {
  /** The pane that a screenshot went to last. */
  let lastPane: string | null = null
  const { readText, deleteCrops } = createTextReader()

  const tellFailure = (reason: string) => {
    const ts = Date.now()
    notices.showNotice({
      id: `shot-${ts}`,
      paneId: '',
      title: 'YeltoShot',
      workspace: 'Снимок экрана не сделан',
      text: reason,
      reason: 'error',
      sticky: false,
      force: true,
      ts,
    })
  }

  const hotkeys = lazy(() => {
    const { globalKeys, power, windows } = shell.ui().desktop
    const made = createHotkeys(globalKeys, power, () => void startShotSession('region'))
    windows.on('focusChanged', (focused) => focused && made.retryTaken())
    return made
  })
  const savedHotkeys = () => [settings.current().shotHotkey].filter(Boolean)

  /** Nothing of it exists before the first screenshot. */
  let sessions: Sessions | undefined
  function openSessions(): Sessions {
    const { desktop, pages } = shell.ui()
    const { windows, displays, clipboard, screen, globalKeys } = desktop
    if (!screen) throw new Error('Этот рабочий стол не даёт программам снимать весь экран (так бывает в Wayland).')
    const overlays = createOverlays({ windows, pages })
    const made = createSessions({
      displays,
      screen,
      keys: globalKeys,
      windows,
      clipboard,
      overlays,
      onFailure: tellFailure,
    })
    displays.on('changed', () => made.cancelSession('displays-changed'))
    // Its new pages would know nothing of the session, and lie dark over the whole screen.
    windows.on('helperGone', () => {
      made.cancelSession('cancel')
      overlays.close()
    })
    return made
  }

  async function startShotSession(mode: ShotMode): Promise<boolean> {
    try {
      sessions ??= openSessions()
    } catch (error) {
      tellFailure(messageOf(error))
      return false
    }
    return sessions.startSession(mode)
  }

  /** True when the command line asks for a screenshot. */
  function handleShotArgv(args: readonly string[], coldStart: boolean): boolean {
    if (!args.includes(SHOT_ARGUMENT)) return false
    if (coldStart) setTimeout(startShotSession, COLD_START_SHOT_DELAY_MS, 'region').unref()
    else void startShotSession('region')
    return true
  }

  const subsystem = {
    requests: {
      'shot:start': startShotSession,
      'shot:cancel'() {
        sessions?.cancelSession('cancel')
        return true
      },
      'shot:setSel'(selection, page) {
        sessions?.setSel(selection, page)
        return true
      },
      'shot:setDragging'({ sessionId, dragging }, page) {
        sessions?.setDragging(sessionId, dragging, page)
        return true
      },
      'shot:touch'({ sessionId }) {
        sessions?.touchSession(sessionId)
        return true
      },
      'shot:drawn': ({ sessionId, displayId }) => sessions?.overlayDrawn(sessionId, displayId),
      async 'shot:peek'({ displayId, px, py, r }) {
        const session = sessions?.activeSession()
        return session ? peek(session.frames, displayId, px, py, r) : null
      },
      async 'shot:crop'({ sessionId, sel, displayId }) {
        const shot = sessions?.shot(sessionId, displayId)
        return shot ? cropDataUrl(sel, shot) : null
      },
      async 'shot:ocr'({ sessionId, sel, displayId }) {
        const shot = sessions?.shot(sessionId, displayId)
        return shot ? readText(sel, shot) : null
      },
      async 'shot:commit'(order) {
        return (await sessions?.commitSession(order)) ?? null
      },
      'shot:targets': async () =>
        targetsIn(
          // The main window is not ready, or has gone.
          await shell.inPage('list', {}).catch(() => ({ workspaces: [] })),
          lastPane,
          harness.statusOf,
        ),
      async 'shot:submitToPane'({ paneId, text, waitReady }) {
        lastPane = paneId || null
        return paneHands.submit(paneId, text, { skipWait: waitReady === false, forAgent: true })
      },
      'shot:hotkeys': ({ accels }) => hotkeys().applyHotkeys(accels ?? savedHotkeys()),
      'shot:verifyHotkey': async ({ accel, timeoutMs }) => accel !== '' && hotkeys().verifyHotkey(accel, timeoutMs),
      'shot:copyFile': ({ path, text }) => copyFileToClipboard(path, text, shell.ui().desktop.clipboard),
      'shot:showInFolder'(path) {
        if (path) systemOpener.showInFolder(path)
        return true
      },
    },
    start: [
      {
        name: 'shot',
        needs: ['window'],
        after: ['settings'],
        async run() {
          handleShotArgv(process.argv, true)
          await hotkeys().applyHotkeys(savedHotkeys())
        },
      },
    ],
    quit: {
      kills: [{ name: 'shot', run: () => sessions?.cancelSession('cancel') }],
      last: [{ name: 'shot', run: deleteCrops }],
    },
  } satisfies Subsystem

  return { ...subsystem, handleShotArgv }
}
