import type { AppSettings, sessionBridgeOf } from '#shared/settings'
import type { SavedState } from '#shared/state'

export type Result<Done> = ({ ok: true } & Done) | { ok: false; error: string }

/** A first start has nothing but an empty list of workspaces. */
export type LoadedState = Pick<SavedState, 'version' | 'workspaces'> & Partial<SavedState>

export interface ProfileView {
  id: string
  name: string
  emoji: string
  createdAt: number
  usedAt?: number
  builtin?: true
  root: string
  /** Ids of the categories that a copy from this profile would find something in. */
  hasData: string[]
  running: boolean
}

export interface ProfilesSnapshot {
  /** The profile of this window. */
  active: string
  /** The profile of a start without one. */
  startup: string
  profiles: ProfileView[]
  categories: { id: string; label: string; hint: string; sensitive: boolean }[]
}

/** Categories by their labels. */
export interface ProfileCopy {
  copied: string[]
  empty: string[]
  errors: string[]
}

/** How much smaller than its reference size a window shows its page. */
export interface PageScale {
  on: boolean
  scale: number
  /** Device pixels for each of the display's own. */
  dsf: number
}

export interface SoundItem {
  id: string
  name: string
}

export interface BackgroundItem {
  id: string
  name: string
  w?: number
  h?: number
}

export interface ProgramCheck {
  name: string
  label: string
  found: boolean
  required: boolean
  version?: string
  hint?: string
}

/** An agent program as it was looked for on this computer. */
export interface DetectedEngine {
  id: string
  label: string
  /** One or two characters in the place of a picture. */
  mark: string
  bin: string
  checkedAt: number
  /** What a pane runs; absent for programs with a kind of pane of their own. */
  command?: string
  found: boolean
  path?: string
  version?: string
  /** How to install it, or what is wrong with it. */
  hint?: string
}

export type PictureAnswer = Result<{ dataUrl: string; w?: number; h?: number }>

/** Keys left out keep their values, also those within `sessionBridge`. */
export type SettingsChange = Partial<Omit<AppSettings, 'sessionBridge'>> & {
  sessionBridge?: Partial<ReturnType<typeof sessionBridgeOf>>
}

export interface StoredSignatures {
  loadState(): LoadedState
  saveState(state: SavedState): void
  retryStateSave(): void
  /** What to tell the user, or null once the latest state is on disk. */
  onStateSaveResult: [error: string | null]
  onStateChanged: [state: SavedState]

  settingsLoad(): AppSettings
  settingsSave(change: SettingsChange): AppSettings
  onSettingsChanged: [settings: AppSettings]

  profilesList(): ProfilesSnapshot
  profilesSize(id: string): number
  profilesCreate(wanted: { name: string; emoji: string; copyFrom?: string; categories?: string[] }): {
    ok: true
    id: string
    snapshot: ProfilesSnapshot
    copy: ProfileCopy
  }
  profilesRename(change: { id: string; name: string; emoji?: string }): ProfilesSnapshot
  profilesDelete(id: string): Result<{ snapshot: ProfilesSnapshot }>
  profilesCopy(wanted: { from: string; to: string; categories: string[] }): { ok: boolean } & ProfileCopy
  profilesReveal(id: string): boolean
  profilesSwitch(id: string): Result<{ current?: true; running?: true }>

  platform: string
  windowsBuild: number
  uiScale(): PageScale
  uiScaleInitial: PageScale | null
  onUiScale: [scale: PageScale]
  pathForFile(file: File): string

  soundsList(): SoundItem[]
  soundsImport(): Result<{ sound: SoundItem }> | null
  soundsData(id: string): string | null
  soundsDelete(id: string): void
  onSoundsChanged: []

  backgroundsList(): BackgroundItem[]
  backgroundsImport(): Result<{ background: BackgroundItem }> | null
  backgroundsData(id: string): string | null
  backgroundsThumb(id: string): string | null
  backgroundsDelete(id: string): void
  onBackgroundsChanged: []

  depsCheck(): ProgramCheck[]
  enginesDetect(options?: { force?: boolean }): DetectedEngine[]

  imageRead(path: string, maxPx?: number): PictureAnswer
  saveImageBytes(bytes: Uint8Array, mime: string): string | null
  saveImageFromUrl(url: string): string | null
}
