import type { DesktopWindow, Dialogs } from '#desktop'
import type { Hotfix } from './hotfix.ts'

/** After more crashes than this within a minute the page is not reloaded automatically: the user is asked. */
const CRASHES_RELOADED = 3
const CRASH_WINDOW_MS = 60_000
const CRASH_RELOAD_STEP_MS = 500
const HOTFIX_RELOAD_MS = 300
const ABORTED = -3

export interface RecoveryDeps {
  dialogs: Dialogs
  hotfix: Hotfix
  quitting(): boolean
  /** Reloads the page with the same window kind. */
  reload(window: DesktopWindow): void
  now?: () => number
}

/** Brings a crashed or hanging page back; terminals and agents go on meanwhile and the dialogs say so. */
export function attachRecovery(window: DesktopWindow, deps: RecoveryDeps) {
  const { dialogs, hotfix, quitting, now = Date.now } = deps
  const { page } = window
  let crashes: number[] = []
  let asking = false
  /** Closes the box that is open, when it is of no use any more. */
  let box = new AbortController()

  const idle = () => quitting() || window.isDestroyed()
  const reloadAfter = (ms: number) =>
    setTimeout(() => {
      if (!idle()) deps.reload(window)
    }, ms)

  const ask = async (question: Parameters<Dialogs['message']>[0], onSecondButton: boolean, action: () => void) => {
    if (asking) return
    asking = true
    box = new AbortController()
    try {
      // The user types on into a page that is only slow.
      const answer = await dialogs.message({ ...question, careful: true, signal: box.signal }, window)
      if (!idle() && answer === (onSecondButton ? 1 : 0)) action()
    } catch (error) {
      console.error('[renderer]', error)
    } finally {
      asking = false
    }
  }

  page.on('loadFailed', ({ code }) => {
    if (code !== ABORTED && !idle() && hotfix.noteFailure(page.address())) reloadAfter(HOTFIX_RELOAD_MS)
  })

  page.on('gone', ({ reason }) => {
    if (reason === 'clean-exit' || idle()) return
    if (hotfix.noteFailure(page.address())) crashes = []
    const time = now()
    crashes = [...crashes.filter((at) => time - at <= CRASH_WINDOW_MS), time]
    if (crashes.length <= CRASHES_RELOADED) {
      reloadAfter(CRASH_RELOAD_STEP_MS * crashes.length)
      return
    }
    void ask(
      {
        type: 'error',
        title: 'YeltoCode',
        message: 'Окно приложения несколько раз подряд упало.',
        detail: 'Терминалы и агенты продолжают работать. Перезагрузить окно?',
        buttons: ['Перезагрузить', 'Отмена'],
        defaultButton: 0,
        cancelButton: 1,
      },
      false,
      () => {
        crashes = []
        deps.reload(window)
      },
    )
  })

  page.on('responsive', () => box.abort())
  page.on('loaded', () => box.abort())
  window.on('closed', () => box.abort())
  page.on('unresponsive', () => {
    if (idle()) return
    void ask(
      {
        type: 'warning',
        title: 'YeltoCode',
        message: 'Окно приложения не отвечает.',
        detail: 'Терминалы и агенты продолжают работать в фоне — перезагрузка окна их не прерывает.',
        buttons: ['Подождать', 'Перезагрузить окно'],
        defaultButton: 0,
        cancelButton: 0,
      },
      true,
      () => page.end(),
    )
  })
}
