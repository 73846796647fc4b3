import type { Handlers } from '#bridge'
import type { AppPage } from '#desktop'
import type { Services } from '../services.ts'
import { flag, record, text } from './arguments.ts'

export function windowRequests({ windows, dialogs, scaleInfo, logCrash, version }: Services) {
  const setFullScreen = (page: AppPage, on: boolean) => {
    if (page.window.isDestroyed()) return false
    if (page.window.isFullScreen() !== on) page.window.setFullScreen(on)
    return on
  }

  return {
    'window:popout': ([workspaceId]) => {
      windows.openPopout(text(workspaceId))
      return true
    },
    'window:dock': ([workspaceId]) => {
      windows.closePopout(text(workspaceId))
      return true
    },
    'window:popouts': () => windows.popoutIds(),
    'window:titleBarOverlay': ([colors], { window }) => windows.setChromeColors(window, record(colors)),
    'window:toggleFullscreen': (_, page) => setFullScreen(page, !page.window.isFullScreen()),
    'window:setFullscreen': ([on], page) => setFullScreen(page, flag(on)),

    'ui:scale:get': (_, { window }) => scaleInfo(window),
    'ui:scale:sync': (_, { window }) => scaleInfo(window),

    'dialog:pickFolder': async () => {
      const parent = windows.main()
      return (parent && (await dialogs.openFolder({ title: 'Выберите папку' }, parent))) ?? null
    },

    'crash:report': ([report]) => logCrash('renderer', report),
    'app:version': () => version,
  } satisfies Handlers<AppPage>
}
