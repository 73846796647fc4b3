import type { PageScale, ProgramCheck } from '#bridge'
import type { Clipboard, DesktopWindow, Dialogs } from '#desktop'
import type { createBackgrounds, createSounds, ProfileRequests, SettingsFile, StateStore } from '#main/platform'
import type { PaneRequests } from '#main/terminals'
import type { AppSettings } from '#shared/settings'
import type { LogCrash } from './crash-log.ts'
import type { NoticeWindow } from './notice-window.ts'
import type { Opener } from './open.ts'
import type { Pages } from './pages.ts'
import type { AppWindows } from './windows.ts'

/** What the requests of pages are answered from; start-up puts it together. */
export interface Services {
  version: string
  dialogs: Dialogs
  clipboard: Clipboard
  pages: Pages
  windows: AppWindows
  opener: Opener
  logCrash: LogCrash
  state: StateStore
  settings: SettingsFile
  /** The record in force, without a look at the disk. */
  currentSettings(): AppSettings
  /** Makes a saved record the one in force, also for the services that hold a copy of a value. */
  applySettings(saved: AppSettings): void
  profiles: ProfileRequests
  scaleInfo(window: DesktopWindow): PageScale
  sounds: ReturnType<typeof createSounds>
  backgrounds: ReturnType<typeof createBackgrounds>
  checkDeps(): Promise<ProgramCheck[]>
  panes: PaneRequests
  notices: NoticeWindow
  /** Brings what the user typed in a card to its agent. */
  replyToAgent(paneId: string, reply: string): void
}
