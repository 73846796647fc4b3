import type { ComponentType } from 'react'
import type { Screen } from '#pages/model/workspaces'
import type { Destination, Frame } from '#pages/workspaces/chrome'
import type { Around } from '#pages/workspaces/views'
import type { Pane } from '#shared/state'

/** What the screen slot of the main window can show; workspaces have a place of their own beside it. */
export type MainView = Exclude<Screen, 'workspace'> | 'agent' | 'chat'

/** Something that lies beside or over the screens: a drawer, a dock, the host of a dialog. */
export interface Layer {
  View: ComponentType
  /** In the row of the sidebar and the screen; else above the page. */
  beside?: true
  /** Shown before workspaces and settings are there. */
  early?: true
  /** Also in the windows of single workspaces. */
  popout?: true
  /** The heading when it fails; without one, a failed layer goes without a word. */
  failure?: string
}

interface Closable {
  onClose(): void
}

/** What one subsystem adds to the page. */
export interface PagePart {
  screens?: Partial<Record<MainView, ComponentType>>
  /** What its layers open on request. */
  serves?: readonly Destination[]
  layers?: readonly Layer[]
  /** Start in every window before anything is loaded; each returns the function that ends it. */
  watchers?: readonly (() => () => void)[]
  frame?: Partial<Frame>
  views?: Partial<Around>

  SettingsScreen?: ComponentType
  AccountDialog?: ComponentType<Closable>
  AchievementsDialog?: ComponentType<Closable>
  /** The first steps of a new user. */
  Onboarding?: ComponentType<{ onDone(): void }>
  /** Keeps a pane that the user closes or restarts from sounding as if its agent had finished. */
  suppressFinishSound?(paneId: string): void
  playFinishSound?(pane: Pane): void
}
