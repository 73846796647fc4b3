import { type Desktop, systemOpener } from '#desktop'
import {
  activeProfileEntry,
  activeProfileId,
  createWindowPlaces,
  createWindowScale,
  DEFAULT_PROFILE_ID,
  globalPath,
} from '#main/platform'
import {
  createAppWindows,
  createHotfix,
  createNoticeWindow,
  createOpener,
  createPages,
  type LogCrash,
} from '#main/shell'
import { platform } from '#shared/platform'
import type { AppSettings } from '#shared/settings'
import { configuration } from './configuration.ts'

export interface ShellDeps {
  userData: string
  settings(): AppSettings
  logCrash: LogCrash
  quitting(): boolean
  quit(): void
}

export function windowTitle(): string {
  const { emoji, name } = activeProfileEntry()
  return activeProfileId() === DEFAULT_PROFILE_ID ? 'YeltoCode' : `YeltoCode — ${emoji && `${emoji} `}${name}`
}

/** The windows of the application and everything that they need of the desktop. */
export function createShell({ windows: host, displays, dialogs }: Desktop, deps: ShellDeps) {
  const { userData, settings, logCrash, quitting, quit } = deps
  const { version, publisherKey, background } = configuration
  host.on('helperGone', (details) => logCrash('child-process-gone', details))
  const places = createWindowPlaces({ folder: userData, displays })
  const scale = createWindowScale({ folder: userData, displays })
  const opener = createOpener({
    system: systemOpener,
    executableExtensions: platform.executableExtensions(),
    isWindows: platform.isWindows,
    autoOpenAllowed: () => settings().autoOpenAgentDocs,
  })
  const hotfix = createHotfix({ folder: globalPath('hotfix'), appVersion: version, publisherKey })
  const pages = createPages({ windows: host, hotfix, openExternalSafe: opener.openExternalSafe })
  const windows = createAppWindows({
    host,
    displays,
    dialogs,
    pages,
    hotfix,
    geometry: { ...places, ...scale },
    logCrash,
    title: windowTitle,
    scaleOnShrink: () => settings().scaleOnShrink,
    quitting,
    quit,
    mac: platform.isMac,
    background,
  })
  const notices = createNoticeWindow({
    host,
    displays,
    pages,
    windows,
    doNotDisturb: () => settings().notifyDnd,
  })
  return { places, scale, opener, hotfix, pages, windows, notices }
}

export type Shell = ReturnType<typeof createShell>
