import { type Desktop, systemOpener } from '#desktop'
import { configuration, createWindowPlaces, createWindowScale, globalPath } from '#main/base/platform'
import { platform } from '#shared/platform'
import type { AppSettings } from '#shared/programs/settings'
import type { LogCrash } from './crash-log.ts'
import { chromeFile, windowTitle } from './first-look.ts'
import { createHotfix } from './hotfix.ts'
import { createOpener } from './open.ts'
import { createPages } from './pages.ts'
import type { AtWork } from './questions-at-end.ts'
import { createAppWindows } from './windows.ts'

export interface UiDeps {
  userData: string
  settings(): AppSettings
  logCrash: LogCrash
  quitting(): boolean
  quit(): void
  atWork: AtWork
  unwritten(): readonly string[]
  draftsGivenUp(): void
}

/** The windows of the application and everything that they need of the desktop. */
export function createUi(desktop: Desktop, deps: UiDeps) {
  const { windows: host, displays, dialogs } = desktop
  const { userData, settings, logCrash, quitting, quit, atWork, unwritten, draftsGivenUp } = deps
  const { version, publisherKey, background } = configuration
  host.on('helperGone', (details) => logCrash('child-process-gone', details))
  const places = createWindowPlaces({ folder: userData, displays })
  const scale = createWindowScale({ folder: userData, displays })
  const colors = chromeFile(userData)
  const opener = createOpener({
    system: systemOpener,
    executableExtensions: platform.executableExtensions(),
    isWindows: platform.isWindows,
    autoOpenAllowed: () => settings().autoOpenAgentDocs,
    async addressRefused(address) {
      const button = await dialogs.message({
        type: 'info',
        title: 'Ссылка не открылась',
        message: 'Не нашлось программы, которая откроет эту ссылку. Скопируйте адрес и откройте его сами.',
        detail: address,
        buttons: ['Скопировать адрес', 'Закрыть'],
      })
      if (button === 0) await desktop.clipboard.writeText(address)
    },
  })
  const hotfix = createHotfix({ folder: globalPath('hotfix'), appVersion: version, publisherKey })
  const pages = createPages({ windows: host, hotfix, opener })
  const windows = createAppWindows({
    host,
    displays,
    dialogs,
    pages,
    hotfix,
    geometry: { ...places, ...scale },
    colors,
    logCrash,
    title: windowTitle,
    scaleOnShrink: () => settings().scaleOnShrink && !host.isTiling(),
    quitting,
    quit,
    atWork,
    unwritten,
    draftsGivenUp,
    mac: platform.isMac,
    background,
  })
  return { desktop, places, scale, colors, opener, hotfix, pages, windows }
}

export type Ui = ReturnType<typeof createUi>
