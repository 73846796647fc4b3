import { homedir } from 'node:os'
import type { Handlers, InPage } from '#bridge'
import type { AppPage, DesktopWindow, MessageBox } from '#desktop'
import { trustWhenEmpty } from '#main/base/trust'
import { settledWithin } from '#shared/base'
import { isGathering, isInside } from '#shared/platform'
import type { Ui } from '../ui.ts'

const warning = (message: string, inIt: string): MessageBox => ({
  type: 'warning',
  title: 'YeltoCode',
  message,
  // The folder in which new projects are made is chosen here too.
  detail: `В ней ${inIt}. Для проекта выберите или создайте отдельную папку: эта годится только как место для новых проектов.`,
  buttons: ['Взять всю папку', 'Выбрать другую'],
  defaultButton: 1,
})
/** The chooser begins there, so that one press too early would take it. */
const WHOLE_HOME = warning('Сюда входит вся ваша домашняя папка.', 'все ваши документы и настройки программ')
const GATHERING = warning(
  'Это общая папка, а не папка проекта.',
  'и другие ваши файлы, и всё, что вы сохраните туда позже',
)

/** So long a busy main window may take to make room for a workspace that comes back. */
const ROOM_MS = 1000

interface WindowRequestDeps {
  ui(): Ui
  inPage: InPage
  inNewMain: InPage
}

export function windowRequests({ ui, inPage, inNewMain }: WindowRequestDeps) {
  const setFullScreen = (page: AppPage, on: boolean) => {
    if (page.window.isDestroyed()) return false
    if (page.window.isFullScreen() !== on) page.window.setFullScreen(on)
    return on
  }

  return {
    'window:popout': (workspaceId) => {
      ui().windows.openPopout(workspaceId)
      return true
    },
    // Agents show things, too: while the user works in another program, none of our windows comes before it.
    'window:raise': (workspaceId) => {
      const { windows } = ui()
      // The page may not have heard yet that it has closed.
      if (!windows.popoutIds().includes(workspaceId)) windows.showInMain(workspaceId)
      else if (windows.hasFocus()) windows.openPopout(workspaceId)
    },
    'window:comeForward': ({ window }) => {
      if (!ui().windows.hasFocus() || window.isFocused()) return
      if (window.isMinimized()) window.restore()
      window.focus()
    },
    'window:dock': async (workspaceId, { window }) => {
      const { windows } = ui()
      // Its user may be typing on. With its end the desktop would give the keyboard to any other window.
      const makeRoom = async (own: DesktopWindow) => {
        if (own !== window) return
        await settledWithin(inPage('awaitWorkspace', { workspaceId }), ROOM_MS)
        if (windows.main()) windows.raiseMain()
      }
      if (!(await windows.closePopout(workspaceId, makeRoom))) return false
      // Who asked in the window that has closed goes on in the main one.
      if (window.isDestroyed() && !windows.showInMain(workspaceId)) {
        await inNewMain('setActiveWorkspace', { workspaceId })
      }
      return true
    },
    'window:popouts': () => ui().windows.popoutIds(),
    'window:titleBarOverlay': (colors, { window }) => ui().windows.setChromeColors(window, colors),
    'window:toggleFullscreen': (page) => setFullScreen(page, !page.window.isFullScreen()),
    'window:setFullscreen': (on, page) => setFullScreen(page, on),

    'ui:scale:get': ({ window }) => ui().scale.scaleInfo(window),
    'ui:scale:sync': ({ window }) => ui().scale.scaleInfo(window),

    'dialog:pickFolder': async ({ window }) => {
      const { dialogs } = ui().desktop
      while (!window.isDestroyed()) {
        const folder = await dialogs.openFolder({ title: 'Выберите папку' }, window)
        if (folder && (await isGathering(folder))) {
          const box = isInside(folder, homedir()) ? WHOLE_HOME : GATHERING
          if ((await dialogs.message(box, window)) !== 0) continue
        }
        if (folder) await trustWhenEmpty(folder)
        return folder ?? null
      }
      return null
    },
  } satisfies Handlers<AppPage>
}
