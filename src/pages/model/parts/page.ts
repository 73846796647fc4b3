import type { ComponentType, ReactNode } from 'react'
import type { PageActionId } from '#pages/kit/hotkeys'
import type { MenuItem } from '#pages/kit/ui'
import type { DrawerTab, SettingsSectionId, UiMode } from '#pages/model/modes'
import type { Screen } from '#pages/model/workspaces'
import type { FixedKind, Pane, Workspace } from '#shared/window/state'

type List<Key extends string, Entry> = Readonly<Record<Key, Entry>>

/** What the features of the page contribute, once they are joined. */
export interface Page {
  /**
   * What fills the main window; workspaces have a place of their own beside it. `yelt` is the own agent's, which takes
   * turns with the team in agent mode.
   */
  screens: List<Exclude<Screen, 'workspace'> | 'agent' | 'yelt' | 'chat' | 'settings', ComponentType>
  layers: List<string, Layer>
  /** For the kinds of panes that are no terminals. */
  paneBodies: List<FixedKind, ComponentType<PaneBodyProps>>
  paneMenu: List<string, PaneMenuGroup>
  drawerTabs: List<DrawerTab, DrawerPanel>
  sidebarSections: List<string, SidebarSection>
  /** Small controls of the title bar, before the bell. */
  titleTools: List<string, ComponentType>
  /** In the title bar and in the heads of screens, before their own controls. */
  gauges: List<string, ComponentType>
  workspaceFeet: List<string, WorkspaceFoot>
  settingsPages: List<SettingsSectionId, ComponentType<SettingsPageProps>>
  /** What hotkeys, the palette, the quick bar and the workspace menu run. */
  actions: List<ActionId, () => void>
  /** Start in every window with workspaces, before anything is loaded; each returns the function that ends it. */
  watchers: List<string, () => () => void>
}

/** What one feature contributes, in its `part.ts`. */
export type PagePart = { readonly [Name in keyof Page]?: Partial<Page[Name]> }

/** The actions with a hotkey, and those that only the quick bar and the menus have. */
export type ActionId = PageActionId | 'sound' | 'background' | 'command'

/** Something that lies beside or over the screens: a drawer, a dock, the host of a dialog. */
export interface Layer {
  View: ComponentType
  /** In the row of the sidebar and the screen; else above the page. */
  beside?: true
  /** Shown before workspaces and settings are there. */
  early?: true
  /** Also in the windows of single workspaces. */
  popout?: true
  /** The heading when it fails; without one, a failed layer is just hidden. */
  failure?: string
}

export interface PaneBodyProps {
  pane: Pane
  workspaceId: string
  /** The folder that the pane works in. */
  root: string
  active: boolean
  onFocus(): void
  /** Drawn beside the pane's own place in its workspace. */
  mirror?: boolean
  /** For a kind with a bar of its own: what stands at its ends and in its menu, and what a press beside them does. */
  lead?: ReactNode
  trail?: ReactNode
  paneMenu?: readonly MenuItem[]
  onBarPointerDown?(event: React.PointerEvent): void
}

/** Entries at the top of a pane's menu. */
export interface PaneMenuGroup {
  /** Lower numbers stand higher. */
  order: number
  /** Empty for a pane that the feature has nothing for. */
  items(workspace: Workspace, pane: Pane): readonly MenuItem[]
}

/** What a tab of the side drawer shows. It gets the whole body, a column, and scrolls by itself. */
export type DrawerPanel =
  /** Of the window's workspace, and mounted anew for another one. Its folder is empty until one is chosen. */
  { of: 'workspace'; View: ComponentType<{ workspace: Workspace }> } | { of: 'all'; View: ComponentType }

/** A strip below the panes of a workspace. */
export interface WorkspaceFoot {
  /** Draws nothing while there is nothing to show. */
  View: ComponentType<{ workspace: Workspace }>
  /** For one that the user switches on and off in the workspace's menu. */
  menuItem?(workspaceId: string): MenuItem
}

export interface SidebarSection {
  /** Lower numbers stand higher. */
  order: number
  /** While the settings are open, the sidebar shows theirs in every mode. */
  shownIn: readonly (UiMode | 'settings')[]
  View: ComponentType
}

export interface SettingsPageProps {
  /** Closes the screen once everything is saved. */
  onClose(): void
  onSection(section: SettingsSectionId): void
}
